/* Programs that do what a console survives. Each is this file with TROUBLE set to one of its functions; those
 * that a console gets through print "end". */
#include "hardware.h"

#define VBLANK 0xF2000003u
#define INTERRUPTED 2u

static struct jump_buffer restart;
static volatile int frames;

static int on_vblank(void (*handler)(void)) {
    EnterCriticalSection();
    const int event = OpenEvent(VBLANK, INTERRUPTED, handler ? EVENT_CALL : EVENT_MARK, handler);
    EnableEvent(event);
    ExitCriticalSection();
    enable_timer_irq(3);
    return event;
}

static void wait_frames(int event, int count) {
    while (count--) WaitEvent(event);
}

static void loop_forever(void) {
    printf("loops\n");
    for (;;) {
    }
}
static void handler_that_loops(void) {
    on_vblank(loop_forever);
    for (;;) {
    }
}

/* A game's reset by its buttons: from the callback back to the start, interrupts on again. */
static void jump_out(void) {
    if (++frames % 20 == 0) longjmp(&restart, frames / 20);
}
static void soft_resets(void) {
    static int prepared, frame;
    const int round = setjmp(&restart);
    if (!prepared) {
        frame = on_vblank(0);
        on_vblank(jump_out);
    }
    prepared = 1;
    ExitCriticalSection();
    printf("start %d\n", round);
    wait_frames(frame, 3);
    printf("frames go on\n");
    if (round < 5)
        for (;;) {
        }
}

static void wait_for_bit(void) {
    static int waited;
    if (waited++) return;
    for (int i = 0; i < 3; i++) {
        acknowledge_interrupt(IRQ_VBLANK);
        while (!(I_STAT & 1u << IRQ_VBLANK)) {
        }
        printf("frame %d inside the handler\n", i);
    }
}
static void handler_that_waits(void) {
    const int frame = on_vblank(0);
    on_vblank(wait_for_bit);
    wait_frames(frame, 10);
}

/* Fills the whole of VRAM and leads to itself. */
static u32 endless[] = {0x05000000, 0x02FF0000, 0, 0x01FF03F0, 0, 0};
static void list_that_leads_to_itself(void) {
    endless[0] |= (u32)endless & 0xFFFFFF;
    DPCR |= 0x8888888;
    GP1 = 0x04000002;
    printf("draws\n");
    DMA_ADDRESS(DMA_GPU) = (u32)endless & 0xFFFFFF;
    DMA_BLOCKS(DMA_GPU) = 0;
    DMA_CONTROL(DMA_GPU) = 0x01000401;
    while (DMA_CONTROL(DMA_GPU) & DMA_BUSY) {
    }
}

/* Each is told to start while it is still busy. */
static void transfers_without_end(void) {
    DPCR |= 0x8888888;
    printf("moves\n");
    for (;;) {
        for (int channel = DMA_GPU; channel <= DMA_PIO; channel++) {
            if (channel == DMA_CD) continue;
            DMA_ADDRESS(channel) = 0x100000;
            DMA_BLOCKS(channel) = 0xFFFFFFFF;
            DMA_CONTROL(channel) = 0x01000201;
        }
    }
}

static void unknown_commands(void) {
    const int frame = on_vblank(0);
    GP0 = 0xF5000000;
    GP1 = 0x09000001;
    GP1 = 0x20000000;
    DPCR |= 0x8888888;
    DMA_ADDRESS(DMA_GPU) = 0x100000;
    DMA_BLOCKS(DMA_GPU) = 0xFFFFFFFF;
    DMA_CONTROL(DMA_GPU) = 0x01000201;
    while (DMA_CONTROL(DMA_GPU) & DMA_BUSY) {
    }
    write_status(read_status() | 1u << 30); /* the geometry coprocessor */
    __asm__ volatile("nop\n\tnop\n\t.word 0x4A00003F & ~0x3F | 0x05\n\tnop");
    __asm__ volatile(
        ".set form, 0\n\t.rept 16\n\t.word 0x42000001 + form\n\t.set form, form + 0x200000\n\t.endr\n\tnop");
    wait_frames(frame, 3);
}

/* The kernel's longjmp doesn't come back to its call. */
static void calls_without_return(void) {
    static volatile int calls;
    struct jump_buffer here;
    setjmp(&here);
    if (calls++ == 2000) return;
    register struct jump_buffer* a0 __asm__("$4") = &here;
    register int a1 __asm__("$5") = 1, function __asm__("$9") = 0x14;
    __asm__ volatile("li $10, 0xA0\n\tjalr $10\n\tnop"
                     :
                     : "r"(a0), "r"(a1), "r"(function)
                     : "$10", "$31", "memory");
}

/* As a thread does that was begun without a return address. */
static void program_that_ends(void) {
    __asm__ volatile(".set noreorder\n\tjr $0\n\tmove $31, $0\n\t.set reorder");
}

int main(void) {
    TROUBLE();
    printf("end\n");
    for (;;) {
    }
}
