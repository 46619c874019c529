// Running code charges cycles; a charge that reaches next_event_deadline catches the devices up. They are
// moved in strides that end on their own events, and the cycle of an event is always a stride of its own, so
// it doesn't matter how the charges were cut.
#include "bus/cycle_clock.h"
#include "board/execution.h"
#include "board/video_standard.h"
#include "bus/charge_cycles.h"
#include "bus/dma.h"
#include "bus/frame_clock.h"
#include "bus/root_counters.h"
#include "bus/shadow_tape.h"
#include "drive/cdrom.h"
#include "ports/controller_port.h"
#include <algorithm>
#include <stdlib.h>
#include <string.h>

static u8 replay_cycle_override;
static u64 replay_saved_cycle;
EventClockStats event_clock_stats;

enum : u32 { ALL_LINES = ~0u, DEADLINE_MAX = 0x4000 };

void psx_charge_cycles(u32 cycles) {
    if (cycles | pending_cycles) charge_cycles(cycles);
}

void psx_flush_cycles() {
    if (u32* const accumulator = external_cycle_accumulator; accumulator && *accumulator) {
        const u32 charged = *accumulator;
        *accumulator = 0;
        external_cycle_accumulator = nullptr;
        charge_cycles(charged);
        external_cycle_accumulator = accumulator;
    }
    if (pending_cycles) charge_cycles(0);
}

static void step_devices(u32 cycles) {
    event_clock_stats.steps++;
    cycle_counter += cycles;
    if (sio_event_pending) sio_advance_cycles((i32)cycles);
    cdrom_tick(cycles);
    dma_advance(cycles);
    root_counters_advance(cycles);
    frame_cycles += cycles;
    vblank_check();
    spu_sample_tick();
}

// Cycles until the first device event, whether or not the guest lets its interrupt through.
static u32 device_horizon() {
    return std::max(1u, std::min({cycles_to_frame_end(), root_counters_cycles_to_event(ALL_LINES),
                                  cdrom_cycles_to_next_event(ALL_LINES), dma_cycles_to_next_step(),
                                  sio_cycles_to_next_event(ALL_LINES), spu_cycles_to_next_sample()}));
}

static void count_catch_up(u32 cycles) {
    event_clock_stats.catch_ups++;
    event_clock_stats.cycles += cycles;
    event_clock_stats.longest = std::max(event_clock_stats.longest, cycles);
}

static void plan_next_event() {
    const u32 ahead = std::min<u32>(device_horizon(), DEADLINE_MAX);
    event_clock_stats.deadlines++;
    event_clock_stats.cycles_ahead += ahead;
    set_event_deadline(cycle_counter + ahead);
}

static void catch_devices_up(u64 target) {
    count_catch_up((u32)(target - events_done_cycle));
    cycle_counter = events_done_cycle;
    vblank_check();
    while (cycle_counter < target) {
        const u32 horizon = device_horizon();
        u32 stride = (u32)std::min<u64>(horizon, target - cycle_counter);
        if (stride == horizon && stride >= 2) {
            step_devices(stride - 1);
            stride = 1;
        }
        step_devices(stride);
        vblank_check();
    }
    events_done_cycle = target;
}

void run_due_events() {
    if (in_event_processing) return;
    in_event_processing = 1;
    end_quiet_time(); // a frame may end, and the host run
    if (events_done_cycle < cycle_counter) catch_devices_up(cycle_counter);
    plan_next_event();
    in_event_processing = 0;
}

void schedule_next_event() {
    psx_flush_cycles();
    if (in_event_processing) return;
    if (events_done_cycle != cycle_counter)
        run_due_events();
    else
        plan_next_event();
}

int no_event_since() {
    psx_flush_cycles();
    return cycle_counter < next_event_deadline && !in_event_processing;
}

void catch_up_for_read() {
    if (!no_event_since()) {
        schedule_next_event();
    } else if (events_done_cycle != cycle_counter) {
        const u64 now = cycle_counter;
        count_catch_up((u32)(now - events_done_cycle));
        in_event_processing = 1;
        cycle_counter = events_done_cycle;
        step_devices((u32)(now - events_done_cycle));
        events_done_cycle = now;
        in_event_processing = 0;
    }
}

// Verification: the devices see every single cycle.
static void advance_stepped(u32 cycles) {
    count_catch_up(cycles);
    vblank_check();
    while (cycles) {
        u32 stride = 1;
        if (!conservative_event_step) {
            const u32 left = frame_cycles_remaining();
            stride = left ? std::min(cycles, left) : cycles;
        }
        step_devices(stride);
        vblank_check();
        cycles -= stride;
    }
    events_done_cycle = cycle_counter;
    set_event_deadline(0);
}

void psx_advance_cycles(u32 cycles) {
    if (shadow_replay_active) {
        if (replay_cycle_override) cycle_counter += cycles;
        return;
    }
    if (cycles == 0) return;
    if (conservative_event_step && !in_event_processing) {
        in_event_processing = 1;
        advance_stepped(cycles);
        in_event_processing = 0;
        return;
    }
    cycle_counter += cycles;
    if (!in_event_processing && cycle_counter >= next_event_deadline) run_due_events();
}

int psx_replay_cycle_begin(u64 cycle) {
    if (!shadow_replay_active || replay_cycle_override) return 0;
    replay_saved_cycle = cycle_counter;
    cycle_counter = cycle;
    replay_cycle_override = 1;
    return 1;
}

u64 psx_replay_cycle_end() {
    const u64 reached = cycle_counter;
    if (replay_cycle_override) cycle_counter = replay_saved_cycle;
    replay_cycle_override = 0;
    return reached;
}

void read_event_step_switch() {
    const char* text = getenv("PSX_EVENT_STEP_CONSERVATIVE");
    conservative_event_step = text && text[0] == '1';
}

void clear_charges() {
    if (external_cycle_accumulator) *external_cycle_accumulator = 0;
    external_cycle_accumulator = nullptr;
    pending_cycles = 0;
    pending_batch_limit = 0;
    gen_call_depth = 0;
    set_event_deadline(0);
    in_event_processing = 0;
}

void psx_clock_reset() {
    clear_charges();
    cycle_counter = 0;
    events_done_cycle = 0;
}
