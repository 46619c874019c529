/* 10,000 random changes of thread, then threads that a timer interrupt changes at any moment. Each thread
   keeps its checksum in registers and on its stack all the time. */
#include "bios_calls.h"
#include "random_work.h"

#define TIMER2 0xF2000002u
#define INTERRUPTED 2u
#define AT_TARGET 0x1000
#define STACK_WORDS 512
#define HANDLE(index) (int)(0xFF000000u + (index))

struct thread { /* the kernel's record */
    u32 registers[48];
};
#define THREAD_TABLE (*(struct thread* volatile*)0x80000110)
#define CURRENT_THREAD (**(struct thread* volatile**)0x80000108)

static u32 stacks[THREADS][STACK_WORDS];
static u32 sums[THREADS];
static int opened, switches;

static void walk(int me) {
    u32 sum = 0;
    for (;;) {
        sum = mix(sum, random_number());
        sums[me] = sum;
        int next = random_number() % THREADS;
        if (next == me) continue;
        if (++switches == SWITCHES) next = 0;
        if (switches > SWITCHES) return;
        ChangeTh(HANDLE(next));
        if (switches >= SWITCHES) return;
    }
}

static void walker(void) {
    ExitCriticalSection();
    int me = ++opened;
    ChangeTh(HANDLE(0));
    walk(me);
    for (;;) ChangeTh(HANDLE(0));
}

static void open_threads(void (*entry)(void), int count) {
    for (int i = 1; i <= count; i++) {
        EnterCriticalSection();
        CloseTh(HANDLE(i));
        OpenTh(entry, stacks[i] + STACK_WORDS - 4, 0);
        ExitCriticalSection();
    }
}

static volatile u32 slices[SLICES + 1];
static volatile int started, finished;

static void slice(void) {
    ExitCriticalSection();
    int me = started++;
    u32 sum = me;
    for (int step = 0; step < SLICE_STEPS; step++) sum = mix(sum, step);
    EnterCriticalSection();
    slices[me] = sum;
    finished++;
    ExitCriticalSection();
    for (;;)
        ;
}

static void next_thread(void) {
    int current = CURRENT_THREAD - THREAD_TABLE;
    CURRENT_THREAD = &THREAD_TABLE[(current + 1) % (SLICES + 1)];
}

int main(void) {
    open_threads(walker, THREADS - 1);
    for (int i = 1; i < THREADS; i++) ChangeTh(HANDLE(i));
    walk(0);
    for (int i = 0; i < THREADS; i++) printf("thread %d: %08x\n", i, sums[i]);

    open_threads(slice, SLICES);
    EnterCriticalSection();
    EnableEvent(OpenEvent(TIMER2, INTERRUPTED, EVENT_CALL, next_thread));
    init_timer(2, 20000, AT_TARGET);
    enable_timer_irq(2);
    ExitCriticalSection();
    while (finished < SLICES)
        ;
    disable_timer_irq(2);
    for (int i = 0; i < SLICES; i++) printf("slice %d: %08x\n", i, slices[i]);
    printf("end\n");
    return 0;
}
