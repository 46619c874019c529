/* What compilers and hand-written code ask of the processor: jump tables, calls through pointers, words at
 * odd addresses, long products and quotients, code that changes. */
#include "scenes.h"
#include "screen_sites.h"

struct __attribute__((packed)) odd_word {
    u8 before;
    u32 word;
};

static u32 number = 1;
static u32 next_number(void) { return number = number * 1664525 + 1013904223; }

static int plus(int a, int b) { return a + b; }
static int minus(int a, int b) { return a - b; }
static int times(int a, int b) { return a * b; }
static int (*const operations[])(int, int) = {plus, minus, times};

__attribute__((noinline)) static u32 choose(u32 kind, u32 a, u32 b) {
    switch (kind) {
    case 0: return a / (b | 1);
    case 1: return (u32)((int)a % (int)(b | 1));
    case 2: return (u32)((unsigned long long)a * b >> 32);
    case 3: return (u32)((long long)(int)a * (int)b >> 32);
    case 4: return a << (b & 31) | a >> (b & 15);
    case 5: return (u32)((int)a >> (b & 31)) ^ b;
    case 6: return (int)a < (int)b ? a : ~b;
    case 7: return (u32)operations[b % 3]((int)a, (int)b);
    default: return a ^ b;
    }
}

static u32 rewrite_and_call(int value) {
    *(volatile u32*)&rewritten_instruction = 0x24820000 | (value & 0xFFFF); /* addiu v0, a0, value */
    FlushCache();
    return (u32)add_rewritten(1000);
}

u32 scene_compute(void) {
    static struct odd_word odd[4];
    u32 sum = CHECKSUM_START;
    number = 1;
    for (int i = 0; i < 20000; i++) {
        const u32 a = next_number(), b = next_number();
        odd[i & 3].word = choose(a >> 28 & 15, a, b);
        sum = checksum_add(sum, odd[(i + 1) & 3].word);
    }
    const u32 words[4] = {1, 20, 300, 4000};
    sum = checksum_add(sum, sum_of_four(words, 5) + sum_of_two(words, 6) + sum_of_one(words, 7));
    sum = checksum_add(sum, countdown(9) + countdown_on(8, 70) + countdown_half(7, 600));
    for (int i = 0; i < 50; i++) {
        sum = checksum_add(sum, rewrite_and_call(i * 7));
        EnterCriticalSection();
        ExitCriticalSection();
    }
    return sum;
}
