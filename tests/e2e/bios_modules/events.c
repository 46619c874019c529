/* Every event function, in an order that shows each state of an event; VBlank delivers one by itself. */
#include "bios_calls.h"

#define OURS 0xF4000001u
#define VBLANK 0xF2000003u
#define INTERRUPTED 2u

static volatile int handled;

static void handle(void) { handled++; }

static void show(const char* when, int marked) {
    printf("%s: ready %d, handled %d\n", when, TestEvent(marked), handled);
}

int main(void) {
    EnterCriticalSection();
    int marked = OpenEvent(OURS, 1, EVENT_MARK, 0);
    int called = OpenEvent(OURS, 1, EVENT_CALL, handle);
    int frame = OpenEvent(VBLANK, INTERRUPTED, EVENT_MARK, 0);
    ExitCriticalSection();

    DeliverEvent(OURS, 1);
    show("disabled", marked);
    EnableEvent(marked);
    EnableEvent(called);
    DeliverEvent(OURS, 2);
    show("other spec", marked);
    DeliverEvent(OURS, 1);
    show("delivered", marked);
    show("taken", marked);
    DisableEvent(called);
    DeliverEvent(OURS, 1);
    show("one disabled", marked);

    EnableEvent(frame);
    enable_timer_irq(3); /* VBlank */
    for (int frames = 0; frames < 100;) frames += TestEvent(frame);
    printf("a hundred frames\n");
    CloseEvent(marked);
    DeliverEvent(OURS, 1);
    show("closed", marked);
    printf("end\n");
    for (;;) {
    }
}
