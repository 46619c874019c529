/* int setjmp(struct jump_buffer* buffer); void longjmp(struct jump_buffer* buffer, int value).
   A value of 0 arrives as 0. */
#include "registers.h"

    .set noreorder

    .section .text.setjmp, "ax"
    .globl setjmp
setjmp:
    sw      ra, 0x00(a0)
    sw      sp, 0x04(a0)
    sw      fp, 0x08(a0)
    sw      s0, 0x0C(a0)
    sw      s1, 0x10(a0)
    sw      s2, 0x14(a0)
    sw      s3, 0x18(a0)
    sw      s4, 0x1C(a0)
    sw      s5, 0x20(a0)
    sw      s6, 0x24(a0)
    sw      s7, 0x28(a0)
    sw      gp, 0x2C(a0)
    jr      ra
    move    v0, zero

    .section .text.longjmp, "ax"
    .globl longjmp
longjmp:
    lw      ra, 0x00(a0)
    lw      sp, 0x04(a0)
    lw      fp, 0x08(a0)
    lw      s0, 0x0C(a0)
    lw      s1, 0x10(a0)
    lw      s2, 0x14(a0)
    lw      s3, 0x18(a0)
    lw      s4, 0x1C(a0)
    lw      s5, 0x20(a0)
    lw      s6, 0x24(a0)
    lw      s7, 0x28(a0)
    lw      gp, 0x2C(a0)
    jr      ra
    move    v0, a1
