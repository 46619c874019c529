/* The instructions at which the game's own hooks act, each at its address: a function of its own runs it and returns.
   Behind a branch that is not taken s6 becomes 1. */
    .set noreorder
    .section .sites, "ax"

    .macro at address
    .org    \address - 0x80010000
    .globl  site_\address
site_\address:
    .endm

    .macro back
    jr      $ra
    nop
    .endm

    .macro site address, word
    at      \address
    .word   \word
    back
    .endm

    .macro branch address, word
    at      \address
    .word   \word
    nop
    li      $s6, 1
    back
    .endm

    .macro target address
    .org    \address - 0x80010000
    back
    .endm

    .macro function address
    at      \address
    li      $v0, 99
    back
    .endm

    site     0x80010070, 0x0008C080
    site     0x800100A4, 0x0008C080
    target   0x800100E4
    branch   0x80010108, 0x1320FFF6
    site     0x8001016C, 0x03339822
    site     0x800101B4, 0x01054022
    site     0x80010278, 0x01052822
    site     0x800103CC, 0x0018C080 /* the next two branches lead behind it */
    branch   0x800103F4, 0x1320FFF6
    branch   0x80010454, 0x1D00FFDE
    site     0x80010484, 0x01052822
    branch   0x80011290, 0x15A00026
    target   0x8001132C
    site     0x80011424, 0x0008C080
    site     0x80011458, 0x0008C080
    target   0x80011558
    site     0x800115CC, 0x03339822
    site     0x8001161C, 0x01052822
    branch   0x8001164C, 0x0501FFC2
    site     0x80011700, 0x01052822
    site     0x80011998, 0x01052822
    branch   0x800121BC, 0x15A0002C
    target   0x80012270
    at       0x800122C4
    .word    0xAF240060
    site     0x800122C8, 0xAF250064
    site     0x8002AD14, 0xAC220EEC
    site     0x8002AD24, 0xAC230D68
    site     0x8002D594, 0xAC2216F0
    site     0x8002D5A4, 0xAC231554
    site     0x80043440, 0xAF821024
    site     0x8004344C, 0xAF830EA0
    site     0x80045A70, 0xAF8210C0
    site     0x80045A7C, 0xAF830F24
    site     0x80062E28, 0x00121400
    site     0x80062EAC, 0xAC62000C
    site     0x800652A0, 0x00121400
    site     0x80065324, 0xAC62000C
    target   0x80077B30
    branch   0x80077B50, 0x1440FFF7
    target   0x80078A74
    branch   0x80078A94, 0x1440FFF7
    function 0x80093360
    function 0x800939B4

    /* Nothing runs this; the code generator finds the functions by it. */
    .globl  main
main:
    .irp    address, 0x80010070, 0x800100A4, 0x80010108, 0x8001016C, 0x800101B4, 0x80010278, 0x800103CC, 0x800103F4, \
                     0x80010454, 0x80010484, 0x80011290, 0x80011424, 0x80011458, 0x800115CC, 0x8001161C, 0x8001164C, \
                     0x80011700, 0x80011998, 0x800121BC, 0x800122C4, 0x8002AD14, 0x8002AD24, 0x8002D594, 0x8002D5A4, \
                     0x80043440, 0x8004344C, 0x80045A70, 0x80045A7C, 0x80062E28, 0x80062EAC, 0x800652A0, 0x80065324, \
                     0x80077B50, 0x80078A94, 0x80093360, 0x800939B4
    jal     site_\address
    nop
    .endr
    back
