// The selected shape of the picture, and what the projection and the widescreen code make of it.
#include "gpu/display_aspect.h"

#include "geometry/perspective.h"
#include "gpu/widescreen.h"
#include "processor/game_entry.h"

#include <gtest/gtest.h>

#include <array>

TEST(DisplayAspect, AspectsFrom4To3To32To9) {
    for (const auto [num, den, taken] :
         {std::array{4, 3, 1}, {32, 9, 1}, {99, 74, 1}, {100, 75, 0}, {3, 4, 0}, {33, 9, 0}, {0, 1, 0}}) {
        display_aspect_reset();
        EXPECT_EQ(host_select_display_aspect((u32)num, (u32)den), taken != 0) << num << ":" << den;
        EXPECT_EQ(selected_display_aspect_num, taken ? num : 4);
    }
    EXPECT_FALSE(host_apply_display_aspect(16, -9, 0));
    EXPECT_FALSE(host_select_adaptive_aspect(0, 9));
    EXPECT_FALSE(display_aspect_adaptive);
    EXPECT_TRUE(host_select_adaptive_aspect(0, 0));
    EXPECT_TRUE(display_aspect_adaptive);
    EXPECT_EQ(adaptive_aspect_max_num, 0);
}

TEST(DisplayAspect, EngagesWhenTheGameBegins) {
    display_aspect_reset();
    host_select_display_aspect(16, 9);
    set_game_entry_reached(0);
    widescreen_follow_game();
    EXPECT_TRUE(widescreen_hold);
    EXPECT_EQ(widescreen_mode, 0);

    set_game_entry_reached(1);
    widescreen_recompute_aspect();
    EXPECT_EQ(widescreen_mode, 0) << "only the frame pump ends the hold";
    const struct {
        int enabled;
        u32 split;
        i32 num, den, mode, ratio_num, ratio_den;
    } cases[] = {
        {1, 0, 16, 9, 2, 1, 1}, {0, 0, 16, 9, 1, 4, 3}, {1, 1, 16, 9, 1, 4, 3}, {0, 0, 21, 9, 1, 7, 4},
        {1, 0, 4, 3, 0, 1, 1},  {0, 0, 4, 3, 0, 1, 1},  {1, 0, 8, 6, 0, 1, 1},
    };
    for (const auto& [enabled, split, num, den, mode, ratio_num, ratio_den] : cases) {
        netplay_split_viewport = split;
        host_apply_display_aspect((u32)num, den, 0);
        widescreen_follow_game();
        widescreen_set_enabled(enabled);
        EXPECT_EQ(widescreen_mode, mode) << num << ":" << den;
        EXPECT_EQ(widescreen_ratio_num, ratio_num);
        EXPECT_EQ(widescreen_ratio_den, ratio_den);
        EXPECT_EQ((i32)gte_aspect_num, ratio_num);
        EXPECT_EQ((i32)gte_aspect_den, ratio_den);
        EXPECT_EQ(display_aspect_num, num);
    }
    netplay_split_viewport = 0;
    widescreen_set_enabled(1);
}
