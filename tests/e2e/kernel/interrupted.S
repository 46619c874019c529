/* Instructions that an interrupt must not disturb: geometry commands and register moves at loop tops, at entries and in
   delay slots; the divider; unaligned loads; loads whose value is read in the slot. */
#define RTPS .word 0x4A180001
#define MVMVA .word 0x4A1E0012
#define NCLIP .word 0x4B400006
    .set noreorder
    .set noat
    .text
    .globl gte_loop
gte_loop:
    mtc2 $a1,$0
    mtc2 $a0,$1
    li $t0,0x1000
    ctc2 $t0,$0
    ctc2 $t0,$2
    ctc2 $t0,$4
    ctc2 $a1,$6
    li $t1,200
    ctc2 $t1,$26
    li $v0,0
1:  RTPS
    mfc2 $t2,$14
    mfc2 $t3,$24
    xor $v0,$v0,$t2
    addu $v0,$v0,$t3
    sll $t4,$v0,3
    mtc2 $v0,$0
    addiu $a0,$a0,-1
    bgtz $a0,1b
    MVMVA
    mfc2 $t2,$25
    nop
    jr $ra
    addu $v0,$v0,$t2
    .globl gte_entry
gte_entry:
    RTPS
    move $t8,$ra
    mfc2 $v0,$14
    jal inner
    NCLIP
    mfc2 $t0,$24
    nop
    jr $t8
    addu $v0,$v0,$t0
inner:
    NCLIP
    jr $ra
    mtc2 $a0,$12
    .globl slots
slots:
    move $v0,$a1
    li $t0,7
1:  mult $v0,$t0
    beq $a0,$zero,3f
    mflo $t1
    addu $v0,$v0,$t1
    andi $t2,$v0,3
    beq $t2,$zero,2f
    divu $zero,$v0,$t0
    mfhi $t3
    b 2f
    xor $v0,$v0,$t3
2:  mflo $t4
    addu $v0,$v0,$t4
    b 1b
    addiu $a0,$a0,-1
3:  jr $ra
    addu $v0,$v0,$t1
    .globl unaligned
unaligned:
    li $v0,0
1:  lwl $t0,3($a0)
    lwr $t0,0($a0)
    addiu $a1,$a1,-1
    xor $v0,$v0,$t0
    sll $t1,$v0,5
    srl $v0,$v0,27
    or $v0,$v0,$t1
    bgtz $a1,1b
    addiu $a0,$a0,1
    jr $ra
    nop
    .globl loads
loads:
    li $v0,0
1:  lw $t0,0($a0)
    addiu $a1,$a1,-1
    addu $v0,$v0,$t0
    bne $a1,$zero,1b
    lw $t0,4($a0)
    jr $ra
    addu $v0,$v0,$t0
