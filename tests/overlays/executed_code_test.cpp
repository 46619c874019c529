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
