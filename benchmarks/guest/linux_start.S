/* bare_guest.c as a Linux program: prints what main has collected. */
    .set noreorder
    .globl _start
_start:
    jal     main
    nop
    lw      $6, 0($2)
    addiu   $5, $2, 4
    li      $4, 1
    li      $2, 4004 /* write */
    syscall
    li      $4, 0
    li      $2, 4001 /* exit */
    syscall
