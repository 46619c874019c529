// What programs of the csmith generator include: arithmetic that is defined for all operands, and a checksum
// of all variables, printed at the end. The same text serves host and console.
#pragma once

#include "bare_program.h"
#include <stdint.h>

#define main csmith_main
#define printf(...)
int csmith_main(void);
void program(void) { csmith_main(); }

// T: the type; own: its letter; n counts shifts, which out of range leave the value alone.
#define SHIFTS(T, own, letter, N)                                                                            \
    static inline T safe_lshift_func_##T##_##own##_##letter(T a, N n) { return n & ~31 ? a : (T)(a << n); }  \
    static inline T safe_rshift_func_##T##_##own##_##letter(T a, N n) { return n & ~31 ? a : (T)(a >> n); }
#define ARITHMETIC(T, own)                                                                                   \
    static inline T safe_unary_minus_func_##T##_##own(T a) { return (T)-a; }                                 \
    static inline T safe_add_func_##T##_##own##_##own(T a, T b) { return (T)(a + b); }                       \
    static inline T safe_sub_func_##T##_##own##_##own(T a, T b) { return (T)(a - b); }                       \
    static inline T safe_mul_func_##T##_##own##_##own(T a, T b) { return (T)(a * b); }                       \
    static inline T safe_div_func_##T##_##own##_##own(T a, T b) {                                            \
        return b == 0 ? a : b + 1 == 0 ? (T)-a : (T)(a / b);                                                 \
    }                                                                                                        \
    static inline T safe_mod_func_##T##_##own##_##own(T a, T b) {                                            \
        return b == 0 ? a : b + 1 == 0 ? (T)0 : (T)(a % b);                                                  \
    }                                                                                                        \
    SHIFTS(T, own, s, int)                                                                                   \
    SHIFTS(T, own, u, unsigned)

ARITHMETIC(int8_t, s)
ARITHMETIC(int16_t, s)
ARITHMETIC(int32_t, s)
ARITHMETIC(int64_t, s)
ARITHMETIC(uint8_t, u)
ARITHMETIC(uint16_t, u)
ARITHMETIC(uint32_t, u)
ARITHMETIC(uint64_t, u)

static uint32_t crc32_context = 0xFFFFFFFF;

static inline void crc32_gentab(void) {}
static inline void platform_main_begin(void) {}

static void transparent_crc(uint64_t value, const char* name, int verbose) {
    (void)name, (void)verbose;
    for (int bit = 0; bit < 64; bit++, value >>= 1)
        crc32_context = crc32_context >> 1 ^ ((crc32_context ^ value) & 1 ? 0xEDB88320 : 0);
}

static void platform_main_end(uint32_t checksum, int verbose) {
    (void)verbose;
    print("checksum ");
    print_number(checksum);
    print("\n");
}
