/* void GetConf(u32* events, u32* threads, u32* stack). Games read the address of the stack setting out of the
   first two instructions. */
#include "registers.h"

    .set noreorder
    .section .text.GetConf, "ax"
    .globl GetConf
GetConf:
    lui     v0, %hi(configuration + 8)
    lw      v0, %lo(configuration + 8)(v0)
    lui     v1, %hi(configuration)
    sw      v0, 0(a2)
    lw      v0, %lo(configuration + 4)(v1)
    lw      v1, %lo(configuration)(v1)
    sw      v0, 0(a0)
    jr      ra
    sw      v1, 0(a1)
