/* Two heaps, the program's and the kernel's: blocks side by side, each behind a word that holds its length
   and whether it is in use. Neighbouring free blocks are joined while one is searched. */
#include "kernel.h"

enum { IN_USE = 1 };

struct heap {
    u32 *start, *end;
};

static struct heap program_heap, kernel_heap;

extern u32 kernel_heap_start[], kernel_heap_end[]; /* 0xE000 to 0x10000 */

static u32* next_block(u32* block) { return (u32*)((char*)block + (*block & ~3u)); }

static void init_heap(struct heap* heap, u32 start, u32 end) {
    start = (start + 3) & ~3u;
    end &= ~3u;
    if (end < start + 8) end = start; /* too small for any block */
    heap->start = (u32*)start;
    heap->end = (u32*)end;
    if (end > start) *heap->start = end - start;
}

static void* allocate(struct heap* heap, u32 bytes) {
    u32 wanted = ((bytes + 3) & ~3u) + 4;
    if (wanted < bytes) return 0;
    for (u32* block = heap->start; block < heap->end; block = next_block(block)) {
        if (*block & IN_USE) continue;
        for (u32* next; (next = next_block(block)) < heap->end && !(*next & IN_USE);) *block += *next;
        if (*block < wanted) continue;
        if (*block >= wanted + 8) {
            u32 rest = *block - wanted;
            *block = wanted;
            *next_block(block) = rest;
        }
        *block |= IN_USE;
        return block + 1;
    }
    return 0;
}

static void release(struct heap* heap, void* memory) {
    u32* block = (u32*)memory - 1;
    if (memory && block >= heap->start && block < heap->end) *block &= ~IN_USE;
}

void InitHeap(void* address, u32 bytes) { init_heap(&program_heap, (u32)address, (u32)address + bytes); }
void* malloc(u32 bytes) { return allocate(&program_heap, bytes); }
void free(void* memory) { release(&program_heap, memory); }

void* calloc(u32 count, u32 bytes) {
    if (bytes && count > 0xFFFFFFFF / bytes) return 0;
    void* memory = malloc(count * bytes);
    return memory ? bzero(memory, count * bytes), memory : 0;
}

void* realloc(void* memory, u32 bytes) {
    if (!memory) return malloc(bytes);
    if (!bytes) return free(memory), (void*)0;
    u32 old_bytes = (((u32*)memory)[-1] & ~3u) - 4;
    if (bytes <= old_bytes) return memory;
    void* larger = malloc(bytes);
    if (!larger) return 0;
    memcpy(larger, memory, old_bytes);
    free(memory);
    return larger;
}

void init_kernel_heap(void) { init_heap(&kernel_heap, (u32)kernel_heap_start, (u32)kernel_heap_end); }
void* alloc_kernel_memory(u32 bytes) { return allocate(&kernel_heap, bytes); }
void free_kernel_memory(void* memory) { release(&kernel_heap, memory); }
