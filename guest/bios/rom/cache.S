/* void FlushCache(void): forgets the instruction cache. It has to run outside the cache, as all of the ROM does, and
   without interrupts. */
#include "registers.h"

    .set noreorder
    .section .text.FlushCache, "ax"
    .globl FlushCache
FlushCache:
    mfc0    t0, $12
    li      t1, 0xFFFE0130
    mtc0    zero, $12
    lw      t2, 0(t1)
    li      t3, 0x00000804          /* stores reach the cache's tags */
    sw      t3, 0(t1)
    li      t3, 0x00010000          /* and nothing else */
    mtc0    t3, $12
    li      t4, 0x1000
    nop
1:  addiu   t4, t4, -0x40
    sw      zero, 0x00(t4)
    sw      zero, 0x10(t4)
    sw      zero, 0x20(t4)
    bnez    t4, 1b
    sw      zero, 0x30(t4)
    mtc0    zero, $12
    nop
    nop
    sw      t2, 0(t1)
    jr      ra
    mtc0    t0, $12
