// The slot that carries a screenshot's path from any thread to the presenter, and the file it becomes.
#include "base/screenshots.h"

#include "base/host_services.h"
#include "base/png.h"
#include "support/temp_folder.h"

#include <gtest/gtest.h>

TEST(Screenshots, LatestRequestCounts) {
    char path[512];
    // Refused requests, for an empty path or without a window, must leave nothing to take.
    EXPECT_FALSE(screenshot_request(""));
    headless_mode = 1;
    EXPECT_FALSE(screenshot_request("a.png"));
    headless_mode = 0;
    EXPECT_FALSE(screenshot_take_request(path, sizeof path));
    EXPECT_TRUE(screenshot_request("a.png"));
    // Replaces the request before it, which nobody has taken yet.
    EXPECT_TRUE(screenshot_request("a path of forty characters, or some more.png"));
    // No room for even the terminator: the request must survive for the next call. With 16 bytes
    // the path is cut to 15 characters, and taking it empties the slot.
    EXPECT_FALSE(screenshot_take_request(path, 0));
    EXPECT_TRUE(screenshot_take_request(path, 16));
    EXPECT_STREQ(path, "a path of forty");
    EXPECT_FALSE(screenshot_take_request(path, 16));
    screenshot_report_result(1);
    EXPECT_EQ(screenshot_completed_count(), 1u);
    EXPECT_EQ(screenshot_last_result(), 1u);
}

TEST(Png, FileOrNothing) {
    const TempFolder folder;
    const std::string path = folder.path / "picture.png";
    const std::vector<u32> pixels(200 * 150, 0xFF102030); // more than one stored block
    EXPECT_TRUE(write_png(path, pixels.data(), 200, 150));
    const std::string file = folder.read("picture.png");
    // 33 bytes are the signature of 8 and the IHDR chunk: 4 + 4 + 13 + 4. Its CRC is taken from
    // the file itself. 0xC8 by 0x96 is 200 by 150.
    EXPECT_EQ(file.substr(0, 33),
              std::string("\x89PNG\r\n\x1A\n\0\0\0\rIHDR\0\0\0\xC8\0\0\0\x96\x08\2\0\0\0", 29) +
                  file.substr(29, 4));
    // The pixels are stored without compression, three bytes each.
    EXPECT_GT(file.size(), 200u * 150 * 3);
    EXPECT_FALSE(write_png(folder.path / "missing" / "picture.png", pixels.data(), 200, 150));
    EXPECT_FALSE(write_png("/dev/full", pixels.data(), 200, 150)) << "a full disk is a failure";
}
