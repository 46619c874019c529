// Running code charges cycles; a charge that reaches next_event_deadline catches the devices up. They are
// moved in strides that end on their own events, and the cycle of an event is always a stride of its own, so
// it doesn't matter how the charges were cut.
#include "bus/cycle_clock.h"
#include "board/interrupts.h"
#include "bus/dma.h"
#include "bus/root_counters.h"
#include "drive/cdrom.h"
#include "ports/controller_port.h"
#include "processor/interpreter.h"
#include "processor/interrupt_poll.h"
#include "processor/recompiled/instruction_support.h"
#include <algorithm>
#include <stdlib.h>
#include <string.h>

HOT_STATE u64 cycle_counter = 0;
HOT_STATE u64 next_event_deadline = 0;
HOT_STATE u32 pending_cycles = 0;
HOT_STATE u32 pending_batch_limit = 0;
HOT_STATE u32* external_cycle_accumulator = nullptr;
HOT_STATE i32 in_event_processing = 0;
HOT_STATE i32 conservative_event_step = 0;
HOT_STATE u32 clock_percent = 100;
HOT_STATE i32 clock_percent_remainder = 0;
u64 events_done_cycle;

static u8 replay_cycle_override;
static u64 replay_saved_cycle;

enum : u32 { ALL_LINES = ~0u, NO_EVENT = ~0u, DEADLINE_MAX = 0x4000 };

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

u32 psx_scale_cycles(u32 cycles) {
    const u64 scaled = (u64)cycles * 100 + (u32)clock_percent_remainder;
    clock_percent_remainder = (i32)(scaled % clock_percent);
    return (u32)(scaled / clock_percent);
}

static void step_devices(u32 cycles) {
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

static void catch_devices_up(u64 target) {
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
    if (events_done_cycle < cycle_counter) catch_devices_up(cycle_counter);
    next_event_deadline = cycle_counter + std::min<u32>(device_horizon(), DEADLINE_MAX);
    in_event_processing = 0;
}

void schedule_next_event() {
    psx_flush_cycles();
    if (in_event_processing) return;
    if (events_done_cycle != cycle_counter)
        run_due_events();
    else
        next_event_deadline = cycle_counter + std::min<u32>(device_horizon(), DEADLINE_MAX);
}

// Verification: the devices see every single cycle.
static void advance_stepped(u32 cycles) {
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
    next_event_deadline = 0;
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

static void clear_charges() {
    if (external_cycle_accumulator) *external_cycle_accumulator = 0;
    external_cycle_accumulator = nullptr;
    pending_cycles = 0;
    pending_batch_limit = 0;
    gen_call_depth = 0;
    next_event_deadline = 0;
    in_event_processing = 0;
}

void psx_clock_reset() {
    clear_charges();
    cycle_counter = 0;
    events_done_cycle = 0;
}

// Idle skip: a loop that only waits for an interrupt looks the same at every poll. Once it has done so four
// times, the clock jumps to the next event instead of running more rounds.
enum : i32 { NO_PATTERN = -2, NO_COUNTER = -1 };
enum : u32 { ROUND_MAX = 32768, SKIP_MAX = 1200000, ROUNDS_SEEN_MAX = 999999 };

static struct IdleSkipState {
    u32 poll_pc;
    u8 tracking;
    u64 stores, io_accesses;
    u32 registers[33]; // r1 to r31, HI, LO
    u64 poll_cycle;
    u32 round_cycles;
    i32 counter = NO_PATTERN; // the register that counts down, or one of the two above
    i32 step;
    u32 rounds;
} idle;

i32 idle_skip_default;

int idle_skip_enabled() {
    if (selfcheck_phase) return 0;
    static const int enabled = [] {
        const char* text = getenv("PSX_IDLE_SKIP");
        return text ? text[0] == '1' : idle_skip_default != 0;
    }();
    return enabled;
}

static void idle_snapshot(const CpuContext* ctx) {
    memcpy(idle.registers, ctx->gpr + 1, 31 * sizeof(u32));
    idle.registers[31] = ctx->hi;
    idle.registers[32] = ctx->lo;
    idle.poll_cycle = cycle_counter;
}

static i32 idle_pattern(const CpuContext* ctx) {
    if (ctx->hi != idle.registers[31] || ctx->lo != idle.registers[32]) return NO_PATTERN;
    i32 counter = NO_COUNTER;
    for (i32 r = 1; r < 32; r++) {
        if (ctx->gpr[r] == idle.registers[r - 1]) continue;
        if (counter != NO_COUNTER || ctx->gpr[r] != idle.registers[r - 1] - 1) return NO_PATTERN;
        counter = r;
    }
    return counter;
}

// Whether one more round confirms the pattern often enough.
static int idle_round(const CpuContext* ctx) {
    const i32 counter = idle_pattern(ctx);
    const i32 step = counter > 0 ? -1 : 0;
    const u64 round = cycle_counter - idle.poll_cycle;
    if (counter == NO_PATTERN || round == 0 || round > ROUND_MAX) {
        idle.round_cycles = 0;
        idle.counter = NO_PATTERN;
        idle.step = 0;
        idle.rounds = 0;
        return 0;
    }
    if (round != idle.round_cycles || counter != idle.counter || step != idle.step) {
        idle.round_cycles = (u32)round;
        idle.counter = counter;
        idle.step = step;
        idle.rounds = 1;
        return 0;
    }
    const int confirmed = idle.rounds >= 3;
    if (idle.rounds < ROUNDS_SEEN_MAX) idle.rounds++;
    return confirmed;
}

// Cycles until something can interrupt the wait.
static u32 interrupt_horizon() {
    return std::min({frame_cycles_remaining(), root_counters_cycles_to_event(i_mask),
                     cdrom_cycles_to_next_event(i_mask), dma_cycles_to_next_irq(i_mask),
                     sio_cycles_to_next_event(i_mask),
                     i_mask & 1u << IRQ_SPU ? spu_cycles_to_next_sample() : NO_EVENT});
}

static void idle_jump(CpuContext* ctx) {
    schedule_next_event(); // the devices count from where they stand
    if (i_stat & i_mask) return;
    const u32 horizon = interrupt_horizon();
    if (idle.round_cycles >= horizon) return;
    u64 rounds = ((u64)horizon + idle.round_cycles - 1) / idle.round_cycles;
    if (idle.counter > 0) {
        u32& counter = ctx->gpr[idle.counter];
        rounds = std::min<u64>(rounds, counter ? counter - 1 : 0); // the loop itself sees the counter end
        if (rounds * idle.round_cycles > SKIP_MAX) return;
        counter -= (u32)rounds;
    }
    const u64 cycles = rounds * idle.round_cycles;
    if (cycles == 0 || cycles > SKIP_MAX) return;
    psx_charge_cycles((u32)cycles);
    idle.rounds = 0;
    idle_snapshot(ctx);
}

void psx_idle_skip(CpuContext* ctx, u32 poll_pc) {
    if (selfcheck_phase || shadow_replay_active || !idle_skip_enabled() || native_irq_poll_nesting) return;
    if (poll_pc == 0 || exception_state || native_switch_pending || precise_slice_active || shadow_state) {
        idle.tracking = 0;
        idle.rounds = 0;
        idle.poll_pc = 0;
        return;
    }
    const int quiet = idle.stores == guest_store_count && idle.io_accesses == io_access_count;
    idle.stores = guest_store_count;
    idle.io_accesses = io_access_count;
    if (poll_pc != idle.poll_pc) {
        idle.poll_pc = poll_pc;
        idle.tracking = 0;
    } else if (!quiet) {
        idle.tracking = 0;
    } else if (!idle.tracking) {
        idle.tracking = 1;
        idle_snapshot(ctx);
    } else {
        const int confirmed = idle_round(ctx);
        idle_snapshot(ctx);
        if (confirmed) idle_jump(ctx);
    }
}

void reset_cycle_state_after_restore(CpuContext* ctx) {
    clear_charges();
    events_done_cycle = cycle_counter;
    idle = {};
    idle.poll_cycle = cycle_counter;
    interp_load_slot = {};
    interp_last_poll_count = interp_instruction_count;
    if (!ctx) return;
    ctx->hilo_ready_cycle = cycle_counter;
    ctx->gte_free_cycle = cycle_counter;
    cpu_context_idle_loads(ctx);
}
