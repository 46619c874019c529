// What a presenter puts into the window, read back from the uncompressed picture file that it saves.
#pragma once

#include "base/screenshots.h"
#include "support/temp_folder.h"

#include <gtest/gtest.h>

#include <functional>
#include <string>
#include <unistd.h>

struct WindowShot {
    u32 width = 0;
    std::string rows; // a filter byte and RGB

    explicit WindowShot(const std::function<void()>& present) {
        const TempFolder folder;
        const u32 served = screenshot_completed_count();
        EXPECT_TRUE(screenshot_request((folder.path / "shot.png").c_str()));
        present();
        for (int ms = 0; screenshot_completed_count() == served && ms < 120000; ms++) usleep(1000);
        EXPECT_EQ(screenshot_last_result(), 1u);
        std::string shot = folder.read("shot.png");
        width = (u32)(u8)shot[18] << 8 | (u8)shot[19];
        shot.erase(0, 33 + 8 + 2); // signature, header, the data chunk's head, the stream's head
        for (size_t at = 0, last = 0; !last && at + 5 < shot.size();) {
            last = (u8)shot[at];
            const size_t length = (u8)shot[at + 1] | (size_t)(u8)shot[at + 2] << 8;
            rows += shot.substr(at + 5, length);
            at += 5 + length;
        }
    }
    u32 pixel(u32 x, u32 y) const {
        const size_t at = y * (1 + 3 * width) + 1 + 3 * x;
        return (u32)(u8)rows[at] << 16 | (u32)(u8)rows[at + 1] << 8 | (u8)rows[at + 2];
    }
};

// The message "Go!" as it stands in the upper left corner of a window of 480 lines, every second pixel.
inline void expect_message(const WindowShot& shot) {
    std::string drawing;
    for (u32 y = 8; y < 32; y += 2) {
        for (u32 x = 8; x < 8 + 3 * 16 + 8; x += 2) {
            const u32 colour = shot.pixel(x, y);
            EXPECT_EQ(colour, shot.pixel(x + 1, y + 1));
            drawing += colour == 0xFFFFFF ? '#' : colour == 0x202020 ? '.' : '?';
        }
        drawing += '\n';
    }
    EXPECT_EQ(drawing, "............................\n"
                       "............................\n"
                       "....####.............##.....\n"
                       "...##..##...........####....\n"
                       "..##.......####.....####....\n"
                       "..##......##..##.....##.....\n"
                       "..##..###.##..##.....##.....\n"
                       "...##..##.##..##............\n"
                       "....#####..####......##.....\n"
                       "............................\n"
                       "............................\n"
                       "............................\n");
}
