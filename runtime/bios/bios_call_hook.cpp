// Calls reach the kernel through 0xA0, 0xB0 and 0xC0 with the function number in t1. Event functions work on
// the guest's own event blocks, so the kernel's versions and these can take turns.
#include "bios/bios_call_hook.h"

#include "base/trace_ring.h"
#include "bios/bios_modules.h"
#include "board/guest_memory.h"
#include "bus/cycle_clock.h"
#include "processor/dispatch.h"
#include "processor/game_entry.h"
#include "processor/interrupt_poll.h"

#include <algorithm>

enum Register { V0 = 2, A0 = 4, A1, A2, A3, T1 = 9, RA = 31 };

enum EventBlock { // kernel format, 28 bytes
    EVENT_CLASS = 0,
    EVENT_STATUS = 4,
    EVENT_SPEC = 8,
    EVENT_MODE = 12,
    EVENT_HANDLER = 16,
    EVENT_BYTES = 28
};
enum EventStatus { EVENT_FREE = 0, EVENT_DISABLED = 0x1000, EVENT_WAITING = 0x2000, EVENT_READY = 0x4000 };
enum EventMode { EVENT_CALLS_HANDLER = 0x1000, EVENT_MARKS_READY = 0x2000 };
enum { EVENT_TABLE_MAX = 0x1C000 - 1 + EVENT_BYTES };

static i32 event_fallback_on;
static i32 boot_skip_on;
static u8 boot_skip_done;
static TraceRing<BiosCallRecord, 16384> bios_call_log;

static u32 current_thread(CpuContext* ctx) {
    const u32 process = ctx->read32(0xA0000108);
    return process && (process & 0x1FFFFFFF) < guest_ram_size ? ctx->read32(process) : 0;
}

static bool same_call(const BiosCallRecord& a, const BiosCallRecord& b) {
    return a.vector == b.vector && a.function == b.function && a.kind == b.kind && a.a0 == b.a0 &&
           a.a1 == b.a1 && a.a2 == b.a2 && a.a3 == b.a3 && a.ra == b.ra && a.result == b.result &&
           a.thread == b.thread && a.in_exception == b.in_exception;
}

// The call as it comes in: an event handler run for it may change the argument registers.
static BiosCallRecord describe_call(CpuContext* ctx, u32 vector, u32 function) {
    const u32* r = ctx->gpr;
    BiosCallRecord call{};
    call.vector = vector;
    call.function = function;
    call.a0 = r[A0];
    call.a1 = r[A1];
    call.a2 = r[A2];
    call.a3 = r[A3];
    call.ra = r[RA];
    call.thread = current_thread(ctx);
    call.in_exception = exception_state;
    return call;
}

// A polling loop repeats a few calls; they count up one record each.
static void bios_call_log_add(BiosCallRecord call, u32 result, BiosCallKind kind) {
    call.result = result;
    call.kind = kind;
    call.sequence = bios_call_log.sequence;
    call.first_cycle = call.last_cycle = psx_current_cycle();
    call.repeats = 1;
    for (u32 age = 0; age < std::min(bios_call_log.held(), 8u); age++) {
        BiosCallRecord& seen = bios_call_log.newest(age);
        if (!same_call(seen, call)) continue;
        seen.repeats++;
        seen.last_cycle = call.last_cycle;
        return;
    }
    bios_call_log.next() = call;
}

u64 bios_call_log_count() { return bios_call_log.sequence; }

const BiosCallRecord* bios_call_log_record(u64 sequence) {
    const u64 count = bios_call_log.sequence;
    return sequence < count && count - sequence <= bios_call_log.held()
               ? &bios_call_log.newest(count - 1 - sequence)
               : nullptr;
}

// Event functions. Each returns its cycles; the result goes to v0.

struct EventTable {
    u32 address, count;
    u32 block(u32 index) const { return address + index * EVENT_BYTES; }
};

static void call_event_handler(CpuContext* ctx, u32 handler) {
    const u32 anchor = psx_bios_image.info.deliver_event_return;
    if (!anchor) return;
    const u32 ra = ctx->gpr[RA];
    const RunningCode outer = host_nesting.running;
    ctx->gpr[RA] = anchor;
    exec_context_tag = 3;
    psx_bios_call_until(ctx, handler, anchor);
    ctx->gpr[RA] = ra;
    host_nesting.running = outer;
}

static u32 deliver_event(CpuContext* ctx, const EventTable& events) {
    const u32 event_class = ctx->gpr[A0], spec = ctx->gpr[A1];
    for (u32 i = 0; i < events.count; i++) {
        const u32 block = events.block(i);
        if (ctx->read32(block + EVENT_STATUS) != EVENT_WAITING ||
            ctx->read32(block + EVENT_CLASS) != event_class || ctx->read32(block + EVENT_SPEC) != spec)
            continue;
        const u32 mode = ctx->read32(block + EVENT_MODE);
        const u32 handler = ctx->read32(block + EVENT_HANDLER);
        if (mode == EVENT_CALLS_HANDLER && handler) call_event_handler(ctx, handler);
        if (mode == EVENT_MARKS_READY) ctx->write32(block + EVENT_STATUS, EVENT_READY);
    }
    ctx->gpr[V0] = 0;
    return 12 * events.count + 36;
}

static u32 open_event(CpuContext* ctx, const EventTable& events) {
    for (u32 i = 0; i < events.count; i++) {
        const u32 block = events.block(i);
        if (ctx->read32(block + EVENT_STATUS) != EVENT_FREE) continue;
        ctx->write32(block + EVENT_CLASS, ctx->gpr[A0]);
        ctx->write32(block + EVENT_SPEC, ctx->gpr[A1]);
        ctx->write32(block + EVENT_MODE, ctx->gpr[A2]);
        ctx->write32(block + EVENT_HANDLER, ctx->gpr[A3]);
        ctx->write32(block + EVENT_STATUS, EVENT_DISABLED);
        ctx->gpr[V0] = 0xF1000000 | i;
        return 6 * (i + 1) + 40;
    }
    ctx->gpr[V0] = 0xFFFFFFFF;
    return 6 * events.count + 40;
}

static u32 close_event(CpuContext* ctx, u32 status) {
    ctx->write32(status, EVENT_FREE);
    ctx->gpr[V0] = 1;
    return 36;
}

static u32 test_event(CpuContext* ctx, u32 status) {
    ctx->gpr[V0] = ctx->read32(status) == EVENT_READY;
    if (ctx->gpr[V0]) ctx->write32(status, EVENT_WAITING);
    return 40;
}

static u32 set_event(CpuContext* ctx, u32 status, EventStatus value) {
    if (ctx->read32(status) != EVENT_FREE) ctx->write32(status, value);
    ctx->gpr[V0] = 1;
    return 40;
}

// Cycles of the function when it was performed here, else 0.
static u32 run_event_function(CpuContext* ctx, u32 function) {
    const u32 bytes = ctx->read32(0xA0000124);
    const EventTable events{ctx->read32(0xA0000120), bytes / EVENT_BYTES};
    const bool here = event_fallback_on && psx_bios_image.info.deliver_event_return;
    if (!here || !events.address || bytes < EVENT_BYTES || bytes > EVENT_TABLE_MAX) return 0;
    if (function == 7) return deliver_event(ctx, events);
    if (function == 8) return open_event(ctx, events);
    const u32 index = ctx->gpr[A0] & 0xFFFF;
    if (index >= events.count) return 0; // no block of the table: the kernel's own function answers
    const u32 status = events.block(index) + EVENT_STATUS;
    switch (function) {
    case 9: return close_event(ctx, status);
    case 11: return test_event(ctx, status);
    case 12: return set_event(ctx, status, EVENT_WAITING);
    case 13: return set_event(ctx, status, EVENT_DISABLED);
    }
    return 0;
}

static int call_vector(CpuContext* ctx, u32 vector) {
    const u32 function = ctx->gpr[T1];
    const BiosCallRecord call = describe_call(ctx, vector, function);
    const u32 cycles = vector == 0xB0 ? run_event_function(ctx, function) : 0;
    if (cycles) psx_charge_cycles(cycles);
    bios_call_log_add(call, cycles ? ctx->gpr[V0] : 0, cycles ? BIOS_CALL_NATIVE : BIOS_CALL_LOGGED);
    return cycles != 0;
}

int bios_call_hook(CpuContext* ctx, u32 physical) {
    if (physical == 0xA0 || physical == 0xB0 || physical == 0xC0) return call_vector(ctx, physical);
    const u32 shell = psx_bios_image.info.shell_entry;
    if (!shell || physical != shell || !boot_skip_on || boot_skip_done || game_entry_reached()) return 0;
    boot_skip_done = 1;
    ctx->gpr[V0] = 0;
    bios_call_log_add(describe_call(ctx, shell, 0), 0, BIOS_CALL_BOOT_SKIP);
    return 1;
}

void bios_call_hook_clear() {
    event_fallback_on = boot_skip_on = boot_skip_done = 0;
    bios_call_hook_fn = nullptr;
}

BiosTierPlan bios_tier_plan(u32 native_calls, u32 keep_intro, u32 fast_boot, u32 has_deliver_event,
                            u32 has_shell_entry, u32 has_game) {
    const bool skip = has_game && ((native_calls && !keep_intro) || fast_boot);
    return {native_calls && has_deliver_event, skip && has_shell_entry, native_calls && !has_deliver_event,
            skip && !has_shell_entry};
}

int bios_call_hook_configure(int fallback_wanted, int skip_wanted) {
    event_fallback_on = fallback_wanted && psx_bios_image.info.deliver_event_return;
    boot_skip_on = skip_wanted && psx_bios_image.info.shell_entry;
    boot_skip_done = 0;
    bios_call_hook_fn = event_fallback_on || boot_skip_on ? bios_call_hook : nullptr;
    return event_fallback_on;
}

const char* bios_tier_name() { return event_fallback_on ? "HLE (LLE fallback)" : "LLE (recompiled BIOS)"; }
int bios_boot_skip_enabled() { return boot_skip_on; }
int bios_boot_skip_pending() { return boot_skip_on && !game_entry_reached(); }
