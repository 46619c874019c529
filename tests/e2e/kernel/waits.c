/* Waits of the kinds that games know, for devices and for memory that a handler writes. How long each takes
 * by the processor's clock must not depend on how the program runs. */
#include "hardware.h"

#define VBLANK_EVENT 0xF2000003u
#define COUNTED 0x0002u

static volatile u32 frames;
static void count_frame(void) { frames++; }

static u16 since(u16 start) { return (u16)(TIMER_COUNT(2) - start); }

static u16 wait_for_interrupt(void) {
    const u16 start = TIMER_COUNT(2);
    while (!(I_STAT & 1 << IRQ_VBLANK)) {
    }
    I_STAT = ~(1u << IRQ_VBLANK);
    return since(start);
}

static u16 wait_for_field(void) {
    const u16 start = TIMER_COUNT(2);
    const u32 field = GP1 & 0x80000000;
    while ((GP1 & 0x80000000) == field) {
    }
    return since(start);
}

static u16 wait_for_port(void) {
    const u16 start = TIMER_COUNT(2);
    SIO_DATA = 0x01;
    while (!(SIO_STAT & 2)) {
    }
    (void)SIO_DATA;
    return since(start);
}

static u16 wait_for_frame(void) {
    const u16 start = TIMER_COUNT(2);
    const u32 now = frames;
    while (frames == now) {
    }
    return since(start);
}

int main(void) {
    TIMER_MODE(2) = 0;
    u32 status = disable_interrupts();
    SIO_CTRL = 0x1003;
    for (int i = 0; i < 6; i++) {
        const u16 interrupt = wait_for_interrupt(), field = wait_for_field();
        printf("%u %u %u\n", interrupt, field, wait_for_port());
    }
    SIO_CTRL = 0;
    restore_interrupts(status);
    EnterCriticalSection();
    EnableEvent(OpenEvent(VBLANK_EVENT, COUNTED, EVENT_CALL, count_frame));
    enable_timer_irq(3);
    ExitCriticalSection();
    for (int i = 0; i < 6; i++) printf("%u\n", wait_for_frame());
    printf("end\n");
    return 0;
}
