// cycle_clock.cpp steps it. The VBlank starts what happens once a frame.
#include "bus/frame_clock.h"
#include "board/clock.h"
#include "board/event_ring.h"
#include "board/execution.h"
#include "board/interrupts.h"
#include "board/video_standard.h"
#include "gpu/gpu.h"
#include "ports/controller_port.h"
#include "sound/spu.h"
#include <stdlib.h>
#include <string.h>

void (*spu_sample_callback)(void);

// A pad or memory-card exchange in flight holds the frame end back, until the port has stood still this long.
enum { PORT_PATIENCE_FRAMES = 10 };
static u32 port_exchanges_seen;
u8 handler_overdue;
static u64 port_progress_cycle;

void note_port_progress() {
    port_exchanges_seen = sio_exchange_count();
    port_progress_cycle = psx_current_cycle();
}

static int port_holds_frame() {
    return sio_transfer_busy() &&
           psx_current_cycle() - port_progress_cycle < (u64)PORT_PATIENCE_FRAMES * cycles_per_frame;
}

// Out of line: vblank_check runs at every step of the clock.
[[gnu::noinline]] static void end_frame() {
    frame_cycles -= cycles_per_frame;
    const u32 now = (u32)psx_current_cycle();
    event_ring_append(EVENT_DEQ, EVENT_SOURCE_VBLANK, now);
    event_ring_append(EVENT_ENQ, EVENT_SOURCE_VBLANK, now + cycles_per_frame);
    psx_raise_irq(IRQ_VBLANK, 0);
    event_ring_append(EVENT_ISTAT_RAISE, 0, 0);
    gpu_vblank();
    if (spu_sample_callback) spu_sample_callback(); // sound catches up even while the sample clock is off
}

// A handler that is nearly done returns first. One that takes longer than a frame may wait for the VBlank
// itself, or it has been left for good by a jump out of it: from then on frames end on time.
[[gnu::noinline]] static int handler_holds_frame() {
    if (frame_cycles >= 2 * cycles_per_frame) handler_overdue = 1;
    return !handler_overdue;
}

void vblank_check() {
    if (sio_exchange_count() != port_exchanges_seen) note_port_progress();
    if (exception_state && handler_holds_frame()) return;
    while (frame_cycles >= cycles_per_frame && !port_holds_frame()) end_frame();
}

u32 cycles_to_frame_end() {
    if (frame_cycles < cycles_per_frame) return cycles_per_frame - frame_cycles;
    if (exception_state && !handler_overdue)
        return frame_cycles < 2 * cycles_per_frame ? 2 * cycles_per_frame - frame_cycles : 1;
    if (!port_holds_frame()) return 1;
    return (u32)(port_progress_cycle + (u64)PORT_PATIENCE_FRAMES * cycles_per_frame - psx_current_cycle());
}

u32 frame_cycles_remaining() { return frame_cycles < cycles_per_frame ? cycles_per_frame - frame_cycles : 0; }
u32 get_frame_cycles() { return frame_cycles; }
void set_frame_cycles(u32 cycles) { frame_cycles = cycles; }
static u64 samples_made; // since the machine was switched on

u64 spu_samples_due() {
    const u64 before = samples_made;
    samples_made = cycle_counter / CYCLES_PER_SAMPLE;
    return samples_made > before ? samples_made - before : 0;
}

void spu_samples_restart() { samples_made = cycle_counter / CYCLES_PER_SAMPLE; }

void set_spu_sample_callback(void (*callback)(void)) { spu_sample_callback = callback; }

static int sample_clock_runs() {
    enum { SPU_ENABLE_IRQ9 = 0x40 };
    static const int allowed = [] {
        const char* text = getenv("PSX_SPU_SAMPLE_EVENTS");
        return !text || strcmp(text, "0") != 0;
    }();
    return allowed && spu_sample_callback && (spu_control() & SPU_ENABLE_IRQ9);
}

u32 spu_cycles_to_next_sample() {
    return sample_clock_runs() ? CYCLES_PER_SAMPLE - (u32)(psx_current_cycle() % CYCLES_PER_SAMPLE) : ~0u;
}

void spu_sample_tick() {
    if (psx_current_cycle() % CYCLES_PER_SAMPLE == 0 && sample_clock_runs()) spu_sample_callback();
}
