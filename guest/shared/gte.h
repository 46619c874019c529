/* The geometry coprocessor for guest programs. Register numbers are literal: GTE_SET(8, value). */
#ifndef GTE_H
#define GTE_H

#include "bios_calls.h"

#define GTE_SET(n, value) __asm__ volatile("mtc2 %0, $" #n ::"r"(value))
#define GTE_SET_CONTROL(n, value) __asm__ volatile("ctc2 %0, $" #n ::"r"(value))
#define GTE_GET(n)                                                                                           \
    ({                                                                                                       \
        u32 gte_value;                                                                                       \
        __asm__ volatile("mfc2 %0, $" #n "\n\tnop" : "=r"(gte_value));                                       \
        gte_value;                                                                                           \
    })
#define GTE_LOAD(n, word) __asm__ volatile("lwc2 $" #n ", %0" ::"m"(word))
#define GTE_STORE(n, word) __asm__ volatile("swc2 $" #n ", %0" : "=m"(word))

/* Two instructions must lie between a write to a register and the command that reads it. */
#define GTE_COMMAND(command) __asm__ volatile("nop\n\tnop\n\tcop2 %0" ::"i"(command))
enum {
    GTE_RTPS = 0x0180001, /* project V0 */
    GTE_RTPT = 0x0280030, /* project V0 to V2 */
    GTE_NCLIP = 0x1400006,
    GTE_SQUARE = 0x0A00428, /* of IR1 to IR3 */
    GTE_ROTATE = 0x0486012, /* V0 by the rotation matrix */
    GTE_AVSZ3 = 0x158002D,
    GTE_AVSZ4 = 0x168002E,
    GTE_NCCS = 0x108041B, /* light V0 */
    GTE_NCCT = 0x118043F, /* light V0 to V2 */
};

#endif
