/* int run_program(struct program_header* header, int argument1, int argument2): calls the program on its own stack
   and returns 1 when it returns. What the program may lose is kept in the header. */
#include "registers.h"

    .set noreorder
    .section .text.run_program, "ax"
    .globl run_program
run_program:
    sw      ra, 0x28(a0)
    sw      sp, 0x2C(a0)
    sw      fp, 0x30(a0)
    sw      gp, 0x34(a0)
    sw      s0, 0x38(a0)
    move    s0, a0
    lw      t0, 0x20(s0)            /* stack; 0 keeps the caller's */
    lw      t1, 0x24(s0)
    lw      t2, 0x00(s0)
    beqz    t0, 1f
    lw      gp, 0x04(s0)
    addu    sp, t0, t1
    move    fp, sp
1:  move    a0, a1
    jalr    t2
    move    a1, a2
    lw      ra, 0x28(s0)
    lw      sp, 0x2C(s0)
    lw      fp, 0x30(s0)
    lw      gp, 0x34(s0)
    lw      s0, 0x38(s0)
    jr      ra
    li      v0, 1
