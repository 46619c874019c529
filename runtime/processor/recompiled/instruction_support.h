// What an instruction does besides its operation: it charges its cycle, ends the overlap of the load before
// it and lets that load arrive. Every generated source file gets its own copies to inline; the interpreter
// uses the same ones, so that the rules of loads exist once.
#pragma once

#include "base/compiler_hints.h"
#include "board/cpu_context.h"
#include "board/guest_memory.h"
#include "bus/capture.h"
#include "bus/charge_cycles.h"
#include "bus/memory_bus.h"
#include "bus/shadow_tape.h"
#include "processor/load_delay.h"
#include "processor/recompiled/generated_module.h"
#include <string.h>

enum { LOAD_LATENCY = 5, RAM_LOAD_CYCLES = 5, BATCH_CYCLES = 64 };

// The cycles of one instruction: they only pile up inside generated functions, which commit them at their
// control transfers; code outside commits them in small batches.
SUPPORT_ROUTINE void charge_instruction(u32 n) {
    if (LIKELY(plain_timing && gen_call_depth > 0)) { // by far the most
        pending_cycles += n;
        return;
    }
    if (conservative_event_step || shadow_replay_active) {
        charge_cycles(n);
        return;
    }
    if (in_event_processing) {
        cycle_counter += n;
        return;
    }
    u32* const accumulator = external_cycle_accumulator;
    if (accumulator) {
        const u32 old = *accumulator;
        if (old <= CYCLE_ACCUMULATOR_MAX - n) {
            *accumulator = old + n;
        } else {
            *accumulator = 0;
            external_cycle_accumulator = 0;
            charge_cycles(old);
            external_cycle_accumulator = accumulator;
            *accumulator = n;
        }
        return;
    }
    const u32 pending = pending_cycles;
    const u32 total = pending + n;
    if (total < n) {
        charge_cycles(n);
        return;
    }
    if (gen_call_depth <= 0) {
        if (pending == 0) {
            const u64 ahead = next_event_deadline > cycle_counter ? next_event_deadline - cycle_counter : 1;
            pending_batch_limit = ahead < BATCH_CYCLES ? (u32)ahead : (u32)BATCH_CYCLES;
        }
        if (total >= pending_batch_limit) {
            charge_cycles(n);
            return;
        }
    }
    pending_cycles = total;
}

#include "processor/recompiled/load_overlap.h"

// Once the value on its way out of a coprocessor arrives, what is left of the shadow before it, or its own,
// may stay behind under the number of a register that no longer counts, and is found when that number comes
// up again.
SUPPORT_ROUTINE int leaves_shadow_behind(const CpuContext* ctx) {
    const u8 before = ctx->load_overlap_reg, arriving = ctx->pending_load_reg, after = before | arriving;
    if (arriving == NO_LOAD_REG) return 0;
    return (after != before && ctx->load_countdown[before] > 1) || (after != arriving && ctx->load_latency);
}

// Straight code doesn't look for such rests.
SUPPORT_ROUTINE void note_moved_value(const CpuContext* ctx) {
    if (UNLIKELY(leaves_shadow_behind(ctx))) plain_timing = 0, end_quiet_time();
}

SUPPORT_ROUTINE void flush_cycles(void) {
    if (UNLIKELY(external_cycle_accumulator != 0))
        psx_flush_cycles();
    else if (pending_cycles)
        charge_cycles(0);
}

// Around each generated function that is called from elsewhere.
SUPPORT_ROUTINE void begin_generated_code(void) { gen_call_depth++; }
SUPPORT_ROUTINE void end_generated_code(void) {
    if (gen_call_depth > 0 && --gen_call_depth == 0) flush_cycles();
}

// The common steps of a load from main RAM into `rt`; `mask` holds the base register only.
SUPPORT_ROUTINE void begin_ram_load(CpuContext* ctx, u32 rt, u32 mask) {
    tick_instruction(ctx);
    end_overlap(ctx, mask);
    const u8 pending = ctx->pending_load_reg;
    const u8 arrived = pending == rt ? 0 : pending; // overtaken by this load into the same register
    ctx->load_countdown[arrived] = (u8)ctx->load_latency;
    ctx->last_load_reg = arrived;
    ctx->load_countdown[(arrived & 31) | ctx->load_overlap_reg] = 0;
    ctx->load_overlap_reg = 0;
    ctx->load_latency = LOAD_LATENCY;
    charge_instruction(arrived == NO_LOAD_REG ? RAM_LOAD_CYCLES + 2 : RAM_LOAD_CYCLES);
    ctx->pending_load_reg = (u8)rt;
    if (UNLIKELY(arrived == 0)) note_moved_value(ctx); // what waited for the GTE may leave its shadow there
}

SUPPORT_ROUTINE int load_delay_on(void) {
    return LIKELY(load_delay_enabled >= 0) ? load_delay_enabled : psx_load_delay_enabled();
}

SUPPORT_ROUTINE int load_needs_bus(u32 address) {
    return UNLIKELY(shadow_state || datashard_recording || (address & 0x1FFFFFFF) >= RAM_BYTES_MAX);
}

// LW: the word at `address`, on its way into `rt`.
FORM_ROUTINE u32 load_word_delayed(CpuContext* ctx, u32 address, u32 rt, u32 mask) {
    if (load_needs_bus(address)) {
        psx_load_delay_step(ctx, address, 4, rt, mask);
        return psx_read32(address);
    }
    if (load_delay_on()) begin_ram_load(ctx, rt, mask);
    u32 word;
    memcpy(&word, guest_ram_ptr + (address & 0x1FFFFFFF & guest_ram_mask), 4);
    return word;
}

// LH and LHU; the caller extends.
FORM_ROUTINE u16 load_half_delayed(CpuContext* ctx, u32 address, u32 rt, u32 mask) {
    if (load_needs_bus(address)) {
        psx_load_delay_step(ctx, address, 2, rt, mask);
        return (u16)psx_read16(address);
    }
    if (load_delay_on()) begin_ram_load(ctx, rt, mask);
    u16 half;
    memcpy(&half, guest_ram_ptr + (address & 0x1FFFFFFF & guest_ram_mask), 2);
    return half;
}

#include "processor/recompiled/unaligned_words.h"
