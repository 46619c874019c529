// Multiplier and GTE note the cycle at which they are free; who needs them earlier is charged the difference.
// The instruction cache is only its tags: what it holds is always what memory holds.
#include "processor/pipeline_timing.h"
#include "base/environment.h"
#include "processor/recompiled/instruction_support.h"
#include <algorithm>
#include <string.h>

// Multiplier and divider.

static u32 mult_latency(u32 magnitude) { return magnitude >= 0x100000 ? 14 : magnitude >= 0x800 ? 10 : 7; }
u32 mult_latency_signed(i32 x) { return mult_latency((u32)(x ^ x >> 31)); }
u32 mult_latency_unsigned(u32 x) { return mult_latency(x); }

u64 psx_hilo_busy(CpuContext* ctx, u32 cycles) {
    psx_flush_cycles();
    return ctx->hilo_ready_cycle = cycle_counter + cycles;
}

void psx_hilo_stall(CpuContext* ctx) {
    psx_flush_cycles();
    if (cycle_counter >= ctx->hilo_ready_cycle) return;
    const u64 wait = ctx->hilo_ready_cycle - cycle_counter;
    if (wait == 1) { // the instruction's own cycle covers it
        ctx->hilo_ready_cycle--;
        return;
    }
    u8& overlap = ctx->load_countdown[ctx->load_overlap_reg];
    overlap = (u8)(overlap > wait ? overlap - wait : 0);
    charge_cycles((u32)wait);
}

// Geometry coprocessor.

static const u8 gte_cycles[64] = {
    14, 14, 0, 0,  0,  0, 7,  0, 0, 0, 0,  0,  5,  0, 0,  0,  // 00
    7,  7,  7, 18, 12, 0, 43, 0, 0, 0, 7,  16, 10, 0, 13, 0,  // 10
    29, 0,  0, 0,  0,  0, 0,  0, 4, 7, 16, 0,  0,  4, 4,  0,  // 20
    22, 0,  0, 0,  0,  0, 0,  0, 0, 0, 0,  0,  0,  4, 4,  38, // 30
};
u32 gte_op_cost(u32 command) { return gte_cycles[command & 63]; }

static u64 gte_wait(const CpuContext* ctx) {
    psx_flush_cycles();
    return cycle_counter < ctx->gte_free_cycle ? ctx->gte_free_cycle - cycle_counter : 0;
}

void psx_gte_stall(CpuContext* ctx) {
    if (const u64 wait = gte_wait(ctx)) charge_cycles((u32)wait);
}

u64 psx_gte_busy(CpuContext* ctx, u32 cycles) {
    psx_gte_stall(ctx);
    return ctx->gte_free_cycle = cycle_counter + cycles;
}

void psx_gte_stall_move(CpuContext* ctx, u32 target_register) {
    const u64 wait = gte_wait(ctx);
    ctx->load_latency = (u32)wait;
    if (wait) charge_cycles((u32)wait);
    ctx->pending_load_reg = (u8)target_register;
}

// Instruction cache: 256 lines of 4 words. Two low bits of a tag mark a word of the line that isn't there.

static const u32 TAG_EMPTY = 1, TAG_MISSING = 2;

u32 icache_tags[ICACHE_WORDS];
i32 icache_enabled = -1;

void icache_reset() {
    icache_enabled = env_flag("PSX_ICACHE", 1);
    std::fill_n(icache_tags, (u32)ICACHE_WORDS, TAG_EMPTY);
}

enum SnapshotState { SNAPSHOT_NONE, SNAPSHOT_TAKEN, SNAPSHOT_IN_USE };
static SnapshotState snapshot_state;
static u32 snapshot_tags[ICACHE_WORDS], live_tags[ICACHE_WORDS];

void icache_tags_snapshot() {
    if (snapshot_state != SNAPSHOT_NONE) return;
    memcpy(snapshot_tags, icache_tags, sizeof icache_tags);
    snapshot_state = SNAPSHOT_TAKEN;
}

void icache_tags_use_snapshot() {
    if (snapshot_state != SNAPSHOT_TAKEN) return;
    memcpy(live_tags, icache_tags, sizeof icache_tags);
    memcpy(icache_tags, snapshot_tags, sizeof icache_tags);
    snapshot_state = SNAPSHOT_IN_USE;
}

void icache_tags_restore() {
    if (snapshot_state != SNAPSHOT_IN_USE) return;
    memcpy(icache_tags, live_tags, sizeof icache_tags);
    snapshot_state = SNAPSHOT_NONE;
}

void icache_tags_discard() {
    icache_tags_restore();
    snapshot_state = SNAPSHOT_NONE;
}

static u32* icache_line(u32 address) { return &icache_tags[(address & 0xFF0) / 4]; }

void psx_icache_fetch(CpuContext* ctx, u32 pc) {
    if (icache_enabled < 0) icache_reset();
    if (!icache_enabled || (shadow_replay_active && snapshot_state != SNAPSHOT_IN_USE)) return;
    if (icache_tags[(pc & 0xFFC) / 4] == pc) return;
    ctx->load_countdown[ctx->load_overlap_reg] = 0; // a pending load arrives during the miss
    ctx->load_overlap_reg = 0;
    if (pc >= 0xA0000000) {
        charge_cycles(4);
        return;
    }
    u32* const line = icache_line(pc);
    const u32 first = pc >> 2 & 3; // the line is filled from the missing word on
    for (u32 word = 0; word < 4; word++)
        line[word] = (pc & ~15u) + 4 * word + (word < first ? TAG_MISSING : 0);
    charge_cycles(7 - first);
}

void psx_icache_fetch_call(CpuContext* ctx, u32 pc) { psx_icache_fetch(ctx, pc); }
void psx_icache_fetch_abi(CpuContext* ctx, u32 pc) { psx_icache_fetch(ctx, pc); }

void icache_note_store(u32 cache_control_word, u32 address, u32 value) {
    enum : u32 { ICACHE_ON = 1 << 11, TAG_TEST = 4, ANY_MODE = 7 };
    if (icache_enabled < 0) icache_reset();
    if (!icache_enabled || !(cache_control_word & ICACHE_ON) || !(cache_control_word & ANY_MODE)) return;
    const u32 valid = cache_control_word & TAG_TEST ? (value & 0xFF) << 8 * (address & 3) : 0;
    u32* const line = icache_line(address);
    for (u32 word = 0; word < 4; word++)
        line[word] = (address & ~15u) + 4 * word + (valid >> word & 1 ? 0 : TAG_MISSING);
}
