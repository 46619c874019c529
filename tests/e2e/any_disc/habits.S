/* What people write by hand. */
    .set noreorder
    .set noat
    .text

/* copy_end_of(to, from, words): the last `words` of 32, by a jump into the middle of the copies. */
    .globl copy_end_of
    .ent copy_end_of
copy_end_of:
    la      $t0, copies_end
    sll     $t1, $a2, 3
    subu    $t0, $t0, $t1
    sll     $t1, $a2, 2
    subu    $t0, $t0, $t1
    jr      $t0
    move    $v0, $a2
    .set word, 0
    .rept 32
    lw      $t2, word($a1)
    nop
    sw      $t2, word($a0)
    .set word, word + 4
    .endr
copies_end:
    jr      $ra
    nop
    .end copy_end_of

/* Two words for the exception vector, with which the processor jumps to `handler`. */
    .globl own_vector
own_vector:
    j       handler
    nop

    .globl handler
    .ent handler
handler:
    la      $k0, 0x1F801070
    sw      $zero, 0($k0)
    la      $k1, interrupts
    lw      $k0, 0($k1)
    nop
    addiu   $k0, $k0, 1
    sw      $k0, 0($k1)
    mfc0    $k0, $14
    nop
    jr      $k0
    rfe
    .end handler

/* count_interrupts(wanted): waits for as many with interrupts on, answers how many came. */
    .globl count_interrupts
    .ent count_interrupts
count_interrupts:
    la      $t0, interrupts
    sw      $zero, 0($t0)
    mfc0    $t2, $12
    nop
    ori     $t3, $t2, 0x401
    mtc0    $t3, $12
    lui     $t3, 0x100      /* rounds of patience */
1:  lw      $v0, 0($t0)
    addiu   $t3, $t3, -1
    beq     $t3, $zero, 2f
    sltu    $t1, $v0, $a0
    bne     $t1, $zero, 1b
    nop
2:  mtc0    $t2, $12
    nop
    jr      $ra
    nop
    .end count_interrupts

    .data
interrupts:
    .word 0
