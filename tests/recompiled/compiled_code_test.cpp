// The C that the generator writes against the interpreter, on a guest program made of every kind of code.
#include "core/guest_memory.h"
#include "recompiled/generated_module.h"
#include "recompiler/guest_code.h"
#include "support/side_by_side.h"

#include <cstring>
#include <gtest/gtest.h>

TEST(CompiledCode, AgreesWithTheInterpreterFromEveryEntryAndLabel) {
    ASSERT_NE(game_module, nullptr);
    std::mt19937 random(7);
    side_by_side::fill_memory(0, 0x200000, random);
    const std::vector<u8> exe = read_whole_file(FORMS_EXE, 0x200000);
    memcpy(guest_ram + 0x10000, exe.data() + 0x800, exe.size() - 0x800);

    side_by_side::CompiledCode code;
    code.start = game_module->code_start;
    code.end = game_module->code_end;
    code.find = [](u32 pc, u32* resume) -> GeneratedFunction* {
        for (u32 i = 0; i < game_module->entry_count; i++) {
            const GameEntryRecord& entry = game_module->entry_table[i];
            if (entry.address == pc) return *resume = entry.resume_pc, entry.function;
        }
        return nullptr;
    };
    side_by_side::Totals totals{};
    for (u32 i = 0; i < game_module->entry_count; i++)
        for (int round = 0; round < 100; round++)
            ASSERT_EQ(side_by_side::compare(code, game_module->entry_table[i].address, random, totals), "");
    EXPECT_GT(totals.transfers, 20 * totals.runs);
}
