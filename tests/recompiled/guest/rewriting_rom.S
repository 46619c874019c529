/* A ROM that does what the consoles' own do: copies a kernel to 0x500 and a shell to 0x80030000, rewrites
   instructions of the kernel, and enters the shell. */
    .set noreorder
    .set noat
    .section .rom, "ax"
    .globl reset
reset:
    la      $t0, kernel_image
    li      $t1, 0xA0000500
    li      $t2, 0x800
1:  lw      $t3, 0($t0)
    addiu   $t2, $t2, -4
    sw      $t3, 0($t1)
    addiu   $t0, $t0, 4
    bgtz    $t2, 1b
    addiu   $t1, $t1, 4

    la      $t0, shell_image
    li      $t1, 0xA0030000
    li      $t2, 0x800
2:  lw      $t3, 0($t0)
    addiu   $t2, $t2, -4
    sw      $t3, 0($t1)
    addiu   $t0, $t0, 4
    bgtz    $t2, 2b
    addiu   $t1, $t1, 4

    li      $t0, 0x24420064         /* addiu v0,v0,100 in place of addiu v0,v0,1 */
    li      $t1, 0xA0000500 + 8     /* `rewritten` */
    sw      $t0, 0($t1)
    li      $t0, 0x80030000
    jr      $t0
    nop

/* v0 = a0 + 100 + 10; was written as a0 + 1 + 10. */
    .org 0x1000
kernel_image:
    addu    $v0, $a0, $zero
    sll     $v0, $v0, 0
rewritten:
    addiu   $v0, $v0, 1
    addiu   $v0, $v0, 10
    jr      $ra
    nop
    .rept 500                       /* enough to be recognised */
    .word   0x7E000000 + (. - kernel_image)
    .endr

    .org 0x2000
shell_image:
    b       shell_image
    nop
    .rept 510
    .word   0x7D000000 + (. - shell_image)
    .endr
    .org 0x80000
