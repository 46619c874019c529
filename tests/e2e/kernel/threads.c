/* Three threads that take turns, events between them, and VBlank served in both ways: by a handler and by
 * waiting. */
#include "bios_calls.h"

#define VBLANK 0xF2000003u
#define PARCEL 0xF1000001u
#define INTERRUPTED 2u
#define USER_SPEC 0x0020u
#define STACK_WORDS 512

static u32 stacks[2][STACK_WORDS];
static int main_thread, baker, courier;
static int parcel;
static volatile int handled_frames;

static void count_frame(void) { handled_frames++; }

static void bake(void) {
    ExitCriticalSection();
    for (int loaf = 1;; loaf++) {
        printf("baker: loaf %d\n", loaf);
        DeliverEvent(PARCEL, USER_SPEC);
        ChangeTh(courier);
    }
}

static void deliver(void) {
    ExitCriticalSection();
    for (;;) {
        printf("courier: %s\n", TestEvent(parcel) ? "delivers" : "waits");
        ChangeTh(main_thread);
    }
}

static int open_thread(void (*entry)(void), u32* stack) {
    EnterCriticalSection();
    int thread = OpenTh(entry, stack + STACK_WORDS - 4, 0);
    ExitCriticalSection();
    return thread;
}

static int open_event(u32 class, u32 spec, u32 mode, void (*handler)(void)) {
    EnterCriticalSection();
    int event = OpenEvent(class, spec, mode, handler);
    EnableEvent(event);
    ExitCriticalSection();
    return event;
}

int main(void) {
    main_thread = 0xFF000000;
    baker = open_thread(bake, stacks[0]);
    courier = open_thread(deliver, stacks[1]);
    parcel = open_event(PARCEL, USER_SPEC, EVENT_MARK, 0);
    open_event(VBLANK, INTERRUPTED, EVENT_CALL, count_frame);
    int frame = open_event(VBLANK, INTERRUPTED, EVENT_MARK, 0);
    enable_timer_irq(3);

    for (int day = 1; day <= 3; day++) {
        for (int i = 0; i < 10; i++) WaitEvent(frame);
        printf("day %d\n", day);
        ChangeTh(baker);
    }
    ChangeTh(courier);
    printf("waited for 30 frames, the handler saw %s\n",
           handled_frames >= 30 && handled_frames <= 32 ? "them all" : "others");
    printf("end\n");
    return 0;
}
