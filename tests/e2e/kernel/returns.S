/* What a compiler doesn't write: loops that only an interrupt handler can end, and the handlers of two of them. */
    .set noreorder
    .set noat
    .text

/* endless(value): value + 7, once somebody has moved the pc to `escaped`. */
    .globl endless
    .ent endless
endless:
    li      $v0, 7
1:  b       1b
    nop
    .end endless
    .globl escaped
    .ent escaped
escaped:
    jr      $ra
    addu    $v0, $v0, $a0
    .end escaped

    .macro interrupts_on /* t2 = the status before */
    mfc0    $t2, $12
    nop
    ori     $t3, $t2, 0x401
    mtc0    $t3, $12
    .endm

/* Words for the exception vector. */
    .globl counting_vector
counting_vector:
    j       counting_handler
    nop
    .globl leaving_vector
leaving_vector:
    j       leaving_handler
    nop

    .ent counting_handler
counting_handler:
    la      $k0, 0x1F801070
    sw      $zero, 0($k0)
    addiu   $k1, $k1, 1
    mfc0    $k0, $14
    nop
    jr      $k0
    rfe
    .end counting_handler

/* count_in_register(wanted): waits for as many interrupts. */
    .globl count_in_register
    .ent count_in_register
count_in_register:
    move    $k1, $zero
    interrupts_on
1:  bne     $k1, $a0, 1b
    nop
    mtc0    $t2, $12
    nop
    jr      $ra
    move    $v0, $k1
    .end count_in_register

    .ent leaving_handler
leaving_handler:
    la      $k0, 0x1F801070
    sw      $zero, 0($k0)
    la      $k0, left
    jr      $k0
    rfe
    .end leaving_handler

/* leave_by_vector(value): value + 7. */
    .globl leave_by_vector
    .ent leave_by_vector
leave_by_vector:
    li      $v0, 7
    interrupts_on
1:  b       1b
    nop
    .end leave_by_vector
    .globl left
    .ent left
left:
    mtc0    $t2, $12
    addu    $v0, $v0, $a0
    jr      $ra
    nop
    .end left
