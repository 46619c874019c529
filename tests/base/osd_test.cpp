// Messages, their times and their places.
#include "base/host_clock.h"
#include "base/osd.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <string>

// Runs the messages on a clock that the test moves by hand. The messages, the volume and the hooks
// are global, so each test has to leave them as the next one expects them.
struct Osd : testing::Test {
    static inline u32 now;
    OsdElement elements[OSD_ELEMENTS];

    Osd() {
        // 256 ticks before the wrap, so that a toast of 300 ticks ends on the other side of it.
        now = 0xFFFFFF00; // the clock may wrap while something is shown
        host_ticks = [] { return now; };
        volume_set(100);
    }
    ~Osd() override {
        osd_set_status(nullptr);
        osd_set_warning(nullptr);
        // Further than any time used here; the arranging after it lets toast and volume bar expire
        // before the next test.
        now += 100000;
        osd_arrange(640, 480, elements);
    }
    // Every second pixel of the text's picture, without its margins.
    std::string drawing() {
        if (!osd_arrange(640, 480, elements)) return "";
        std::string rows;
        // The margin is 4 pixels on each side and a dot of the font is 2 by 2, so steps of 2 meet
        // each dot once.
        for (i32 y = 4; y < elements[0].height - 4; y += 2) {
            for (i32 x = 4; x < elements[0].width - 4; x += 2)
                rows += elements[0].pixels[y * elements[0].width + x] == 0xFFFFFFFF ? '#' : '.';
            rows += '\n';
        }
        return rows;
    }
    // A character is 16 pixels wide: a picture of 120 holds (120 - 8) / 16 = 7.
    i32 characters() { return osd_arrange(640, 480, elements) ? (elements[0].width - 8) / 16 : 0; }
};

TEST_F(Osd, LettersAreReadable) {
    // The é is two bytes in UTF-8 but must be one letter, and the j reaches below the line.
    osd_show_toast("Rjé", 100);
    EXPECT_EQ(drawing(), "######......##...####...\n"
                         ".##..##.........##..##..\n"
                         ".##..##.....##......##..\n"
                         ".#####......##.....##...\n"
                         ".##.##......##....##....\n"
                         ".##..##.##..##..........\n"
                         "###..##.##..##....##....\n"
                         ".........####...........\n");
}

TEST_F(Osd, MessagesComeAndGo) {
    osd_show_toast("", 5000);
    osd_show_toast(nullptr, 5000);
    EXPECT_FALSE(osd_is_active());
    osd_set_status("status");
    // The three texts differ in length, so the width tells which one is shown: toast 7, warning 9,
    // status 6. The toast hides the status until its 300 ticks are over, then the warning goes
    // before the status.
    osd_show_toast("a toast", 300);
    EXPECT_EQ(characters(), 7);
    now += 299;
    EXPECT_EQ(characters(), 7);
    osd_set_warning("a warning");
    now += 1;
    EXPECT_EQ(characters(), 9);
    osd_set_warning(nullptr);
    EXPECT_EQ(characters(), 6);
    osd_set_status("");
    EXPECT_TRUE(osd_is_active()) << "the picture must be drawn once without it";
    EXPECT_EQ(characters(), 0);
    EXPECT_FALSE(osd_is_active());
    osd_show_toast("a — b", 100);
    EXPECT_EQ(characters(), 5);
    // A time of 0 stands for 2000 ticks, and a long text is cut to 63 characters.
    osd_show_toast(std::string(100, 'x').c_str(), 0);
    now += 1999;
    EXPECT_EQ(characters(), 63);
    now += 1;
    EXPECT_EQ(characters(), 0);
}

TEST_F(Osd, PlacesByTheOutputsHeight) {
    osd_show_toast("text", 3000);
    // Brings up the volume bar, which becomes the second element.
    volume_adjust(5);
    const struct {
        i32 width, height;
        float margin, text_height, bar_x, bar_y;
    } cases[] = {
        {640, 480, 8, 24, 600, 120}, {1920, 1440, 24, 72, 1800, 360}, {7680, 4320, 64, 192, 7360, 1200}};
    // Sizes grow with height / 480 in the first two cases, 1 and 3 times, but stop at 8 where 4320
    // / 480 would be 9. The bar stands 40 scaled pixels from the right edge and is centred: (4320
    // - 240 * 8) / 2 = 1200.
    for (const auto& wanted : cases) {
        ASSERT_EQ(osd_arrange(wanted.width, wanted.height, elements), 2u);
        EXPECT_EQ(elements[0].place.x, wanted.margin);
        EXPECT_EQ(elements[0].place.height, wanted.text_height);
        EXPECT_EQ(elements[1].place.x, wanted.bar_x);
        EXPECT_EQ(elements[1].place.y, wanted.bar_y);
    }
    osd_show_toast("A sentence that is too long for a small window", 3000);
    osd_arrange(640, 480, elements);
    // 46 characters would take 46 * 16 + 8 = 744 pixels, so the line must shrink to end 8 before
    // the edge.
    EXPECT_LE(elements[0].place.x + elements[0].place.width, 632);
}

TEST_F(Osd, VolumeBar) {
    // Adjusting by 0 shows the bar without changing the volume. White rows are counted in the
    // middle column of its 32 by 240 picture: 232 when full, which leaves 4 at each end.
    const auto level = [&](i32 volume) {
        volume_set(volume);
        volume_adjust(0);
        osd_arrange(640, 480, elements);
        i32 rows = 0;
        for (i32 y = 0; y < 240; y++) rows += elements[0].pixels[y * 32 + 16] == 0xFFFFFFFF;
        return rows;
    };
    EXPECT_EQ(level(100), 232);
    EXPECT_EQ(level(50), 116);
    EXPECT_EQ(level(0), 0);
    volume_adjust(-5);
    EXPECT_EQ(volume_get(), 0);
    volume_adjust(500);
    EXPECT_EQ(volume_get(), 100);
    now += 2000;
    EXPECT_EQ(osd_arrange(640, 480, elements), 0u);
}

TEST_F(Osd, MenusCoverTheLastingLineOnly) {
    static u32 pixels[640 * 480];
    // A hook hands over its picture and returns how far it has come up, from 0 to 1. The strip's
    // 176 rows are doubled for 960 lines, and at 0.5 half of the 352 shows.
    osd_rewind_strip = [](const u32** picture, i32* width, i32* height) {
        *picture = pixels, *width = 640, *height = 176;
        return 0.5f;
    };
    osd_savestate_menu = [](const u32** picture, i32* width, i32* height) {
        *picture = pixels, *width = 640, *height = 480;
        return 1.0f;
    };
    osd_show_toast("text", 3000);
    EXPECT_TRUE(osd_is_active());
    ASSERT_EQ(osd_arrange(1280, 960, elements), 3u);
    EXPECT_EQ(elements[0].place.y, 960 - 176) << "half of the strip is up";
    EXPECT_EQ(elements[0].place.height, 352);
    EXPECT_EQ(elements[1].place.height, 960);
    EXPECT_EQ(elements[2].place.y, 16) << "the message";
    osd_arrange(3440, 1440, elements);
    for (u32 menu : {0, 1}) {
        EXPECT_EQ(elements[menu].place.x, 760) << "4:3, in the middle of a wide screen";
        EXPECT_EQ(elements[menu].place.width, 1920);
    }
    now += 3000;
    // With the toast gone only the two menus are left: a status is not drawn over them.
    osd_set_status("60 FPS");
    EXPECT_EQ(osd_arrange(1280, 960, elements), 2u);
    osd_set_status(nullptr);
    osd_rewind_strip = osd_savestate_menu = nullptr;
}
