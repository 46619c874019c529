/* The three timers and VBlank: set up by programs, delivered as events. */
#include "hardware.h"
#include "kernel.h"

enum { VBLANK = 3, SOURCES = 4, LINES = 1 << IRQ_VBLANK | 7 << IRQ_TIMER0 };

/* Whether the handler acknowledges an interrupt and ends the exception at once. Until the program says, a
   timer is acknowledged when an event took it, and VBlank is left to the pad handler. */
static u8 acknowledge[SOURCES];
enum { UNDECIDED, NO, YES };

static struct chain_element timer_element;

int init_timer(int timer, int target, int flags) {
    if ((u32)timer > 2) return 0;
    TIMER_MODE(timer) = 0;
    TIMER_TARGET(timer) = target;
    TIMER_MODE(timer) = 0x48 | (flags & 0x10 ? 1 : 0) | (flags & 1 ? 0 : 0x100) | (flags & 0x1000 ? 0x10 : 0);
    return 1;
}

int get_timer(int timer) { return (u32)timer > 2 ? 0 : TIMER_COUNT(timer) & 0xFFFF; }

int restart_timer(int timer) {
    if ((u32)timer > 2) return 0;
    TIMER_COUNT(timer) = 0;
    return 1;
}

static u32 interrupt_line(int timer) { return timer == VBLANK ? IRQ_VBLANK : IRQ_TIMER0 + (timer & 3); }

int enable_timer_irq(int timer) {
    I_MASK |= 1u << interrupt_line(timer);
    return timer != VBLANK;
}

int disable_timer_irq(int timer) {
    I_MASK &= ~(1u << interrupt_line(timer));
    return 1;
}

int ChangeClearRCnt(int timer, int flag) {
    int old = acknowledge[timer & 3] == YES;
    acknowledge[timer & 3] = flag ? YES : NO;
    return old;
}

static int check_timers(void) {
    u32 pending = I_STAT & I_MASK & LINES;
    for (int timer = VBLANK; pending && timer >= 0; timer--) {
        int line = interrupt_line(timer);
        if (!(pending & 1u << line)) continue;
        int taken = deliver_event(CLASS_TIMER0 + timer, SPEC_INTERRUPTED);
        if (taken) interrupt_taken(line);
        if (acknowledge[timer] == YES) {
            acknowledge_interrupt(line);
            return_from_exception();
        }
        if (acknowledge[timer] == UNDECIDED && taken && timer != VBLANK) acknowledge_interrupt(line);
    }
    return 0;
}

void enqueue_timer_handler(int priority) { install_element(priority, &timer_element, check_timers, 0); }
