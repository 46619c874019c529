/* An interrupt handler changes the thread on request, in the middle of long stretches of code: the program
 * waits for the other thread's answer, and goes on waiting if the change is lost. */
#include "bios_calls.h"

#define TIMER2 0xF2000002u
#define AT_TARGET 0x1000u
#define INTERRUPTED 2u
#define MAIN_THREAD 0xFF000000

struct thread {
    u32 registers[48];
};
#define TABLE (*(struct thread* volatile*)0x80000110)
#define CURRENT (**(struct thread* volatile**)0x80000108)

static u32 stack[1024];
static volatile u32 asked, answered, served;

static void answer(void) {
    ExitCriticalSection();
    for (;;) {
        answered = asked;
        ChangeTh(MAIN_THREAD);
    }
}

static void on_timer(void) {
    if (asked == served || CURRENT != &TABLE[0]) return;
    served = asked;
    CURRENT = &TABLE[1];
}

/* Without a branch, and so without a place at which the thread could change. */
static __attribute__((noinline)) u32 long_block(u32 value) {
#define STEP value = value / 3 + 77 + (value ^ served);
#define STEPS STEP STEP STEP STEP STEP STEP STEP STEP STEP STEP
    STEPS STEPS STEPS STEPS STEPS STEPS return value;
}

int main(void) {
    EnterCriticalSection();
    OpenTh(answer, stack + 1000, 0);
    EnableEvent(OpenEvent(TIMER2, INTERRUPTED, EVENT_CALL, on_timer));
    init_timer(2, 9973, AT_TARGET);
    enable_timer_irq(2);
    ExitCriticalSection();
    u32 sum = 1;
    for (u32 i = 1; i <= 4000; i++) {
        asked = i;
        while (answered != i) sum = long_block(sum);
    }
    printf("end\n");
    return 0;
}
