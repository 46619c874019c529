/* What no compiler writes but hand-made code does. */
    .set noreorder
    .set noat
    .text

/* Two more entries in the middle of a loop. */
    .globl many_entries
    .ent many_entries
many_entries:
    li      $v0, 0
    .globl second_entry
second_entry:
    addiu   $v0, $v0, 3
1:  addu    $v0, $v0, $a0
    .globl third_entry
third_entry:
    addiu   $a0, $a0, -1
    bgtz    $a0, 1b
    sll     $v0, $v0, 1
    jr      $ra
    nop
    .end many_entries

    .globl call_entries
call_entries:
    addiu   $sp, $sp, -24
    sw      $ra, 20($sp)
    jal     many_entries
    li      $a0, 5
    jal     second_entry
    li      $a0, 4
    jal     third_entry
    li      $a0, 3
    lw      $ra, 20($sp)
    addiu   $sp, $sp, 24
    jr      $ra
    nop

/* Runs on into the next function. */
    .globl falls_through
falls_through:
    sltu    $v0, $a0, $a1
    xori    $v0, $v0, 0x55
    .globl fallen_into
fallen_into:
    addu    $v0, $v0, $a1
    jr      $ra
    sll     $v0, $v0, 3

    .globl call_neighbours
call_neighbours:
    move    $t8, $ra
    jal     falls_through
    nop
    jal     fallen_into
    addiu   $a1, $a1, 1
    jr      $t8
    nop

/* The delay slot changes what the branch has read, writes the link, and is jumped to itself. */
    .globl slots
slots:
    move    $t8, $ra
    li      $v0, 0
    bne     $a0, $zero, 1f
    li      $a0, 0
1:  addiu   $v0, $v0, 1
    beq     $a0, $zero, 2f
    addiu   $v0, $v0, 16
    addiu   $v0, $v0, 256
2:  bltzal  $a1, 3f
    addu    $v0, $v0, $ra
3:  bgezal  $a1, 4f
    subu    $v0, $v0, $ra
4:  jal     5f
    addiu   $ra, $ra, 4
5:  subu    $v0, $v0, $ra
    slti    $t0, $a2, 100
    bne     $t0, $zero, 6f
    addiu   $a2, $a2, 7
6:  bgtz    $a3, 7f
    addiu   $a3, $a3, -1
    jr      $t8
    mflo    $a1
7:  b       6b - 4
    mtlo    $a3

    .globl loads
loads: /* two loads behind each other, into the register just loaded, and into nothing */
    lw      $v0, 0($sp)
    lw      $v1, 4($sp)
    lw      $v1, 8($sp)
    lbu     $zero, 3($sp)
    addu    $v0, $v0, $v1
    lwl     $t0, 6($sp)
    lwr     $t0, 3($sp)
    swl     $v0, -2($sp)
    swr     $v0, -5($sp)
    lh      $t1, 2($sp)
    sh      $t1, -8($sp)
    lb      $t2, 1($sp)
    sb      $t2, -9($sp)
    mult    $t0, $t1
    xor     $v0, $v0, $t2
    mfhi    $t3
    mflo    $t4
    divu    $v0, $t2
    addu    $t3, $t3, $t4
    mfhi    $t5
    jr      $ra
    addu    $v0, $v0, $t5
