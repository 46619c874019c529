/* One small function for each kind of place that a wider picture changes: f_KIND takes a0 and a1 and answers in v0,
 * s_KIND is the place itself. The branches answer whether they were taken. */
    .text
    .set noreorder
    .set noat

    .macro begin kind
    .globl f_\kind, s_\kind
    .ent f_\kind
f_\kind:
    .endm

    .macro finish kind
    jr      $ra
    nop
    .end f_\kind
    .endm

    .macro computes kind, instruction:vararg
    begin \kind
s_\kind:
    \instruction
    finish \kind
    .endm

    /* Through memory, behind the stack's end. */
    .macro loads kind, instruction
    begin \kind
    sw      $a0, -8($sp)
s_\kind:
    \instruction $v0, -8($sp)
    nop
    finish \kind
    .endm

    .macro branches kind, instruction:vararg
    begin \kind
s_\kind:
    \instruction, 1f
    li      $v0, 1
    li      $v0, 0
1:  finish \kind
    .endm

    computes bias, addiu $v0, $a0, 100
    computes bias_lower, addiu $v0, $a0, -100
    computes slti, slti $v0, $a0, 320
    computes slti_lower, slti $v0, $a0, 0
    computes range, sltiu $v0, $a0, 320
    computes vxrange, sltiu $v0, $a0, 320
    computes depth, slti $v0, $a0, 300
    computes depth_unsigned, sltiu $v0, $a0, 300
    computes negsub, subu $v0, $zero, $a0
    computes keep, slt $v0, $a0, $a1
    computes keep_unsigned, sltiu $v0, $a0, 100
    computes angle, addiu $v0, $zero, 512
    computes edge, addiu $v0, $zero, 320
    computes edge_unsigned, ori $v0, $zero, 320
    computes edge_high, lui $v0, 320
    computes screen_x, slti $v0, $a0, 320
    computes screen_x_unsigned, sltiu $v0, $a0, 320
    computes a1, subu $v0, $a0, $a1
    computes count, addiu $v0, $a0, 21
    computes startx, addiu $v0, $a0, 0

    loads plane_nx, lw
    loads xclip_load, lw
    loads clip_edge, lw
    loads clip_edge_half, lhu

    branches bltz, bltz $a0
    branches bgez, bgez $a0
    branches screen_x_left, bltz $a0
    branches branch_keep, beq $a0, $a1
    branches branch_keep_positive, bgtz $a0
    branches masked_reject, bne $a0, $zero

    begin store
s_store:
    sh      $a0, -8($sp)
    lhu     $v0, -8($sp)
    nop
    finish store

    /* The triangle (a0, a1, 0): does the branch that turns it away by its winding come to that? */
    begin nclip_keep
    mtc2    $a0, $12
    mtc2    $a1, $13
    mtc2    $zero, $14
    nop
    nop
    cop2    0x1400006
    mfc2    $v1, $24
    nop
s_nclip_keep:
    blez    $v1, 1f
    li      $v0, 1
    li      $v0, 0
1:  finish nclip_keep

    /* The winding of the three points that the test has put into the coprocessor. */
    begin nclip_exact
    cop2    0x0280030
    nop
    cop2    0x1400006
s_nclip_exact:
    mfc2    $v0, $24
    nop
    finish nclip_exact

    /* An object, a0 ahead of the camera and a1 aside, that the game would leave out. */
    begin aspect_cone
    la      $t0, object
    move    $t1, $zero
s_aspect_cone:
    slti    $v0, $t1, 924
    finish aspect_cone

    /* A sprite's packet begins at a0. */
    begin sprite
s_sprite:
    move    $v0, $a0
    finish sprite

    /* x of the first point in the coprocessor, projected by a call of the dome and by another. */
    .globl f_dome, s_dome
    .ent f_dome
f_dome:
    move    $t9, $ra
s_dome:
    jal     f_project
    nop
    move    $t8, $v0
    jal     f_project
    nop
    sll     $v0, $v0, 16
    or      $v0, $v0, $t8
    jr      $t9
    nop
    .end f_dome
    .globl f_project
    .ent f_project
f_project:
    cop2    0x0180001
    mfc2    $v0, $14
    nop
    jr      $ra
    andi    $v0, $v0, 0xFFFF
    .end f_project

    .data
    .globl anchor, forward, object, queue
anchor:     .half 77
    .align 2
forward:    .half 4096, 0, 0
queue:      .half 0
object:     .word 3
    .globl main
    .text
main:
    jr      $ra
    nop
