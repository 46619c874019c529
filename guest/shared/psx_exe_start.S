/* Header and entry of a PS-X EXE. The BIOS zero-fills .bss from the header and sets gp, sp and fp;
   the entry then calls main(argc, argv) and returns its result to the BIOS. */
    .section .exe_header, "a"
    .ascii "PS-X EXE"
    .word 0, 0
    .word _start, 0
    .word __text_start, __image_size
    .word 0, 0
    .word __bss_start, __bss_size
    .word 0x801FFFF0, 0
    .space 0x14
    .asciz "Pindle Dashmire guest program"

    .section .start, "ax"
    .set noreorder
    .globl _start
    .ent _start
_start:
    j       main
    nop
    .end _start
