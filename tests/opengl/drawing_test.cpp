#include "opengl/opengl_fixture.h"

static u16 pixel(int x, int y) { return active_backend->read_pixel(x, y); }

// What was drawn is there for the processor, and the next primitive may be textured from it.
TEST_F(OpenGl, DrawingReachesVramAndTextures) {
    for (const int scale : {1, 3}) {
        start(scale);
        gp0({0x600000FF, at(64, 0), at(16, 16)});                                // red
        gp0({0xE1000000 | 1 | 2 << 7, 0x65808080, at(200, 100), 0, at(16, 16)}); // textured from there
        EXPECT_EQ(pixel(64, 0), 0x001F);
        EXPECT_EQ(pixel(215, 115), 0x001F);
        EXPECT_EQ(pixel(216, 115), 0);
    }
}
