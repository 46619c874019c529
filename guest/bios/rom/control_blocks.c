/* The kernel's tables of processes, threads and events, sized by SYSTEM.CNF or SetConf. */
#include "hardware.h"
#include "kernel.h"

/* Games find the stack setting through GetConf's first two instructions and the others before it. */
struct {
    u32 threads, events, stack;
} configuration;

static struct process process;

static void* allocate_zeroed(u32 bytes) {
    void* block = alloc_kernel_memory(bytes);
    if (!block) system_error('B', 0x38B);
    return memset(block, 0, bytes);
}

/* Everything that hung on the old tables is gone afterwards; the running code becomes thread 0. */
void install_control_blocks(u32 events, u32 threads, u32 stack) {
    configuration.threads = threads;
    configuration.events = events;
    configuration.stack = stack;
    init_kernel_heap();
    kernel_tables.threads_bytes = threads * sizeof(struct thread);
    kernel_tables.threads = allocate_zeroed(kernel_tables.threads_bytes);
    kernel_tables.events_bytes = events * sizeof(struct event);
    kernel_tables.events = allocate_zeroed(kernel_tables.events_bytes);
    for (u32 i = 0; i < threads; i++) kernel_tables.threads[i].status = i ? THREAD_FREE : THREAD_USED;
    process.current = kernel_tables.threads;
    kernel_tables.process = &process;
    kernel_tables.process_bytes = sizeof process;
}

void SetConf(u32 events, u32 threads, u32 stack) {
    u32 status = disable_interrupts();
    install_control_blocks(events, threads, stack);
    install_interrupt_handlers();
    ResetEntryInt();
    restore_interrupts(status);
}
