/* ChangeClearPAD and the 0x1990 bytes behind it. Games measure distances from this function to reach into the pad
   driver: they call what lies at some places and overwrite others. The calls work here, and the writes land in
   words that nothing executes. */
#include "registers.h"

    .set noreorder
    .set noat
    .section .pad_patches, "ax"
    .globl ChangeClearPAD
ChangeClearPAD:
    j       set_vblank_acknowledge
    nop

    .org    0x62C
    .globl  pad_acknowledge_words   /* cleared by games that acknowledge VBlank themselves */
pad_acknowledge_words:
    .fill   9, 4, 0x00000021

    .org    0x7A0                   /* SetPadOutput(output1, unused, output2, unused) */
    j       set_pad_output
    nop

    .org    0x884                   /* pads on */
    lui     v0, %hi(pad_enable)
    li      v1, 1
    jr      ra
    sw      v1, %lo(pad_enable)(v0)

    .org    0x894                   /* pads off */
    lui     v0, %hi(pad_enable)
    nop
    jr      ra
    sw      zero, %lo(pad_enable)(v0)

    .org    0x1990
