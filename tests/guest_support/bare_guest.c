// The console's side of bare_program.h: the text is collected behind its length, and main returns the place.
#include "bare_program.h"

// The text has no terminating zero; only length says where it ends.
static struct {
    unsigned length;
    char text[60000];
} output;

void print_character(char c) {
    // Characters beyond the 60000th are dropped, so the length never passes the array.
    if (output.length < sizeof output.text) output.text[output.length++] = c;
}

void program(void);

int main(void) {
    program();
    return (int)&output;
}

// Compilers may call memcpy and memset for plain assignments too, so both have to exist in a
// program without a C library.
void* memcpy(void* to, const void* from, unsigned count) {
    for (unsigned i = 0; i < count; i++) ((char*)to)[i] = ((const char*)from)[i];
    return to;
}

void* memset(void* to, int value, unsigned count) {
    for (unsigned i = 0; i < count; i++) ((char*)to)[i] = (char)value;
    return to;
}

// 64-bit arithmetic that the R3000 has no instructions for.

typedef unsigned long long u64;
typedef long long i64;

// Long division in binary, from the top bit down. 13 by 4 gives quotient 3 and remainder 1. A
// divisor of 0 doesn't trap: the quotient has all bits set and the remainder is a.
static u64 divide(u64 a, u64 b, u64* remainder) {
    u64 quotient = 0, rest = 0;
    for (int bit = 63; bit >= 0; bit--) {
        rest = rest << 1 | (a >> bit & 1);
        if (rest >= b) {
            rest -= b;
            quotient |= (u64)1 << bit;
        }
    }
    *remainder = rest;
    return quotient;
}

u64 __udivdi3(u64 a, u64 b) {
    u64 rest;
    return divide(a, b, &rest);
}
u64 __umoddi3(u64 a, u64 b) {
    u64 rest;
    divide(a, b, &rest);
    return rest;
}
// Negated as unsigned, so the smallest i64 gives 2^63 without overflow.
static u64 magnitude(i64 x) { return x < 0 ? -(u64)x : (u64)x; }
i64 __divdi3(i64 a, i64 b) {
    const u64 quotient = __udivdi3(magnitude(a), magnitude(b));
    return (a < 0) != (b < 0) ? -quotient : quotient;
}
i64 __moddi3(i64 a, i64 b) {
    const u64 rest = __umoddi3(magnitude(a), magnitude(b));
    // The remainder takes the sign of a, as C wants it: -7 by 2 gives -3 and -1.
    return a < 0 ? -rest : rest;
}
