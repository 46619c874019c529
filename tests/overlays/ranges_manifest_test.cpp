// The list beside a library decides which guest bytes may run natively: whatever is odd in it
// refuses it whole.
#include "overlays/library_cache.h"
#include "support/temp_folder.h"

#include <gtest/gtest.h>

static OverlayRangesManifest read(const std::string& text) {
    const TempFolder folder;
    return overlay_manifest_read(folder.write("list.ranges", text));
}

TEST(RangesManifest, WhatAListSays) {
    const OverlayRangesManifest list =
        read("# vantrel overlay provenance hosted-v1\r\n# a comment\nP 12345678abcdef01\n\n"
             "F 8009a010 DEADBEEF\n\tR 8009a000 40 \nR 8009b000 8\nF 8009c000 1\nR 8009c000 4\n");
    ASSERT_EQ(list.entries.size(), 2u);
    EXPECT_EQ(list.provenance, 1);
    EXPECT_TRUE(list.has_pair);
    EXPECT_EQ(list.pair, 0x12345678ABCDEF01u);
    EXPECT_EQ(list.segment, 0x80000000u);
    EXPECT_EQ(list.entries[0].crc, 0xDEADBEEFu);
    EXPECT_EQ(list.entries[0].ranges[1].start, 0x8009B000u);
    EXPECT_EQ(read("S a0000000\nF a009a000 1\nR 8009a000 4\n").segment, 0xA0000000u);
    EXPECT_EQ(
        read(
            "# vantrel overlay provenance hosted-v1\n# vantrel overlay provenance hosted-v1\nF 8009a000 1\nR 8009a000 4\n")
            .provenance,
        -1);
}

TEST(RangesManifest, OddListsAreRefusedWhole) {
    const std::string good = "F 8009a000 1\nR 8009a000 4\n";
    ASSERT_EQ(read(good).entries.size(), 1u);
    std::string many = "F 8009a000 1\n";
    for (int i = 0; i < 17; i++)
        many += "R 8009" + std::string(1, (char)('a' + i / 8)) + std::to_string(i % 8) + "00 4\n";
    const std::pair<const char*, std::string> odd[] = {
        {"empty", ""},
        {"no range", "F 8009a000 1\n"},
        {"range before its function", "R 8009a000 4\nF 8009a000 1\n"},
        {"another segment", "F a009a000 1\nR 8009a000 4\n"},
        {"segment behind a function", good + "S 80000000\n"},
        {"unknown segment", "S c0000000\n" + good},
        {"two pairs", "P 1\nP 1\n" + good},
        {"long number", "F 08009a000 1\nR 8009a000 4\n"},
        {"word behind a number", "F 8009a000 1 x\nR 8009a000 4\n"},
        {"empty range", "F 8009a000 1\nR 8009a000 0\n"},
        {"entry outside", "F 8009a008 1\nR 8009a000 8\n"},
        {"beyond RAM", "F 807ffffc 1\nR 807ffffc 8\n"},
        {"misaligned", "F 8009a002 1\nR 8009a000 8\n"},
        {"overlapping ranges", "F 8009a000 1\nR 8009a000 8\nR 8009a004 8\n"},
        {"twice", good + good},
        {"seventeen ranges", many},
        {"long line", good + "#" + std::string(130, 'x') + "\n"},
        {"letters of the world", good + "# \xE9\n"},
    };
    for (const auto& [name, text] : odd) EXPECT_TRUE(read(text).entries.empty()) << name;
}

TEST(RangesManifest, NamesOfLibraries) {
    u32 region = 0;
    EXPECT_TRUE(overlay_library_name_parse("0009a000_1234abcd.so", &region));
    EXPECT_EQ(region, 0x9A000u);
    EXPECT_TRUE(overlay_library_name_parse("0009A000_1234abcd_00000000.so", &region));
    for (const char* name : {"0009a000_1234abcd.so.part", "009a000_1234abcd.so", "0009a000-1234abcd.so",
                             "0009a00x_1234abcd.so", "0009a000_1234abcd_0000.so", "0009a000_1234abcd.dll"})
        EXPECT_FALSE(overlay_library_name_parse(name, &region)) << name;
}
