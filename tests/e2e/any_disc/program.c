/* A program as other people write them, for a console rather than for us: big functions, switches whose
 * tables begin somewhere, an interrupt handler of its own at the vector, and hardware used in an order that
 * works. It leaves what it found on the memory card. */
#include "hardware.h"
#include "memory_card.h"

#define NAME "bu00:RESULT"

u32 copy_end_of(u32* to, const u32* from, int words); /* habits.S */
u32 count_interrupts(int wanted);
extern u32 own_vector[2];
void give_up(void) __attribute__((noreturn));

#ifndef SEED /* of another disc's program */
#define SEED 1
#endif
static u32 state = SEED;
static u32 random_number(void) { return state = state * 1664525 + 1013904223; }

/* Some 30 KB of straight arithmetic with branches in it. */
#define STEP(n)                                                                                              \
    x = x * (2 * (n) + 3) + y;                                                                               \
    if (x & 1u << (n) % 31)                                                                                  \
        y ^= x >> (n) % 7;                                                                                   \
    else                                                                                                     \
        y += table[(x >> 9) % 64];
#define STEPS(n) STEP(n) STEP(n + 1) STEP(n + 2) STEP(n + 3) STEP(n + 4) STEP(n + 5) STEP(n + 6) STEP(n + 7)
#define MORE_STEPS(n)                                                                                        \
    STEPS(n) STEPS(n + 8) STEPS(n + 16) STEPS(n + 24) STEPS(n + 32) STEPS(n + 40) STEPS(n + 48) STEPS(n + 56)
static __attribute__((noinline)) u32 long_function(const u32* table, u32 x, int rounds) {
    u32 y = 7;
    while (rounds--) {
        MORE_STEPS(0)
        MORE_STEPS(64)
        MORE_STEPS(128)
        MORE_STEPS(192)
        MORE_STEPS(256)
        MORE_STEPS(320)
    }
    return x ^ y;
}

static __attribute__((noinline)) u32 from_case_3(u32 kind, u32 x) {
    switch (kind) {
    case 3: return x * 5;
    case 4: return x ^ 0x5555;
    case 5: return x << 3 | x >> 29;
    case 6: return x / 7;
    case 7: return (u32)((s32)x >> 3);
    case 8: return x % 1000;
    case 9: return ~x;
    case 10: return x - state;
    default: return x + 1;
    }
}

static __attribute__((noinline)) u32 from_case_minus_2(s32 kind, u32 x) {
    switch (kind) {
    case -2: x += 3; /* fallthrough */
    case -1: x *= 3; break;
    case 0: x ^= x >> 5; break;
    case 1: return x;
    case 2: x -= 99; break;
    case 3: x = x << 7 | x >> 25; /* fallthrough */
    case 4: x += 5; break;
    default: x ^= 1;
    }
    return x * 17;
}

static u32 check_switches(void) {
    u32 sum = 0;
    for (int i = 0; i < 20000; i++) {
        sum = sum * 31 + from_case_3(random_number() >> 28, sum);
        sum ^= from_case_minus_2((s32)(random_number() >> 29) - 3, sum);
    }
    return sum;
}

static u32 check_copies(void) {
    static u32 from[64], to[64];
    u32 sum = 0;
    for (int i = 0; i < 64; i++) from[i] = random_number();
    for (int round = 0; round < 3000; round++) {
        copy_end_of(to, from, round % 33);
        sum = sum * 31 + to[round % 64];
    }
    return sum;
}

/* The word at the vector is no kernel's. */
static u32 check_interrupts(void) {
    volatile u32* const vector = (volatile u32*)0x80000080;
    const u32 status = disable_interrupts(), mask = I_MASK;
    const u32 kernels[2] = {vector[0], vector[1]};
    vector[0] = own_vector[0];
    vector[1] = own_vector[1];
    FlushCache();
    I_MASK = 1u << IRQ_VBLANK;
    I_STAT = 0;
    const u32 counted = count_interrupts(5);
    vector[0] = kernels[0];
    vector[1] = kernels[1];
    FlushCache();
    I_MASK = mask;
    restore_interrupts(status);
    return counted;
}

/* Flags of older answers are cleared after the command, and only then comes the wait. */
static u32 check_drive(void) {
    const u32 status = disable_interrupts();
    CD_INDEX = 0;
    CD_COMMAND = 0x19;
    CD_INDEX = 1;
    CD_REQUEST = 0x1F;
    int patience = 1000000;
    while (!(CD_REQUEST & 7) && --patience) {
    }
    const u32 answer = (CD_REQUEST & 7) | (patience ? 0 : 0xBAD0);
    CD_REQUEST = 0x1F;
    acknowledge_interrupt(IRQ_CD);
    restore_interrupts(status);
    return answer;
}

static u32 check_dma(void) {
    static u32 list[16];
    const u32 enabled = DPCR;
    DPCR = enabled & ~0x08000000u;
    DMA_ADDRESS(6) = (u32)&list[15];
    DMA_BLOCKS(6) = 16;
    DMA_CONTROL(6) = 0x11000002;
    DPCR = enabled | 0x08000000;
    int patience = 1000000;
    while (DMA_CONTROL(6) & DMA_BUSY && --patience) {
    }
    const u32 last = *(volatile u32*)&list[0];
    DPCR = enabled;
    return patience ? last : 0xBAD;
}

/* Reached by pointer only, and lying behind a call that doesn't return. */
static __attribute__((noinline)) void stop_at_zero(u32 x) {
    if (!x) give_up();
}
static __attribute__((noinline)) u32 by_pointer(u32 x) {
    stop_at_zero(x);
    return x * 3 + state;
}
u32 (*const volatile pointers[])(u32) = {by_pointer};

void give_up(void) {
    printf("gave up\n");
    for (;;) {
    }
}

int main(void) {
    static u32 table[64];
    static char text[128];
    for (int i = 0; i < 64; i++) table[i] = random_number();
    TIMER_MODE(2) = 0x200; /* the processor's clock divided by 8 */
    const u32 status = disable_interrupts(), start = TIMER_COUNT(2);
    const u32 results[] = {long_function(table, 3, 50), check_switches(), check_copies(), pointers[0](5),
                           (TIMER_COUNT(2) - start) & 0xFFFF};
    restore_interrupts(status);
    const u32 habits[] = {check_interrupts(), check_drive(), check_dma()};

    char* end = text;
    const u32 words[] = {results[0], results[1], results[2], results[3],
                         results[4], habits[0],  habits[1],  habits[2]};
    for (int word = 0; word < 8; word++) {
        for (int shift = 28; shift >= 0; shift -= 4) *end++ = "0123456789abcdef"[words[word] >> shift & 15];
        *end++ = ' ';
    }
    printf("%s\n", text);
    greet_card();
    close(open(NAME, OPEN_CREATE | OPEN_BLOCKS(1)));
    const int file = open(NAME, OPEN_WRITE);
    write(file, text, sizeof text);
    close(file);
    printf("done\n");
    for (;;) {
    }
}
