// The displayed picture: where it lies in VRAM, how far a 24-bit one reaches, and its colours.
#include "gpu_fixture.h"

#include "gpu/crt_colours.h"
#include "gpu/display.h"

#include <cmath>

using Display = Gpu;

TEST_F(Display, Geometry) {
    const struct {
        u32 mode, horizontal, vertical; // GP1(08), GP1(06), GP1(07)
        DisplayGeometry expected;
    } cases[] = {
        {0x01, 0x200 | 0xC00 << 12, 16 | 256 << 10, {0, 0, 320, 240, 240, 0, 0, 0, 0, 1}},
        {0x40, 0, 0, {0, 0, 368, 240, 240, 0, 0, 0, 0, 1}},
        {0x27, 0x200 | 0xC00 << 12, 16 | 256 << 10, {0, 0, 640, 480, 480, 0, 0, 0, 0, 1}},
        {0x09, 0x200 | 0xC00 << 12, 20 | 308 << 10, {0, 0, 320, 288, 288, 0, 0, 1, 0, 1}},
        {0x11, 0x200 | 0xC00 << 12, 10 | 200 << 10, {0, 0, 320, 184, 240, 0, 6, -28, 1, 1}},
        {0x11, 0x200 | 0xC00 << 12, 40 | 216 << 10, {0, 0, 320, 176, 240, 24, 0, -8, 1, 1}},
    };
    for (const auto& [mode, horizontal, vertical, expected] : cases) {
        gpu_write_gp1(0x08000000 | mode);
        gpu_write_gp1(0x06000000 | horizontal);
        gpu_write_gp1(0x07000000 | vertical);
        DisplayGeometry display;
        get_display_geometry(&display);
        EXPECT_EQ(memcmp(&display, &expected, sizeof display), 0)
            << std::hex << mode << std::dec << ": " << display.width << " x " << display.height << " of "
            << display.frame_height << ", top " << display.top << ", cut " << display.cut_top << ", centre "
            << display.centre_offset;
    }
}

TEST_F(Display, MoviesReachAsFarAsTheyWereUploaded) {
    gpu_write_gp1(0x08000011);
    const auto upload = [](u32 x, u32 w) {
        gp0({0xA0000000, x, 1u << 16 | w});
        for (u32 i = 0; i < w / 2; i++) gpu_write_gp0(0x04030201);
    };
    EXPECT_EQ(gpu_24bit_visible_width(0, 320), 0u) << "nothing yet";
    upload(0, 300);
    EXPECT_EQ(gpu_24bit_visible_width(0, 320), 200u);
    upload(300, 100);
    EXPECT_EQ(gpu_24bit_visible_width(0, 320), 200u) << "narrow pieces don't count";
    upload(100, 380);
    EXPECT_EQ(gpu_24bit_visible_width(0, 320), 320u);
    upload(800, 320);
    EXPECT_EQ(gpu.colour24_edge, 1024u);

    const u32 start[2] = {1022, 0};
    u32 row[3];
    gpu_read_24bit_row_argb(start, 0, row, 3);
    EXPECT_EQ(row[0], 0xFF010203u);
    EXPECT_EQ(row[1], 0xFF000000u);
    DisplayGeometry display{1023, 0, 320, 240, 240, 0, 0, 0, 1, 0};
    EXPECT_EQ(display.read_argb(0, 0), 0xFF000000u) << "the pixel would cross the row's end";

    gpu_write_gp1(0x07000000 | 40 | 216 << 10); // another height: a new movie
    gpu_write_gp1(0x07000000 | 16 | 256 << 10);
    upload(0, 480);
    EXPECT_EQ(gpu_24bit_visible_width(0, 320), 0u) << "held back for three frames";
    for (int i = 0; i < 3; i++) EXPECT_TRUE(gpu_colour24_hold_tick());
    EXPECT_FALSE(gpu_colour24_hold_tick());
    upload(0, 480);
    EXPECT_EQ(gpu_24bit_visible_width(0, 320), 320u);
}

TEST_F(Display, RowsEqualTheirPixels) {
    for (u32 i = 0; i < VRAM_WIDTH * VRAM_HEIGHT; i++) gpu_vram[i] = (u16)(i * 2654435761u >> 13);
    for (const u32 filter : {0, 2}) {
        gpu_set_screen_filter(filter);
        const DisplayGeometry display{900, 500, 320, 240, 240, 0, 0, 0, 0, 0}; // goes round both ways
        const u32 start[2] = {900, 500};
        u32 row[320];
        for (u32 y = 0; y < 240; y += 7) {
            gpu_read_15bit_row_argb(start, y, row, 320);
            for (int x = 0; x < 320; x++) ASSERT_EQ(row[x], display.read_argb(x, (int)y)) << x << " " << y;
        }
    }
    gpu_set_screen_filter(0);
}

TEST_F(Display, ScreenFilterColours) {
    gpu_vram[0] = 0x7FFF;
    const DisplayGeometry display{};
    EXPECT_EQ(display.read_argb(0, 0), 0xFFFFFFFFu);
    EXPECT_EQ(gpu_set_screen_filter(1), 1);
    EXPECT_EQ(display.read_argb(1, 0), 0xFF0D0D0Du) << "a tube's black";
    EXPECT_EQ(gpu_set_screen_filter(9), 0);
    EXPECT_EQ(display.read_argb(1, 0), 0xFF000000u);
    setenv("PSX_SCREEN", "crt", 1);
    gpu_set_screen_filter(3);
    EXPECT_EQ(display.read_argb(1, 0), 0xFF0D0D0Du);
}

TEST_F(Display, TubesKeepGreysGreyAndOrdered) {
    for (int mode = CRT_PLAIN; mode <= CRT_TRINITRON; mode++)
        for (const int primaries : {0, 1}) {
            const CrtColorParams params{mode, -1, primaries};
            CrtColorTable* table = crt_color_table_build(&params);
            int last = 0;
            for (u32 level = 0; level < 32; level++) {
                u8 r, g, b;
                crt_color_table_lookup(table, level | level << 5 | level << 10, &r, &g, &b);
                EXPECT_LE(std::abs(r - g) + std::abs(g - b), 2) << "the white points are the same";
                EXPECT_GE(g, last);
                last = g;
            }
            // Full light: gain 0.92, 0.90, 0.95 through the sRGB curve.
            static constexpr int white[] = {255, 246, 243, 249};
            EXPECT_NEAR(last, white[mode], 1);
            crt_color_table_free(table);
        }
    i32 mode = 7;
    EXPECT_FALSE(crt_mode_from_name("CRT", &mode));
    EXPECT_FALSE(crt_mode_from_name(nullptr, &mode));
    EXPECT_EQ(mode, 7);
}
