// How the runtime notices that the BIOS has handed over to the game.
#include "board/guest_memory.h"
#include "bus/memory_bus.h"
#include "processor/game_entry.h"
#include "processor/recompiled/code_guards.h"
#include "processor/recompiled/generated_module.h"
#include "support/bare_machine.h"

#include <gtest/gtest.h>

#include <cstdlib>
#include <cstring>
#include <vector>

enum { TEXT = 0x10000, TEXT_BYTES = 0x4000, ENTRY = 0x80012000, FUNCTION = 0x80011000 };

// A game with one compiled function; its executable starts elsewhere.
struct GameEntry : testing::Test {
    std::vector<u8> text = std::vector<u8>(TEXT_BYTES, 0x5A);

    void SetUp() override {
        bare_machine_power_on();
        static const GameEntryRecord entry{FUNCTION, 0, 0, 1, nullptr};
        static const GameCodeRange range{FUNCTION, 0x40};
        static u32 index[TEXT_BYTES / 4];
        index[(FUNCTION & 0xFFFF) / 4] = 1;
        static const GameModule module{
            &entry, 1, &range, 1, index, TEXT_BYTES / 4, TEXT, TEXT, TEXT + TEXT_BYTES, nullptr, nullptr};
        game_module = &module;
        text_image_lo = TEXT;
        overlay_region_floor = TEXT + TEXT_BYTES;
        memset(guest_ram + TEXT, 0x5A, TEXT_BYTES);
        set_text_image_guard(TEXT, text.data(), text.size());
        mark_code_pages_written(TEXT, TEXT_BYTES); // it came from the disc
        set_game_entry_address(ENTRY);
        psx_write32(0, 0x12345678);
    }
    static int reached(u32 pc) {
        psx_function_entry_hook(&bare_cpu, pc);
        return game_entry_reached();
    }
};

TEST_F(GameEntry, the_configured_address_starts_the_game) {
    EXPECT_FALSE(reached(0x80000500));
    EXPECT_FALSE(reached(FUNCTION + 4));
    EXPECT_TRUE(psx_ram_code_dirty(FUNCTION));
    EXPECT_TRUE(reached(0xA0012000));
    EXPECT_FALSE(psx_ram_code_dirty(FUNCTION));
    EXPECT_EQ(psx_read32(0), 0u);
    psx_write32(0, 1);
    EXPECT_TRUE(reached(ENTRY)); // only once
    EXPECT_EQ(psx_read32(0), 1u);
}

TEST_F(GameEntry, so_does_any_intact_compiled_function) {
    psx_write8(FUNCTION + 8, 0);
    EXPECT_FALSE(reached(FUNCTION));
    psx_write8(FUNCTION + 8, 0x5A);
    EXPECT_TRUE(reached(FUNCTION));
}

TEST_F(GameEntry, a_function_trace_stops_at_a_jump_to_nowhere) {
    EXPECT_EQ(fntrace_seq(), 0u);
    fntrace_filter_set(0x80000500);
    fntrace_filter_set(0x80000500);
    EXPECT_EQ(fntrace_filter_count(), 1u);
    for (const u32 pc : {0x80000500u, 0x80000600u, 0x80000500u}) reached(pc);
    EXPECT_EQ(fntrace_seq(), 2u);
    fntrace_filter_set(-1);
    reached(0x80000600);
    reached(0); // still traced
    reached(0x80000500);
    EXPECT_EQ(fntrace_seq(), 4u);
    EXPECT_EQ(fntrace_record(3)->pc, 0u);
    EXPECT_EQ(fntrace_record(4), nullptr);
}

TEST_F(GameEntry, code_reached_through_another_segment_is_counted) {
    segment_miss_check(FUNCTION, game_entry_exact, 1, 2, 3);
    EXPECT_EQ(segment_miss_total(), 0u);
    for (u32 i = 0; i < 3; i++) segment_miss_check(0x00011000, game_entry_exact, 1, 2, 3);
    segment_miss_check(0xA0011000, game_entry_exact, 1, 2, 3);
    segment_miss_record(0x00000500, 0x80000500, 0, 0, 0, SEGMENT_MISS_BIOS);
    u32 from[4], to[4], kind[4];
    u64 count[4];
    ASSERT_EQ(segment_miss_top(from, to, count, kind, 4), 3u);
    EXPECT_EQ(from[0], 0x00011000u);
    EXPECT_EQ(to[0], (u32)FUNCTION);
    EXPECT_EQ(count[0], 3u);
    EXPECT_EQ(from[1], 0x00000500u); // equal counts by address
    EXPECT_STREQ(segment_miss_kind_name(kind[1]), "bios");

    for (u32 i = 1; i <= 2000; i++)
        segment_miss_record(i * 4, 1, 0, 0, 0, SEGMENT_MISS_BIOS); // more than the table holds
    EXPECT_EQ(segment_miss_unique(), 1024u);
    EXPECT_EQ(segment_miss_total(), 2005u);
}
