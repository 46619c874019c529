// 256 lines of 4 words, only their tags: what the cache holds is always what memory holds.
#include "bus/instruction_cache.h"

#include "base/environment.h"
#include "bus/charge_cycles.h"
#include "bus/shadow_tape.h"

#include <algorithm>
#include <string.h>

// Two low bits of a tag mark a word of the line that isn't there.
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

u32 icache_fill(u32 pc) {
    u32* const line = icache_line(pc);
    const u32 first = pc >> 2 & 3;
    for (u32 word = 0; word < 4; word++)
        line[word] = (pc & ~15u) + 4 * word + (word < first ? TAG_MISSING : 0);
    return 7 - first;
}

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
    charge_cycles(icache_fill(pc));
}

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
