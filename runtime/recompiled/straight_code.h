// Straight stretches of code in RAM, when everything is as it nearly always is: no special mode, no load still on
// its way, the code in the instruction cache, loads from main RAM. The generator has then added up their cycles
// itself, and all bookkeeping is left out. Anything else takes the general form of the same code, which stands
// right behind.
#pragma once

#include "core/cycle_clock.h"
#include "core/guest_memory.h"
#include "core/interrupt_poll.h"
#include "core/interrupts.h"
#include "core/pipeline_timing.h"
#include "recompiled/compiler_hints.h"
#include "recompiled/generated_module.h"
#include <string.h>

enum { QUIET_POLLS = 16384 }; // then one has something to do anyway

SUPPORT_ROUTINE int loads_idle(const CpuContext* ctx) {
    return ctx->pending_load_reg == NO_LOAD_REG && ctx->load_countdown[ctx->load_overlap_reg] == 0;
}

SUPPORT_ROUTINE int straight_start(const CpuContext* ctx) { return plain_timing && loads_idle(ctx); }

SUPPORT_ROUTINE int in_icache(u32 pc) { return icache_tags[(pc & 0xFFC) / 4] == pc; }

// The poll of a control transfer that comes `spent` cycles after the last one the clock knows. 0: there is more
// to do than count it, nothing has happened yet.
SUPPORT_ROUTINE int quiet_poll(const CpuContext* ctx, u32 spent) {
    const u64 now = cycle_counter + pending_cycles + spent;
    if (UNLIKELY(now >= next_event_deadline || i_stat & i_mask || ctx->cop0[COP0_CAUSE] & CAUSE_SOFTWARE ||
                 (fast_m + 1) % QUIET_POLLS == 0))
        return 0;
    fast_m++;
    cycle_counter = now;
    pending_cycles = 0;
    return 1;
}

SUPPORT_ROUTINE void poll_after(CpuContext* ctx, u32 spent, u32 target) {
    pending_cycles += spent;
    poll_at(ctx, target);
}

SUPPORT_ROUTINE void leave_after(CpuContext* ctx, u32 spent, u32 target) {
    if (!quiet_poll(ctx, spent)) poll_after(ctx, spent, target);
    ctx->resume_pc = target;
}

// What the stretch leaves to the code behind it: a load that the next instruction lets arrive, or the shadow of
// one that has.
SUPPORT_ROUTINE void leave_pending_load(CpuContext* ctx, u8 reg, u32 latency) {
    ctx->load_overlap_reg = 0;
    ctx->last_load_reg = NO_LOAD_REG;
    ctx->pending_load_reg = reg;
    ctx->load_latency = latency;
}

SUPPORT_ROUTINE void leave_load_shadow(CpuContext* ctx, u8 reg, u8 countdown) {
    ctx->load_overlap_reg = reg;
    ctx->load_countdown[reg] = countdown;
}

// Other memory than main RAM, and for aligned accesses other addresses than `low_bits` allows.
SUPPORT_ROUTINE int not_plain_ram(u32 address, u32 low_bits) { return UNLIKELY((address & (0x1F800000 | low_bits)) != 0); }
SUPPORT_ROUTINE int no_plain_byte(u32 address) { return not_plain_ram(address, 0) || UNLIKELY(address >= 0xC0000000); }

SUPPORT_ROUTINE u32 ram_word(u32 address) {
    u32 word;
    memcpy(&word, guest_ram + (address & guest_ram_mask), 4);
    return word;
}
SUPPORT_ROUTINE u16 ram_half(u32 address) {
    u16 half;
    memcpy(&half, guest_ram + (address & guest_ram_mask), 2);
    return half;
}
SUPPORT_ROUTINE u8 ram_byte(u32 address) { return guest_ram[address & guest_ram_mask]; }

SUPPORT_ROUTINE u64 time_after(u32 spent) { return cycle_counter + pending_cycles + spent; }

SUPPORT_ROUTINE int hilo_busy_after(const CpuContext* ctx, u32 spent) {
    return UNLIKELY(time_after(spent) < ctx->hilo_ready_cycle);
}
SUPPORT_ROUTINE void wait_for_hilo(CpuContext* ctx, u32 spent) {
    if (!hilo_busy_after(ctx, spent)) return;
    const u32 wait = (u32)(ctx->hilo_ready_cycle - time_after(spent));
    if (wait == 1) // the instruction's own cycle covers it
        ctx->hilo_ready_cycle--;
    else
        pending_cycles += wait;
}

SUPPORT_ROUTINE void hilo_busy_until(CpuContext* ctx, u32 spent, u32 latency) {
    ctx->hilo_ready_cycle = time_after(spent) + latency;
}

SUPPORT_ROUTINE int gte_busy_after(const CpuContext* ctx, u32 spent) {
    return UNLIKELY(time_after(spent) < ctx->gte_free_cycle);
}
SUPPORT_ROUTINE void wait_for_gte(const CpuContext* ctx, u32 spent) {
    if (gte_busy_after(ctx, spent)) pending_cycles += (u32)(ctx->gte_free_cycle - time_after(spent));
}
