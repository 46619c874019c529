// Wide pictures of what the game displays: the margins hold what VRAM has no room for.
#include "gpu/display_aspect.h"
#include "gpu/opengl/pipeline.h"
#include "gpu/opengl/presentation.h"
#include "gpu/opengl/programs.h"
#include "gpu/opengl/state.h"
#include "gpu/opengl/wide_drawing.h"
#include "gpu/opengl/wide_surfaces.h"
#include "gpu/widescreen_hooks.h"
#include "opengl/opengl_fixture.h"

#include <cstdlib>
#include <random>
#include <utility>
#include <vector>

// Draws into pictures wider than the 320 columns that VRAM keeps of them and reads them back,
// comparing the OpenGL renderer with the software one or with known results. A surface goes by its
// key, the VRAM column where its middle begins; its width has to be set before it is selected, and
// drawing then goes to it. select_surface() does this and paints the ground, seen() fetches the
// result. Of 426 columns, 53 lie on either side of the middle 320, so column c stands for x = key
// - 53 + c.
enum { KEY = 320, WIDTH = 426, MARGIN = 53, ROWS = 240 };

// The renderer returns how many pixels it wrote, and the vector shrinks to that: empty for a key
// without a surface, 852 x 480 at twice the scale.
static std::vector<u32> seen(int key = KEY, int scale = 1) {
    std::vector<u32> pixels((size_t)(WIDTH * ROWS * scale * scale));
    const int count = active_backend->read_wide_rgba(pixels.data(), WIDTH * scale * 4, key, 0, ROWS);
    pixels.resize((size_t)count);
    return pixels;
}

static void select_surface() {
    gp0({0xE3000000 | KEY, 0xE4000000 | (ROWS - 1) << 10 | (KEY + 319)});
    active_backend->set_wide_surface(WIDTH, MARGIN);
    active_backend->select_wide_surface(KEY);
    active_backend->fill_wide_rows(KEY, 0, ROWS, 0x1234);
    gp0({0x02A08860, at(KEY, 0), at(320, ROWS)});
}

// All that a scene consists of, over the middle and both margins.
static std::vector<u32> random_scene() {
    // The fixed seed gives each call the same numbers, so both renderers draw the same scene.
    std::mt19937 random(7);
    const auto below = [&](u32 count) { return (u32)(random() % count); };
    // x runs from 230 to 709 and the picture from 267 to 692, so shapes cross its outer edges as
    // well as the old ones.
    const auto place = [&] { return at(KEY - 90 + (int)(random() % 480), (int)(random() % 230)); };
    select_surface();
    gp0({0xA0000000, at(0, 256), at(64, 64)});
    for (int i = 0; i < 64 * 32; i++) gpu_write_gp0((u32)random());
    for (int i = 0; i < 300; i++) {
        const u32 colour = (u32)random() & 0xFFFFFF, blending = below(2) << 25, xy = place();
        // The mask rules vary only in the last 99 shapes; before that each shape is drawn without
        // them.
        gp0({0xE1000000 | 16 | below(4) << 5 | 2 << 7, 0xE6000000 | (i > 200 ? below(4) : 0)});
        switch (random() % 4) {
        case 0: gp0({0x60000000 | blending | colour, xy, at(30, 20)}); break;
        case 1: gp0({0x64000000 | blending | colour, xy, 0, at(30, 20)}); break;
        case 2: gp0({0x20000000 | blending | colour, xy, xy + at(40, 0), xy + at(0, 30)}); break;
        case 3: gp0({0x40000000 | colour, xy, xy + at(25, 0)}); break;
        }
    }
    return seen();
}

// Textures in a colour are multiplied more finely than the console does.
static bool differs(u32 a, u32 b) {
    // 24 levels are three steps of a five-bit channel; one channel beyond that is enough.
    for (const int shift : {0, 8, 16})
        if (std::abs((int)(a >> shift & 255) - (int)(b >> shift & 255)) > 3 * 8) return true;
    return false;
}

TEST_F(OpenGl, WidePicturesAreTheSoftwareRenderers) {
    select_renderer_backend(0);
    gpu_init();
    const std::vector<u32> software = random_scene();
    start();
    const std::vector<u32> drawn = random_scene();
    ASSERT_EQ(drawn.size(), (size_t)WIDTH * ROWS);
    ASSERT_EQ(software.size(), drawn.size());
    int margins = 0, middle = 0;
    for (int i = 0; i < WIDTH * ROWS; i++) {
        const int x = i % WIDTH;
        (x < MARGIN || x >= WIDTH - MARGIN ? margins : middle) +=
            differs(drawn[(size_t)i], software[(size_t)i]);
    }
    // One blend over the other, small differences grow.
    EXPECT_LT(middle, 320 * ROWS / 33);
    // About 3 %: 770 of the margins' 25,440 pixels, and 2,327 of the middle's 76,800 above.
    EXPECT_LT(margins, 2 * MARGIN * ROWS / 33);
}

// A wall across the whole wide picture, from dark on the left to bright on the right.
static std::vector<u32> wall(int percent) {
    gpu_set_nw_skip_textured(percent > 0, percent);
    select_surface();
    gp0({0xA0000000, at(0, 256), at(64, 1)});
    // Two texels a word in the same red, one step more in each word: texels 0 and 1 are 1, texels
    // 2 and 3 are 2.
    for (u32 i = 0; i < 64; i += 2) gpu_write_gp0((i / 2 + 1) * 0x00010001 & 0x001F001F);
    const u32 texpage = 16 | 2 << 7;
    // The wall reaches from 224 to 736, past both edges of the picture at 267 and 692, so no
    // margin column stays bare.
    gp0({0x2D808080, at(KEY - 96, 0), 0, at(KEY + 416, 0), texpage << 16 | 63, at(KEY - 96, 200), 0,
         at(KEY + 416, 200), 63});
    gpu_set_nw_skip_textured(0, 0);
    return seen();
}

TEST_F(OpenGl, WhatLiesBeyondTheOldEdgesIsStretchedWithoutASeam) {
    for (const bool opengl : {false, true}) {
        if (opengl)
            start();
        else
            select_renderer_backend(0), gpu_init();
        const std::vector<u32> plain = wall(0), stretched = wall(200);
        ASSERT_EQ(plain.size(), stretched.size());
        for (int x = 0; x < WIDTH; x++) {
            const int left = MARGIN, right = WIDTH - MARGIN;
            // At 200 percent, what lies in the margins is twice as wide, counted from the old
            // edges: column 0 shows what stood at 53 - 53 / 2 = 27, column 425 what stood at 373 +
            // 52 / 2 = 399. Next to the edge, 52 shows 53, so nothing jumps.
            const int from = x < left ? left - (left - x) / 2 : x >= right ? right + (x - right) / 2 : x;
            const int is = (int)(stretched[(size_t)(100 * WIDTH + x)] >> 16 & 255),
                      was = (int)(plain[(size_t)(100 * WIDTH + from)] >> 16 & 255);
            EXPECT_NEAR(is, was, 9) << x << (opengl ? ", OpenGL" : ", software"); // one step of the wall
        }
    }
}

// The middle of the picture is then put together from VRAM and what a window has of it.
TEST_F(OpenGl, HighResolutionWindowsChangeNoWidePicture) {
    std::vector<u32> pictures[2][3];
    for (const bool windowed : {false, true}) {
        if (windowed) setenv("PSX_GL_HIRES_WINDOW", "1", 1);
        start(2);
        unsetenv("PSX_GL_HIRES_WINDOW");
        EXPECT_EQ(gl_hires_window, windowed);
        select_surface();
        for (int shown = 0; shown < 3; shown++) {
            gp0({0x600000FF, at(KEY + 40 * shown, 20), at(30, 30)});
            pictures[windowed][shown] = seen(KEY, 2);
        }
    }
    for (int shown = 0; shown < 3; shown++) EXPECT_TRUE(pictures[0][shown] == pictures[1][shown]) << shown;
    // Equal pictures would prove nothing if the blocks never showed.
    EXPECT_FALSE(pictures[0][0] == pictures[0][1]);
}

TEST_F(OpenGl, MaskedPixelsStayOnEveryWideSurface) {
    start();
    active_backend->set_wide_surface(WIDTH, MARGIN);
    const auto draw = [](int key, u32 mask_rules, u32 colour) {
        active_backend->select_wide_surface(key);
        // Rule 1 marks the pixels it draws, rule 2 leaves marked ones alone. The block from key -
        // 40 covers columns 13 to 42 of the picture, left of the drawing area.
        gp0({0xE3000000 | (u32)key, 0xE4000000 | (ROWS - 1) << 10 | (u32)(key + 319), 0xE6000000 | mask_rules,
             0x60000000 | colour, at(key - 40, 0), at(30, 30)});
    };
    // The plus makes an int of the enumerator, as the list needs one type. Green comes in the
    // other order, so marks have to outlast a change of surface.
    for (const int key : {0, +KEY}) draw(key, 1, 0x0000FF);
    for (const int key : {+KEY, 0}) draw(key, 2, 0x00FF00);
    for (const int key : {0, +KEY}) EXPECT_EQ(seen(key)[10 * WIDTH + 20] & 0x00FF00, 0u) << key;
}

TEST_F(OpenGl, WideSurfacesComeAndGoWithTheirKeys) {
    start(2);
    EXPECT_TRUE(seen(KEY, 2).empty());
    select_surface();
    EXPECT_EQ(seen(KEY, 2).size(), (size_t)WIDTH * ROWS * 4);
    active_backend->fill_wide_margins(KEY, -4, 8, 0x001F, 2);
    const std::vector<u32> pixels = seen(KEY, 2);
    const auto pixel = [&](int x, int y) { return pixels[(size_t)(y * WIDTH * 2 + x)]; };
    EXPECT_EQ(pixel(WIDTH * 2 - 1, 7), 0xFFFF0000u) << "rows 0 to 3, twice as fine";
    EXPECT_NE(pixel(WIDTH * 2 - 1, 8), 0xFFFF0000u);
    EXPECT_NE(pixel(0, 0), 0xFFFF0000u) << "only the right one";

    for (const int key : {0, 640, 704}) active_backend->select_wide_surface(key);
    EXPECT_TRUE(gl_wide_target);
    active_backend->select_wide_surface(100);
    EXPECT_FALSE(gl_wide_target) << "there are four";
    EXPECT_TRUE(seen(100, 2).empty());
    // Another width drops the surfaces of the old one, which makes room for key 100.
    active_backend->set_wide_surface(WIDTH + 2, MARGIN + 1);
    active_backend->select_wide_surface(100);
    EXPECT_TRUE(gl_wide_target);
    active_backend->set_wide_surface(0, 40);
    EXPECT_FALSE(gl_wide_target);
    // Selected were 320, 0, 640, 704 and twice 100, of which the first 100 got no surface; the
    // widths were 426, 428 and 0.
    EXPECT_EQ(gl_wide_stats.selections, 6u);
    EXPECT_EQ(gl_wide_stats.allocations, 5u);
    EXPECT_EQ(gl_wide_stats.width_changes, 3u);
    EXPECT_EQ(gl_wide_stats.fills, 2u);
    EXPECT_GT(gl_wide_stats.seconds, 0);
}

TEST_F(OpenGl, PicturesWiderThanTheCardsTexturesStayAtFourByThree) {
    start(2);
    gl_max_texture_dim = 1024;
    testing::internal::CaptureStdout();
    active_backend->set_wide_surface(560, 120);
    for (const int key : {0, 320}) active_backend->select_wide_surface(key);
    EXPECT_EQ(testing::internal::GetCapturedStdout(),
              "vantrel: GL native-wide surface 1120x1024 at 2x exceeds the GPU limit 1024; presenting 4:3\n");
    EXPECT_FALSE(gl_wide_target);
    i32 num = 21, den = 9;
    EXPECT_TRUE(gl_limit_wide_aspect(320, &num, &den));
    // 21:9 asks for 560 columns; 4:3 times 511 / 320 is 1022:480, just under the 1024 / 2 = 512
    // that fit. 16:9 needs 427 and stays as it is.
    EXPECT_EQ(num * 480, den * 1022) << "511 columns";
    num = 16, den = 9;
    EXPECT_FALSE(gl_limit_wide_aspect(320, &num, &den));
}

static u32 middle_of_window() {
    u32 colour;
    gl_read_from(0);
    gl.ReadPixels(320, 240, 1, 1, GL_BGRA, GL_UNSIGNED_BYTE, &colour);
    return colour & 0xFFFFFF;
}

static void show_red(int margin) {
    active_backend->set_wide_surface(320 + 2 * margin, margin);
    active_backend->select_wide_surface(KEY);
    gp0({0x600000F8, at(KEY, 0), at(320, ROWS)});
    ASSERT_TRUE(gl_present_wide_display(KEY, 0, ROWS, 0));
    EXPECT_EQ(middle_of_window(), 0xFF0000u) << margin;
}

// Some drivers give a new texture the name of one that was deleted, and none of its places.
static GLuint free_name;
// Keeps the texture alive but notes its name for the next one, and unbinds it from the units as a
// real deletion does. The binding can only be asked for the active unit, so that is switched and
// put back each time.
static void APIENTRY free_texture(GLsizei, const GLuint* texture) {
    free_name = *texture;
    for (u32 unit = 0; unit <= UNIT_COLOURS; unit++) {
        GLint bound, active;
        gl.GetIntegerv(GL_ACTIVE_TEXTURE, &active);
        gl.ActiveTexture(GL_TEXTURE0 + unit);
        gl.GetIntegerv(GL_TEXTURE_BINDING_2D, &bound);
        if ((GLuint)bound == free_name) gl.BindTexture(GL_TEXTURE_2D, 0);
        gl.ActiveTexture((GLenum)active);
    }
}

TEST_F(OpenGl, APictureOfAnotherWidthIsSeenOnEveryDriver) {
    start();
    gpu_write_gp1(0x03000000); // display on
    show_red(53);
    static const auto make_texture = gl.GenTextures;
    const auto delete_texture = gl.DeleteTextures;
    gl.DeleteTextures = free_texture;
    gl.GenTextures = [](GLsizei count, GLuint* texture) {
        // The noted name is given out once, then real ones follow.
        free_name ? void(*texture = std::exchange(free_name, 0)) : make_texture(count, texture);
    };
    show_red(60);
    gl.GenTextures = make_texture, gl.DeleteTextures = delete_texture;

    active_backend->set_wide_surface(0, 0); // while a menu stands over the picture
    gl_present_last_frame();
    EXPECT_EQ(middle_of_window(), 0u);
}

// A vertex word ends at 1023; precise positions go on.
TEST_F(OpenGl, PreciseTrianglesReachAnyDistance) {
    enum { RED = 0x7C1F }; // magenta
    start();
    gp0({0xA0000000, at(0, 256), at(16, 16)});
    for (int i = 0; i < 16 * 8; i++) gpu_write_gp0(RED << 16 | RED);
    const u32 page = 16 | 2 << 7;
    const auto drawn = [&](auto draw) {
        select_surface();
        draw();
        return seen();
    };
    // Positions carry their w: x and 40 are multiplied by it and come out the same after the
    // division. 5320 with w = 2 goes in as 10640, 80, 2.
    const auto precise = [&](double x, double w) {
        const PreciseVertex v[] = {{KEY + 10, 20, 1, 0, 0, .5, .5, .5},
                                   {x * w, 40 * w, w, 15, 0, .5, .5, .5},
                                   {KEY + 10, 200, 1, 0, 15, .5, .5, .5}};
        gl_draw_precise_triangle(v, page, 0, 0, 1, -1, 0);
    };
    const auto near = drawn([&] { precise(KEY + 300, 1); });
    const auto by_packet = drawn([&] {
        gp0({0x25808080, at(KEY + 10, 20), 0, at(KEY + 300, 40), page << 16 | 15, at(KEY + 10, 200), 0xF00});
    });
    EXPECT_EQ(near, by_packet);

    const auto far = drawn([&] { precise(KEY + 5000, 2); }), behind = drawn([&] { precise(KEY + 5000, -1); });
    const auto colour = [](const std::vector<u32>& pixels, int x, int y) {
        return pixels[(size_t)(y * WIDTH + x)];
    };
    EXPECT_EQ(colour(far, WIDTH - 1, 30), 0xFFFF00FFu) << "up to the last column of the margin";
    EXPECT_NE(colour(far, MARGIN, 30), 0xFFFF00FFu);
    // With w = -1 the vertex is behind the eye, and what is in front of it runs off to the left
    // instead.
    EXPECT_NE(colour(behind, WIDTH - 1, 30), 0xFFFF00FFu);
}
