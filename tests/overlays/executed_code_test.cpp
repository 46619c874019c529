// The list of what ran, as the overlay compiler reads it back.
#include "recompiler/overlay_module.h"
#include "support/temp_folder.h"

#include <gtest/gtest.h>

TEST(ExecutedCode, WordsOutsideRamNeverRan) {
    const TempFolder folder;
    const auto images = read_executed_code(folder.write(
        "code.txt",
        "image 80000000\nw 80010000 3e00008\nw 80010004 0\nw 0 0\nw fffffffc 0\nw 80010009 0\ne ffff0000\n"));
    ASSERT_EQ(images.size(), 1u);
    EXPECT_EQ(images[0].words.size(), 2u);
    EXPECT_TRUE(images[0].entries.empty());
}

// Small functions enter and leave quickly.
TEST(ExecutedCode, FunctionsBeginWhereOthersLeadAndNotWhereOneWasInterrupted) {
    constexpr u32 addiu = 0x24420001, beq_over_3 = 0x10400003, jr_ra = 0x03E00008, nop = 0;
    const auto j = [](u32 to) { return 0x08000000 | (to >> 2 & 0x3FFFFFF); };
    const auto jal = [](u32 to) { return 0x0C000000 | (to >> 2 & 0x3FFFFFF); };
    ExecutedCode code;
    u32 pc = 0x80010000;
    for (const u32 word : {j(0x80010038), nop,                  // leaves the return to the last one
                           addiu, addiu, jr_ra, nop,            // 08: reached by the jump at 30
                           addiu, beq_over_3, nop, jr_ra, nop,  // 18: called
                           addiu, j(0x80010008), nop,           // 2C: behind the branch
                           jal(0x80010018), nop, jr_ra, nop}) { // 38
        code.words[pc] = word;
        pc += 4;
    }
    code.entries = {0x80010000, 0x8001000C, 0x8001002C};
    std::vector<u32> entries;
    for (const Function& function : divide_executed_code(code).functions) entries.push_back(function.entry);
    EXPECT_EQ(entries, (std::vector<u32>{0x80010000, 0x80010008, 0x80010018, 0x80010038}));
}

// A game uses what followed for something else: of a function only its beginning is known.
TEST(ExecutedCode, EndsWhereverNothingMoreIsKnown) {
    constexpr u32 lw_a2 = 0x8CE60000, addiu = 0x24420001, beq_over_3 = 0x10A00003, mfc2 = 0x48060000;
    const std::vector<u32> cut[] = {{beq_over_3, lw_a2, addiu, addiu, addiu, addiu}, // in a load's shadow
                                    {addiu, mfc2},                                   // the value comes later
                                    {addiu, lw_a2}};
    const TempFolder folder;
    for (const std::vector<u32>& words : cut) {
        ExecutedCode code;
        for (u32 i = 0; i < words.size(); i++) code.words[0x80100000 + 4 * i] = words[i];
        code.entries = {0x80100000};
        EXPECT_NE(write_overlay_module(code, {}, "", folder.path), "");
    }
}
