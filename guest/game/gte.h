/* The geometry coprocessor: its registers and the commands that the game uses. */
#ifndef GTE_H
#define GTE_H

#include "bios_calls.h"

/* Two 16-bit halves, as the coprocessor packs them. */
#define PAIR(low, high) ((u32)(u16)(low) | (u32)(high) << 16)

#define GTE_SET_DATA(register, value) __asm__ volatile("mtc2 %0, $" #register ::"r"(value))
#define GTE_SET_CONTROL(register, value) __asm__ volatile("ctc2 %0, $" #register ::"r"(value))
#define GTE_GET_DATA(register)                                                                               \
    ({                                                                                                       \
        u32 value_;                                                                                          \
        __asm__ volatile("mfc2 %0, $" #register "\n\tnop" : "=r"(value_));                                   \
        value_;                                                                                              \
    })
/* A command must not follow a register write at once. */
#define GTE_COMMAND(word) __asm__ volatile("nop\n\tnop\n\tcop2 " #word)

enum { VXY0 = 0, SXY2 = 14 };
#define GTE_RTPS() GTE_COMMAND(0x0180001)
#define GTE_RTPT() GTE_COMMAND(0x0280030)
#define GTE_NCLIP() GTE_COMMAND(0x1400006)
#define GTE_AVSZ4() GTE_COMMAND(0x168002E)
#define GTE_MVMVA_ROTATE_V0() GTE_COMMAND(0x0486012)
#define GTE_NCS() GTE_COMMAND(0x0C8041E)

struct vector {
    s16 x, y, z, unused;
};

/* Rows of 4.12 numbers. */
struct matrix {
    s16 m[3][3];
};

#endif
