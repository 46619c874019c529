/* void spin_with_pattern(u32 rounds): register n holds n * 0x01010101 (v0 the rounds left, HI and LO the values of
   registers 0x21 and 0x22) while the processor goes round a loop; then all of them are stored at PATTERN_DUMP. */
    .set noreorder
    .set noat
    .text
    .globl spin_with_pattern

#define DUMP 0x180 /* 32 words that a program may use once it has read its arguments */

spin_with_pattern:
    la      $8, saved
    .irp n, 16, 17, 18, 19, 20, 21, 22, 23, 28, 29, 30, 31
    sw      $\n, 4 * \n($8)
    .endr
    move    $2, $4
    li      $3, 0x21212121
    mthi    $3
    li      $3, 0x22222222
    mtlo    $3
    .irp n, 1, 3, 4, 5, 6, 7, 8, 9, 10, 11, 12, 13, 14, 15, 16, 17, 18, 19, 20, 21, 22, 23, 24, 25, 27, 28, 29, 30, 31
    lui     $\n, \n * 0x0101
    ori     $\n, $\n, \n * 0x0101
    .endr
1:  addiu   $2, $2, -1
    beqz    $2, 2f
    nop
    j       1b
    nop
2:
    .irp n, 1, 2, 3, 4, 5, 6, 7, 8, 9, 10, 11, 12, 13, 14, 15, 16, 17, 18, 19, 20, 21, 22, 23, 24, 25, 27, 28, 29, 30, 31
    sw      $\n, DUMP + 4 * \n($0)
    .endr
    mfhi    $2
    mflo    $3
    sw      $2, DUMP($0)
    sw      $3, DUMP + 4 * 26($0)
    la      $8, saved
    .irp n, 16, 17, 18, 19, 20, 21, 22, 23, 28, 29, 30, 31
    lw      $\n, 4 * \n($8)
    .endr
    nop
    jr      $31
    nop

/* u32 count_geometry_commands(u32 rounds): a loop that jumps back to a geometry command, which adds 1 to MAC1.
   Interrupts come where the loop jumps to. */
    .globl count_geometry_commands
#define IR0 $8
#define IR1 $9
#define MAC1 $25
#define GPL 0x4BA0003E /* MAC += IR * IR0 */
count_geometry_commands:
    li      $8, 1
    mtc2    $0, MAC1
    mtc2    $8, IR0
    mtc2    $8, IR1
    nop
    nop
1:  .word   GPL
    addiu   $4, $4, -1
    mtc2    $8, IR1
    bnez    $4, 1b
    nop
    mfc2    $2, MAC1
    nop
    jr      $31
    nop

    .bss
    .align 2
saved:
    .space  128
