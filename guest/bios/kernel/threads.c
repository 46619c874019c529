/* Threads: register sets in control blocks; programs switch between them themselves. */
#include "kernel.h"

void switch_thread(struct thread* thread); /* exceptions.S */

static struct thread* thread_of(int handle) {
    u32 index = handle & 0xFFFF;
    return index < kernel_tables.threads_bytes / sizeof(struct thread) ? &kernel_tables.threads[index] : 0;
}

int free_thread_slot(void) {
    struct thread* thread;
    for (int i = 0; (thread = thread_of(i)); i++)
        if (thread->status == THREAD_FREE) return i;
    return -1;
}

/* SR is left as it was: a thread starts with interrupts off unless the program sets it. */
int OpenTh(void (*entry)(void), void* stack, void* gp) {
    int index = free_thread_slot();
    if (index < 0) return -1;
    struct thread* thread = &kernel_tables.threads[index];
    thread->status = THREAD_USED;
    thread->unused = 0x1000;
    thread->epc = (u32)entry;
    thread->r[28] = (u32)gp;
    thread->r[29] = thread->r[30] = (u32)stack;
    return 0xFF000000 + index;
}

int CloseTh(int handle) {
    struct thread* thread = thread_of(handle);
    if (thread) thread->status = THREAD_FREE;
    return 1;
}

int ChangeTh(int handle) {
    struct thread* thread = thread_of(handle);
    if (thread && thread->status == THREAD_USED) switch_thread(thread);
    return 1;
}
