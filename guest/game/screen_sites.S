/* See screen_sites.h. The labels go into the game's description as sites. */
    .text
    .set noreorder

    .globl on_screen, on_screen_left_site, on_screen_right_site
    .ent on_screen
on_screen:
on_screen_left_site:
    bltz    $a0, 1f
    nop
on_screen_right_site:
    slti    $v0, $a0, 320
    jr      $ra
    nop
1:  jr      $ra
    move    $v0, $zero
    .end on_screen

    .section .near_enough, "ax"
    .globl near_enough, near_enough_site
    .ent near_enough
near_enough:
near_enough_site:
    sll     $t1, $a0, 2
    li      $t0, 16
    sll     $t8, $t0, 2
    jr      $ra
    slt     $v0, $t1, $t8
    .end near_enough
    .text

    .bss
    .globl panel_packets, panel_packets_end
    .balign 4
panel_packets:
    .space  1600
panel_packets_end:
    .text

    .globl sum_of_four, sum_of_two, sum_of_one
    .ent sum_of_four
sum_of_four:
    lw      $t0, 8($a0)
    lw      $t1, 12($a0)
    addu    $a1, $a1, $t0
    addu    $a1, $a1, $t1
    .end sum_of_four
    .ent sum_of_two
sum_of_two:
    lw      $t0, 4($a0)
    nop
    addu    $a1, $a1, $t0
    .end sum_of_two
    .ent sum_of_one
sum_of_one:
    lw      $t0, 0($a0)
    jr      $ra
    addu    $v0, $a1, $t0
    .end sum_of_one

    .globl countdown, countdown_on, countdown_half
    .ent countdown
countdown:
    move    $a1, $zero
countdown_on:
    addiu   $a1, $a1, 3
1:  addu    $a1, $a1, $a0
countdown_half:
    addiu   $a0, $a0, -1
    bgtz    $a0, 1b
    sll     $a1, $a1, 1
    jr      $ra
    move    $v0, $a1
    .end countdown

    .globl add_rewritten, rewritten_instruction
    .ent add_rewritten
add_rewritten:
rewritten_instruction:
    addiu   $v0, $a0, 1
    jr      $ra
    nop
    .end add_rewritten
