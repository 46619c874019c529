#include "ports/stick_scaling.h"
#include <gtest/gtest.h>

TEST(StickScaling, RoundDeadZoneFloorAndFullDeflection) {
    const struct {
        i32 x, y, dead_zone, floor;
        int expected_x, expected_y;
    } cases[] = {
        {0, 0, 0, 0, 0x80, 0x80},
        {0, 0, 8000, 20000, 0x80, 0x80},
        {32767, 0, 0, 0, 0xFF, 0x80},
        {0, -32768, 0, 0, 0x80, 0x00},
        {5000, 5000, 8000, 0, 0x80, 0x80}, // 7071 from the middle
        {0, 8001, 8000, 16384, 0x80, 0xC0},
        {32767, 32767, 8000, 0, 0xDA, 0xDA}, // a square gate still gives
                                             // a round range
        {32767, 0, 32767, 0, 0x80, 0x80},
        {20000, -20000, -5, -5, 0xCE, 0x31},
    };
    for (const auto& c : cases) {
        u8 x, y;
        analog_radial_scale(c.x, c.y, c.dead_zone, c.floor, &x, &y);
        EXPECT_EQ(x, c.expected_x) << c.x << ", " << c.y;
        EXPECT_EQ(y, c.expected_y) << c.x << ", " << c.y;
    }
}
