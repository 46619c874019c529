/* Runs the blocks of `block_table` one after the other. Each starts with the registers that the one before left;
   the record behind every block holds r1 to r25, r28, r30, HI and LO. Under Linux the records and the blocks'
   memory are written to standard output; on the console the caller gets their address. */
    .set noreorder
    .set noat
    .text

    .macro each_register operation
    .irp n, 1,2,3,4,5,6,7,8,9,10,11,12,13,14,15,16,17,18,19,20,21,22,23,24,25,28,30
    \operation $\n, 4*\n($26)
    .endr
    .endm

    .globl run_blocks
run_blocks:
    la      $26, return_address
    sw      $31, 0($26)
next_block:
    la      $27, block_cursor
    lw      $26, 0($27)
    nop
    lw      $27, 0($26)
    addiu   $26, $26, 4
    beqz    $27, finished
    la      $1, block_cursor
    sw      $26, 0($1)
    la      $1, block_address
    sw      $27, 0($1)
    la      $26, record_cursor
    lw      $26, 0($26)
    nop
    lw      $27, 31*4($26)
    nop
    mthi    $27
    lw      $27, 0($26)
    nop
    mtlo    $27
    each_register lw
    la      $29, block_memory + 512
    la      $26, block_address
    lw      $26, 0($26)
    nop
    jalr    $26
    nop
    la      $27, record_cursor
    lw      $26, 0($27)
    nop
    addiu   $26, $26, 128
    sw      $26, 0($27)
    each_register sw
    mfhi    $27
    sw      $27, 31*4($26)
    mflo    $27
    sw      $27, 0($26)
    b       next_block
    nop

finished:
    la      $26, return_address
    lw      $31, 0($26)
    la      $2, output
    jr      $31
    nop

    .globl start_linux
start_linux:
    jal     run_blocks
    nop
    li      $4, 1
    la      $5, output
    li      $6, OUTPUT_BYTES
    li      $2, 4004 /* write */
    syscall
    li      $4, 0
    li      $2, 4001 /* exit */
    syscall

    .data
return_address: .word 0
block_address:  .word 0
block_cursor:   .word block_table
record_cursor:  .word records

output:
block_memory:
    .space 1024
records:
    .space RECORD_BYTES

    .include "blocks.inc"
