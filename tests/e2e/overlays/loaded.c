/* Loads itself a second time from its disc and calls what stands there: a loop that waits for VBlank, a
   function that the kernel leaves and enters again in its middle, and calls without end. */
#include "bios_calls.h"

#define VBLANK 0xF2000003u
#define INTERRUPTED 2u
#define LINKED_AT 0x80010000u
#define LOADED_AT (0x800C0000u + 0x800) /* behind the header */

extern char wait_for_change[], step_twice[], call_on[], call_next[];
#define LOADED(function) ((u32)(function)-LINKED_AT + LOADED_AT)
static volatile int frames;
static volatile int steps;

static void count(void) { frames++; }

int main(void) {
    read(open("cdrom:\\LOADED.EXE;1", OPEN_READ), (char*)LOADED_AT - 0x800, 0x10000);
    FlushCache();
    EnterCriticalSection();
    int event = OpenEvent(VBLANK, INTERRUPTED, EVENT_CALL, count);
    ExitCriticalSection();
    EnableEvent(event);
    enable_timer_irq(3);
    int (*wait)(volatile int*) = (int (*)(volatile int*))LOADED(wait_for_change);
    void (*step)(volatile int*) = (void (*)(volatile int*))LOADED(step_twice);
    ((void (*)(int, u32))LOADED(call_on))(100000, LOADED(call_next));
    int waited = 0;
    for (int i = 0; i < 200; i++) {
        waited += wait(&frames);
        step(&steps);
    }
    printf("%d frames, %d steps\n", waited, steps);
    for (;;) {
    }
}
