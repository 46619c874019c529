// Guest code of every kind that the generator meets: what compilers make of switches, function pointers,
// recursion, 64-bit arithmetic and unaligned data. main leaves a checksum in memory that the host's own build
// of this file also computes.
#ifdef HOST_BUILD
#include <stdint.h>
typedef uint32_t u32;
typedef int32_t i32;
typedef uint16_t u16;
typedef int16_t i16;
typedef uint8_t u8;
typedef int8_t i8;
typedef uint64_t u64;
#else
typedef unsigned int u32;
typedef int i32;
typedef unsigned short u16;
typedef short i16;
typedef unsigned char u8;
typedef signed char i8;
typedef unsigned long long u64;
#endif
#define APART __attribute__((noinline))

static u32 seed = 12345;
static APART u32 next_random(void) { return seed = seed * 1664525 + 1013904223; }

static APART u32 choose(u32 what, u32 a, u32 b) {
    switch (what) {
    case 0: return a + b;
    case 1: return a - b;
    case 2: return a * b;
    case 3: return b ? a / b : 7;
    case 4: return a ^ b;
    case 5: return a << (b & 31);
    case 6: return (u32)((i32)a >> (b & 31));
    case 7: return a < b;
    case 8: return (i32)a < (i32)b;
    case 9: return ~(a | b);
    default: return b;
    }
}

typedef u32 Operation(u32 a, u32 b);
static APART u32 rotate(u32 a, u32 b) { return b & 31 ? a << (b & 31) | a >> (32 - (b & 31)) : a; }
static APART u32 signed_remainder(u32 a, u32 b) { return b && b != ~0u ? (u32)((i32)a % (i32)b) : a; }
static APART u32 high_product(u32 a, u32 b) { return (u32)(((u64)a * b) >> 32); }
static APART u32 high_signed_product(u32 a, u32 b) { return (u32)(((long long)(i32)a * (i32)b) >> 32); }
static Operation* const operations[] = {rotate, signed_remainder, high_product, high_signed_product};

static APART u32 fibonacci(u32 n) { return n < 2 ? n : fibonacci(n - 1) + fibonacci(n - 2); }

struct __attribute__((packed)) Unaligned {
    u8 first;
    u32 word;
    u16 half;
    i16 signed_half;
    i8 signed_byte;
};
static struct Unaligned records[16];

static APART u32 unaligned_sum(void) {
    u32 sum = 0;
    for (u32 i = 0; i < 16; i++) {
        records[i].word += next_random();
        records[i].half ^= (u16)next_random();
        records[i].signed_half = (i16)next_random();
        records[i].signed_byte = (i8)next_random();
        records[i].first++;
        sum = sum * 31 + records[i].word + records[i].half + (u32)records[i].signed_half +
              (u32)records[i].signed_byte;
    }
    return sum;
}

static u32 numbers[256];
static APART void sort(u32* from, i32 count) {
    if (count < 2) return;
    const u32 middle = from[count / 2];
    i32 low = 0, high = count - 1;
    while (low <= high) {
        while (from[low] < middle) low++;
        while (from[high] > middle) high--;
        if (low > high) break;
        const u32 held = from[low];
        from[low++] = from[high];
        from[high--] = held;
    }
    sort(from, high + 1);
    sort(from + low, count - low);
}

static APART u32 text_length(const char* text) {
    const char* end = text;
    while (*end) end++;
    return (u32)(end - text);
}

// A wait that gives up below zero, which compilers look for with BLTZ when they are to write little.
static volatile u32 never;
static __attribute__((noipa, optimize("Os"))) i32 wait_for(const volatile u32* flag, i32 rounds) {
    for (;;) {
        if (rounds < 0) return rounds;
        if (*flag) return 1;
        rounds--;
    }
}

volatile u32 result;

#ifndef HOST_BUILD
void call_entries(void), call_neighbours(void), slots(void), loads(void); // run by the tests alone
void (*const volatile odd_code[])(void) = {call_entries, call_neighbours, slots, loads};
#endif

int main(void) {
    u32 sum = 0;
#ifndef HOST_BUILD
    (void)odd_code[0];
#endif
    for (u32 round = 0; round < 200; round++) {
        const u32 a = next_random(), b = next_random() >> (round & 31);
        sum = sum * 33 + choose(round % 11, a, b) + operations[round & 3](a, b);
    }
    for (u32 i = 0; i < 256; i++) numbers[i] = next_random();
    sort(numbers, 256);
    for (u32 i = 0; i < 256; i++) sum = sum * 17 + numbers[i];
    sum += fibonacci(12) + unaligned_sum() + text_length("every kind of code");
    sum = sum * 5 + (u32)wait_for(&never, 5000);
    result = sum;
    return (int)sum;
}
