/* Where programs end that can't go on. */
#include "kernel.h"

/* Both functions print what is known of the failure and then loop forever, so neither returns to
   its caller. */
void system_error(int type, int code) {
    printf("\nSystem error %c 0x%x\n", type, code);
    for (;;) {
    }
}

void unresolved_exception(void) {
    const struct thread* thread = kernel_tables.process->current;
    printf("\nUnresolved exception %d at 0x%08x, ra 0x%08x\n", EXCEPTION_CODE(thread), thread->epc,
           thread->r[31]);
    for (;;) {
    }
}
