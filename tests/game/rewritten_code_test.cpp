// Code that has changed since it was compiled must not run compiled.
#include "board/guest_memory.h"
#include "bus/memory_bus.h"
#include "game/sample_code.h"
#include "processor/interpreter.h"
#include "processor/interpreter_calls.h"
#include "processor/precise_slices.h"
#include "processor/recompiled/code_guards.h"
#include "processor/recompiled/generated_module.h"
#include "recompiler/mips.h"
#include "support/side_by_side.h"

#include <gtest/gtest.h>

using namespace sample_code;

static u32 guest_word(u32 address) { return psx_read32(address); }

// An instruction whose replacement takes as long and moves no memory.
static bool computes(u32 word) {
    const Instruction i = decode(word);
    return i.valid() && !i.transfers() && !i.load() && !i.store() && i.word >> 26 != 0x12 &&
           i.op != Op::syscall && i.op != Op::mult && i.op != Op::multu && i.op != Op::div &&
           i.op != Op::divu && i.op != Op::mfhi && i.op != Op::mflo;
}

// Compiled code where it is still valid, the interpreter up to the next place where it is.
static void run_as_dispatched(CpuContext* ctx, u32 pc) {
    if (game_entry_call(ctx, pc)) return;
    for (u32 next;; pc = next) {
        precise_slice_active = 1; // calls are plain jumps
        const int moved = psx_interp_step(ctx, pc, interp_fetch(pc), &next);
        precise_slice_active = 0;
        if (moved && (!game_entry_exact(ctx->resume_pc) || game_entry_pristine(ctx->resume_pc))) break;
        if (moved) next = ctx->resume_pc;
    }
    interp_commit_load(ctx);
}

TEST(RewrittenCode, one_changed_instruction_in_each_function_runs_as_it_stands_in_memory) {
    load();
    std::mt19937 random(11);
    side_by_side::fill_memory(0x100000, 0x200000, random);
    side_by_side::CompiledCode code;
    code.find = [](u32 pc, u32* resume) -> GeneratedFunction* {
        const GameEntryRecord* const entry = game_entry_find(pc);
        return entry ? *resume = entry->resume_pc, entry->function : nullptr;
    };
    code.polls_between_functions = false;
    code.enter = run_as_dispatched;
    code.begins_function = [](u32 pc) {
        const GameEntryRecord* const entry = game_entry_find(pc);
        return entry && entry->resume_pc == 0;
    };
    code.code = {{game_module->code_start, game_module->code_end}};

    side_by_side::Totals totals{};
    u32 changed = 0;
    for (u32 i = 0; i < game_module->entry_count; i++) {
        const GameEntryRecord& entry = game_module->entry_table[i];
        const GameCodeRange& range = game_module->code_ranges[entry.first_range];
        if (entry.resume_pc) continue;
        std::vector<u32> places;
        for (u32 pc = entry.address; pc < range.start + range.length; pc += 4)
            if (computes(guest_word(pc))) places.push_back(pc);
        if (places.empty()) continue;
        const u32 place = places[random() % std::min<size_t>(places.size(), 6)], original = guest_word(place);
        psx_write32(place, 0x24421235); // addiu v0, v0, 0x1235
        EXPECT_FALSE(game_entry_pristine(entry.address));
        for (int round = 0; round < 20; round++)
            ASSERT_EQ(side_by_side::compare(code, entry.address, random, totals), "") << std::hex << place;
        psx_write32(place, original);
        EXPECT_TRUE(game_entry_pristine(entry.address));
        changed++;
    }
    EXPECT_GT(changed, 70u);
    EXPECT_GT(totals.transfers, totals.runs);
}

TEST(RewrittenCode, returns_to_compiled_code_when_the_old_instruction_is_back) {
    load();
    const u32 entry = function("add_rewritten"), original = guest_word(entry);
    const auto interpreted = [&] {
        const u64 before = interp_instruction_count;
        call(entry, 1000);
        return interp_instruction_count - before;
    };
    EXPECT_EQ(interpreted(), 0u);
    EXPECT_EQ(call(entry, 1000), 1001u);
    psx_write32(entry, original + 41);
    EXPECT_GT(interpreted(), 0u);
    EXPECT_EQ(call(entry, 1000), 1042u);
    psx_write32(entry, original);
    EXPECT_EQ(interpreted(), 0u);
}
