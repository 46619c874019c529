/* Events: programs open one for a class and spec, and the kernel's interrupt handlers deliver them. */
#include "kernel.h"

static u32 event_count(void) { return kernel_tables.events_bytes / sizeof(struct event); }

static struct event* event_of(int handle) {
    u32 index = handle & 0xFFFF;
    return index < event_count() ? &kernel_tables.events[index] : 0;
}

int deliver_event(u32 event_class, u32 spec) {
    int delivered = 0;
    struct event* end = kernel_tables.events + event_count();
    for (struct event* event = kernel_tables.events; event < end; event++) {
        if (event->event_class != event_class || event->spec != spec || event->status != EVENT_WAITING)
            continue;
        if (event->mode == EVENT_MARK)
            event->status = EVENT_READY;
        else if (event->mode == EVENT_CALL && event->handler)
            event->handler();
        delivered++;
    }
    return delivered;
}

void DeliverEvent(u32 event_class, u32 spec) { deliver_event(event_class, spec); }

void UnDeliverEvent(u32 event_class, u32 spec) {
    struct event* end = kernel_tables.events + event_count();
    for (struct event* event = kernel_tables.events; event < end; event++)
        if (event->event_class == event_class && event->spec == spec && event->mode == EVENT_MARK &&
            event->status == EVENT_READY)
            event->status = EVENT_WAITING;
}

int free_event_slot(void) {
    for (u32 i = 0; i < event_count(); i++)
        if (kernel_tables.events[i].status == EVENT_FREE) return i;
    return -1;
}

int OpenEvent(u32 event_class, u32 spec, u32 mode, void (*handler)(void)) {
    int index = free_event_slot();
    if (index < 0) return -1;
    kernel_tables.events[index] = (struct event){event_class, EVENT_DISABLED, spec, mode, handler, {0, 0}};
    return 0xF1000000 + index;
}

int CloseEvent(int handle) {
    struct event* event = event_of(handle);
    if (event) event->status = EVENT_FREE;
    return 1;
}

static int set_status(int handle, u32 status) {
    struct event* event = event_of(handle);
    if (event && event->status != EVENT_FREE) event->status = status;
    return 1;
}

int EnableEvent(int handle) { return set_status(handle, EVENT_WAITING); }
int DisableEvent(int handle) { return set_status(handle, EVENT_DISABLED); }

int TestEvent(int handle) {
    struct event* event = event_of(handle);
    if (!event || event->status != EVENT_READY) return 0;
    event->status = EVENT_WAITING;
    return 1;
}

int WaitEvent(int handle) {
    volatile struct event* event = event_of(handle);
    if (!event) return 0;
    while (event->status == EVENT_WAITING) {
    }
    return TestEvent(handle);
}
