// Which of a port's heights is enlarged how often.
#include "play/video_mode.h"

#include <gtest/gtest.h>

using namespace cvf;
using namespace cvf::hub;

// Calls WriteDefaultVideoMode with window and desktop heights and checks the lines, scale and
// window size it stores. Sizes already in the store take precedence over those passed in, and a
// second call changes nothing.
TEST(VideoMode, FillsTheWindow) {
    // The product must reach the height with the least excess: for 900, 480 x 2 = 960 beats 720 x
    // 2 = 1440. On a tie more lines win, and the factor ends at 8.
    const struct {
        const char* heights;
        int height, desktop, lines, factor;
    } cases[] = {{nullptr, 1080, 0, 720, 2},     {"720,1080", 1080, 0, 1080, 1}, {"720", 6000, 0, 720, 8},
                 {"720,1080", 0, 2160, 1080, 2}, {"720", 0, 0, 720, 2},          {"480,720", 1440, 0, 720, 2},
                 {"480,720", 900, 0, 480, 2}};
    for (const auto& each : cases) {
        GameInfo game = {};
        game.native_heights = each.heights;
        MemorySettings store;
        EXPECT_TRUE(WriteDefaultVideoMode(game, store, 0, each.height, false, each.desktop));
        EXPECT_EQ(store.GetInt("video_mode_height", -1), each.lines);
        EXPECT_EQ(store.GetInt("resolution_scale", -1), each.factor) << each.height;
        EXPECT_EQ(store.GetInt("window_height", -1), each.height);
    }
    MemorySettings store;
    store.values = {{"window_width", "2560"}, {"window_height", "1440"}};
    WriteDefaultVideoMode({}, store, 1920, 1080, true, 0);
    // Width 2560 and scale 2 joined, as 720 x 2 fills the stored 1440.
    EXPECT_EQ(store.Get("window_width", "") + store.Get("resolution_scale", ""), "25602");
    const auto before = store.values;
    WriteDefaultVideoMode({}, store, 640, 480, true, 0);
    EXPECT_EQ(store.values, before);
}
