/* What the game computes with before the geometry coprocessor takes over. */
#ifndef VECTORS_H
#define VECTORS_H

#include "gte.h"

/* Two 16-bit halves, as registers and packets hold them. */
#define PAIR(low, high) ((u32)(u16)(low) | (u32)(high) << 16)

/* In whole words, as the geometry coprocessor loads it. */
struct __attribute__((aligned(4))) vector {
    s16 x, y, z, unused;
};

/* Rows of 4.12 numbers. */
struct matrix {
    s16 m[3][3];
};

#endif
