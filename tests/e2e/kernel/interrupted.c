/* Sums that must come out the same wherever interrupts land: two handlers work deep on the stack while the
 * program uses the geometry coprocessor, the divider and loads in every delay slot (interrupted.S). */
#include "bios_calls.h"
#include "hardware.h"

#define TIMER2 0xF2000002u
#define VBLANK 0xF2000003u
#define AT_TARGET 0x1000u
#define INTERRUPTED 2u
#define SEEDS 64
#define ROUNDS 600

u32 gte_loop(u32 n, u32 v);
u32 gte_entry(u32 v);
u32 slots(u32 n, u32 v);
u32 unaligned(u8* p, u32 n);
u32 loads(u32* p, u32 n);

static volatile u32 ticks, stirred;

static __attribute__((noinline)) u32 deep(u32 n, u32 v) {
    u32 a[8];
    for (int i = 0; i < 8; i++) a[i] = v * (i + 3) + n;
    return n ? deep(n - 1, a[v & 7]) ^ a[3] : a[1] / 7;
}

static void on_timer(void) {
    ticks++;
    stirred = deep(4, stirred + 77) * 31 + stirred % 1013;
}
static void on_frame(void) { stirred ^= deep(2, stirred); }

static u32 work(u32 seed) {
    static u32 words[64];
    u32 x = seed * 7919;
    for (int i = 0; i < 64; i++) words[i] = x = x * 1664525 + 1013904223;
    u32 sum = gte_loop(40, x) * 3 + gte_entry(x >> 3);
    sum = sum * 5 + slots(60, x);
    sum = sum * 7 + unaligned((u8*)words + 1, 200);
    sum = sum * 9 + loads(words, 60);
    for (int i = 1; i < 40; i++) sum = sum * 33 + words[i] / (words[i + 1] >> 20 | 1) + words[i] % (i + 3);
    return sum;
}

int main(void) {
    static u32 undisturbed[SEEDS];
    EnterCriticalSection();
    for (u32 i = 0; i < SEEDS; i++) undisturbed[i] = work(i);
    EnableEvent(OpenEvent(TIMER2, INTERRUPTED, EVENT_CALL, on_timer));
    EnableEvent(OpenEvent(VBLANK, INTERRUPTED, EVENT_CALL, on_frame));
    init_timer(2, 1777, AT_TARGET);
    enable_timer_irq(2);
    enable_timer_irq(3);
    ExitCriticalSection();
    u32 wrong = 0;
    for (u32 round = 0; round < ROUNDS; round++)
        wrong += work(round * 37 % SEEDS) != undisturbed[round * 37 % SEEDS];
    printf("%d sums wrong, interrupted %s\n", wrong, ticks > ROUNDS ? "often" : "rarely");
    printf("end\n");
    return 0;
}
