// What each GP0 packet asks of the renderer: sizes, limits, halves of quads, and
// which quads are really rectangles.
#include "gpu_fixture.h"

using Executor = RecordedGpu;

TEST_F(Executor, DrawsWhatTheConsoleWouldDraw) {
    constexpr u32 white = 0xFFFFFF;
    const struct {
        const char* what;
        std::initializer_list<u32> packet;
        const char* calls;
    } cases[] = {
        {"coordinates have 11 bits",
         {0x20000000 | white, at(0xF800 | 9, 0), at(9, 0xF800 | 8), at(0x7FF, 9)},
         "flat 9 0 9 8 -1 9 7FFF\n"},
        {"a triangle may be 1023 wide and 511 high",
         {0x20000000, at(-512, 0), at(511, 0), at(0, 511)},
         "flat -512 0 511 0 0 511 0000\n"},
        {"but not 1024 wide", {0x20000000, at(-512, 0), at(512, 0), at(0, 5)}, ""},
        {"nor 512 high", {0x20000000, at(0, 0), at(5, 0), at(0, 512)}, ""},
        {"the second half of a quad is drawn without the first",
         {0x28000000, at(-1000, 0), at(100, 0), at(0, 50), at(120, 60)},
         "flat 0 50 100 0 120 60 0000\n"},
        {"an upright opaque quad is two triangles",
         {0x28000000, at(8, 8), at(16, 8), at(8, 16), at(16, 16)},
         "flat 8 8 16 8 8 16 0000\nflat 8 16 16 8 16 16 0000\n"},
        {"a blended one is a rectangle",
         {0x2A000000, at(16, 8), at(8, 8), at(16, 24), at(8, 24)},
         "flat_rect 8 8 8 16 0000\n"},
        {"one over the whole picture too, whatever the drawing area",
         {0x28000000, at(0, 0), at(320, 0), at(0, 240), at(320, 240)},
         "flat_rect 0 0 320 240 0000\n"},
        {"an upright textured quad is a sprite",
         {0x2C808080, at(10, 20), 0x12340000, at(26, 20), 0x01250010, at(10, 36), 0x1000, at(26, 36), 0x1010},
         "sprite 10 20 16 16 0 0 832 72 0125\n"},
        {"mirrored in both directions it is stretched",
         {0x2C808080, at(10, 20), 0x1010, at(26, 20), 0x00001000, at(10, 36), 0x0010, at(26, 36), 0x0000},
         "stretched_sprite 10 20 16 16 16 16 0 0 0 0 0000\n"},
        {"drawn from right to left its texels follow",
         {0x2C808080, at(26, 20), 0x0010, at(10, 20), 0x00000000, at(26, 36), 0x1010, at(10, 36), 0x1000},
         "sprite 10 20 16 16 0 0 0 0 0000\n"},
        {"a slanted textured quad is two triangles",
         {0x2C808080, at(0, 0), 0, at(8, 1), 8, at(0, 8), 0x0800, at(8, 8), 0x0808},
         "textured 0 0 0 0 8 1 8 0 0 8 0 8 0 0 0000\ntextured 0 8 0 8 8 1 8 0 8 8 8 8 0 0 0000\n"},
        {"flat rectangles are clamped", {0x60000000, at(0, 0), at(2000, 3)}, "flat_rect 0 0 1023 3 0000\n"},
        {"textured ones wrap", {0x64000000, at(0, 0), 0, at(2000, 3)}, "sprite 0 0 976 3 0 0 0 0 0000\n"},
        {"no height, no rectangle", {0x60000000, at(0, 0), at(5, 0)}, ""},
        {"fixed sizes",
         {0x68000000, at(1, 2), 0x70000000, at(3, 4), 0x78000000, at(5, 6)},
         "flat_rect 1 2 1 1 0000\nflat_rect 3 4 8 8 0000\nflat_rect 5 6 16 16 0000\n"},
        {"fills take whole steps of 16 columns",
         {0x02000000 | white, at(0x3FF, 5), at(1, 3)},
         "fill 1008 5 16 3 7FFF\n"},
        {"a copy of size 0 is all of VRAM", {0x80000000, at(1, 2), at(3, 4), 0}, "copy 1 2 3 4 1024 512\n"},
        {"a line may be 1023 long", {0x40000000, at(-512, 0), at(511, 0)}, "line -512 0 511 0 0000\n"},
        {"not longer, and no more than 511 high",
         {0x40000000, at(-512, 0), at(512, 0), 0x40000000, at(0, 0), at(0, 512)},
         ""},
        {"a polyline ends after two vertices at the earliest",
         {0x48000000, 0x55555555, 0x55555555, at(1, 1), 0x55555555},
         "line -683 -683 -683 -683 0000\n"},
        {"its long segment is left out alone",
         {0x48000000, at(0, 0), at(-1024, 0), at(-1000, 5), 0x50005000},
         "line -1024 0 -1000 5 0000\n"},
        {"a shaded one takes a terminator for a colour after the first vertex",
         {0x580000F8, at(0, 0), 0x55555555, at(5, 5), 0x55555555},
         "shaded_line 0 0 001F 5 5 294A\n"},
    };
    for (const auto& [what, packet, expected] : cases) {
        gp0(packet);
        EXPECT_EQ(taken(), expected) << what;
        EXPECT_EQ(gpu.gp0_state, GP0_IDLE) << what;
    }
}

TEST_F(Executor, OffsetAreaAndTexturePage) {
    set_drawing_area(100, 100, 199, 149);
    gp0({0xE5000000 | 100 << 11 | 50}); // offset 50, 100
    gp0({0x60000000, at(50, 0), at(1, 1), 0x60000000, at(150, 0), at(1, 1), 0x60000000, at(50, 50),
         at(1, 1)});
    EXPECT_EQ(taken(), "flat_rect 100 100 1 1 0000\n") << "the others lie just outside";
    gp0({0x20000000, at(40, 0), at(49, 0), at(40, 9)});
    EXPECT_EQ(taken(), "");

    // A polygon's page becomes the current one, even when the polygon is outside.
    gp0({0x24000000, at(0, -900), 0, at(5, -900), 0x01BF0000, at(0, -890), 0});
    gp0({0x74000000, at(60, 0), 0});
    EXPECT_EQ(taken(), "sprite 110 100 8 8 0 0 0 0 01BF\n");
    EXPECT_EQ(gpu_read_status() & 0x1FF, 0x1BFu);
}

TEST_F(Executor, BlendModeFollowsTheCommandAndThePage) {
    recorder.set_semi_transparency = [](int enabled, int mode) { note("blend", enabled, mode); };
    gp0({0xE1000040, 0x62000000, at(0, 0), at(1, 1), 0x60000000, at(0, 0), at(1, 1), 0x4A000000, 0, 0,
         0x55555555});
    EXPECT_EQ(taken(), "blend 1 2\nflat_rect 0 0 1 1 0000\nblend 0 2\nflat_rect 0 0 1 1 0000\nblend 1 2\n"
                       "line 0 0 0 0 0000\n");
}

TEST_F(Executor, UnknownCommandsAreIgnoredAndCounted) {
    gp0({0xF5000012, 0xF0000000, 0x60000000, at(0, 0), at(1, 1)});
    EXPECT_EQ(taken(), "flat_rect 0 0 1 1 0000\n");
    EXPECT_EQ(forgiven_count(FORGIVEN_GP0), 2u);
    i_stat = 0;
    gpu_write_gp0(0x1F000000);
    EXPECT_EQ(i_stat, 1u << IRQ_GPU);
    EXPECT_TRUE(gpu_read_status() & 1 << 24);
    gp0({0xE0000000, 0xFF000000, 0x00000000, 0x0B000000});
    EXPECT_EQ(taken(), "");
}
