/* Counts interrupts of a fast timer and checks every register around them. */
#include "bios_calls.h"

#define TIMER2 0xF2000002u
#define INTERRUPTED 2u
#define AT_TARGET 0x1000

void spin_with_pattern(u32 rounds);
u32 count_geometry_commands(u32 rounds);
static volatile u32* const dump = (u32*)0x80000180;
static volatile int interrupts;

static void count_interrupt(void) { interrupts++; }

static u32 expected(int n) {
    if (n == 0) return 0x21212121;  /* HI */
    if (n == 26) return 0x22222222; /* LO */
    return n == 2 ? 0 : n * 0x01010101u;
}

int main(void) {
    EnterCriticalSection();
    EnableEvent(OpenEvent(TIMER2, INTERRUPTED, EVENT_CALL, count_interrupt));
    init_timer(2, 3000, AT_TARGET);
    enable_timer_irq(2);
    ExitCriticalSection();

    int changed = 0;
    while (interrupts < 2000) {
        spin_with_pattern(1000);
        for (int n = 0; n < 32; n++) {
            if (dump[n] == expected(n)) continue;
            if (changed++ < 10) printf("register %d became %08x\n", n, dump[n]);
        }
    }
    printf("2000 interrupts, %d registers changed\n", changed);
    printf("%d geometry commands\nend\n", count_geometry_commands(200000));
    return 0;
}
