// Finds the compiled game's host function for a guest address, and runs it while the guest code it was made
// from is still in memory.
#include "processor/interrupt_poll.h"
#include "processor/recompiled/generated_module.h"
#include "processor/recompiled/instruction_support.h"

const GameModule* game_module;

int game_code_range_contains(u32 address) {
    if (!game_module) return 0;
    // Drops the segment bits and the offset within a 2 KB page: 0x80012345 becomes 0x00012000.
    // Data that shares a page with code therefore counts as code, too.
    const u32 page = address & 0x1FFFF800;
    return page >= game_module->code_start && page < game_module->code_end;
}

const GameEntryRecord* game_entry_find(u32 address) {
    if (!game_module || address & 3) return 0;
    // An address below index_start wraps round to a huge word number, so the one comparison that
    // follows turns away both sides.
    const u32 word = ((address & 0x1FFFFFFF) - game_module->index_start) / 4;
    if (word >= game_module->index_words) return 0;
    const u32 number = game_module->entry_index[word];
    if (number == 0) return 0;
    const GameEntryRecord* const entry = &game_module->entry_table[number - 1];
    // The index ignores segment bits: 0xA0010000 reaches the same record as 0x80010000, and only
    // the address stored there matches.
    return entry->address == address ? entry : 0;
}

static int entry_pristine(const GameEntryRecord* entry) {
    // A record without ranges has nothing to be compared with and counts as changed.
    return entry && entry->range_count &&
           native_code_pristine(game_module->code_ranges + entry->first_range, entry->range_count);
}

int game_entry_exact(u32 address) { return game_entry_find(address) != 0; }

int game_entry_pristine(u32 address) { return entry_pristine(game_entry_find(address)); }

int game_entry_run(CpuContext* ctx, const GameEntryRecord* entry) {
    if (!entry_pristine(entry)) return 0;
    // The quiet poll is told of 0 spent cycles, so it may only answer when none are pending.
    if (pending_cycles || !psx_quiet_poll(ctx, 0)) psx_checkpoint_once(ctx, entry->address);
    ctx->resume_pc = entry->resume_pc;
    begin_generated_code();
    entry->function(ctx);
    end_generated_code();
    return 1;
}

int game_entry_call(CpuContext* ctx, u32 address) {
    const GameEntryRecord* const entry = game_entry_find(address);
    return entry && game_entry_run(ctx, entry);
}
