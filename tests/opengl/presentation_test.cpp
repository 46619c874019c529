// What stands in the window: shapes, filters against ffmpeg's, blends by the clock, colours of a television.
#include "base/screenshots.h"
#include "gpu/crt_colours.h"
#include "gpu/display.h"
#include "gpu/display_aspect.h"
#include "gpu/opengl/blending.h"
#include "gpu/opengl/present_probe.h"
#include "gpu/opengl/present_settings.h"
#include "gpu/opengl/presentation.h"
#include "gpu/opengl/render_passes.h"
#include "gpu/opengl/state.h"
#include "gpu/opengl/upscalers.h"
#include "opengl/opengl_fixture.h"
#include "support/files.h"

#include <algorithm>
#include <cmath>
#include <filesystem>
#include <vector>

// Presents pictures from VRAM or from memory and checks what reached the window, how often, and
// when. The host's swap hands its pixels to the static window and then calls swapped, where a test
// collects values or lets time pass. Time is the static clock: it moves only when a test moves it
// or the pipeline waits. open() has to come before the first picture, since the host takes the
// window's size from there. The clock runs on from test to test, so tests compare differences.
struct Pixels {
    int width, height;
    std::vector<u32> at; // 0xAARRGGBB from the top
    u32 pixel(int x, int y) const { return at[(size_t)(y * width + x)] & 0xFFFFFF; }
};

// The window as it stood at the last swap. Its size is what a test says: the surface behind it is larger.
static Pixels window;

// The size comes from open() or the swap before, so it carries over from swap to swap.
static Pixels read_window() {
    Pixels pixels{window.width, window.height, {}};
    const size_t row = (size_t)pixels.width;
    std::vector<u32> upside_down(row * (size_t)pixels.height);
    gl_read_from(0);
    gl.ReadPixels(0, 0, pixels.width, pixels.height, GL_BGRA, GL_UNSIGNED_BYTE, upside_down.data());
    // OpenGL's first row is the lowest, so rows are copied from the last to the first: of 480, row
    // 479 comes first.
    for (size_t y = (size_t)pixels.height; y--;)
        pixels.at.insert(pixels.at.end(), &upside_down[y * row], &upside_down[y * row] + row);
    return pixels;
}

struct Presentation : OpenGl {
    // The host's lambdas capture nothing, so what they use has to be static.
    static inline double clock = 100;
    static inline void (*swapped)();

    static void SetUpTestSuite() {
        if (!opengl_window) make_opengl_context(1000, 1000);
    }
    Presentation() {
        gl_present_settings = {};
        display_aspect_reset();
        swapped = nullptr;
        host.swap = [] {
            window = read_window();
            if (swapped) swapped();
        };
        host.window_size = [](i32* width, i32* height) { *width = window.width, *height = window.height; };
        host.seconds = [] { return clock; };
        // A time already past leaves the clock alone: it never runs backwards.
        host.wait_until = [](double time) { clock = std::max(clock, time); };
    }
    void open(int width, int height, int scale = 1) {
        window = {width, height, {}};
        start(scale);
        gpu_write_gp1(0x03000000); // display on
        gpu_write_gp1(0x08000001); // 320 x 240
    }
    static void show(int fit43 = 0) { gl_present_display(0, 0, 320, 240, 0, fit43); }
};

// right and bottom are the first column and row past the picture. At 4:3 it is 640 wide in a
// window of 960 x 480, which leaves (960 - 640) / 2 = 160 on each side: columns 160 to 799.
struct Shape {
    int width, height;
    void (*settings)();
    int fit43;
    int left, top, right, bottom; // of the picture
};

TEST_F(Presentation, FitsThePictureIntoTheWindow) {
    const auto plain = [] {};
    // With fit43 the picture keeps 4:3 although stretching or 16:9 is set: in 960 x 540 it is 720
    // wide, between bars of 120. Only the last case, a static screen with fmv fill on, fills the
    // window all the same.
    const Shape shapes[] = {
        {640, 480, plain, 0, 0, 0, 640, 480},
        {960, 480, plain, 0, 160, 0, 800, 480},
        {640, 600, plain, 0, 0, 60, 640, 540},
        {960, 480, [] { gl_set_stretch(true); }, 0, 0, 0, 960, 480},
        {960, 480, [] { gl_set_stretch(true); }, 1, 160, 0, 800, 480},
        {960, 540, [] { gl_set_display_aspect(16, 9); }, 0, 0, 0, 960, 540},
        {960, 540, [] { gl_set_display_aspect(16, 9); }, 1, 120, 0, 840, 540},
        {960, 540, [] { gl_set_fmv_fill(true), gl_set_static_screen_flag(1); }, 1, 0, 0, 960, 540},
    };
    for (const Shape& shape : shapes) {
        gl_present_settings = {};
        display_aspect_reset();
        gl_set_static_screen_flag(0);
        open(shape.width, shape.height);
        shape.settings();
        gp0({0x600000FF, at(0, 0), at(320, 240)});
        show(shape.fit43);
        SCOPED_TRACE(testing::Message() << shape.width << "x" << shape.height << ", fit43 " << shape.fit43);
        ASSERT_EQ(window.width, shape.width);
        const int row = shape.height / 2, column = shape.width / 2;
        EXPECT_EQ(window.pixel(shape.left, row), 0xFF0000u);
        EXPECT_EQ(window.pixel(shape.right - 1, row), 0xFF0000u);
        EXPECT_EQ(window.pixel(column, shape.top), 0xFF0000u);
        EXPECT_EQ(window.pixel(column, shape.bottom - 1), 0xFF0000u);
        // Without a bar there is no pixel outside: left - 1 would be -1 and land in the row above.
        if (shape.left) {
            EXPECT_EQ(window.pixel(shape.left - 1, row), 0u);
        }
        if (shape.top) {
            EXPECT_EQ(window.pixel(column, shape.top - 1), 0u);
        }
    }
    gl_set_static_screen_flag(0);
}

TEST_F(Presentation, ShowsAStillPictureOnceAndStillTakesScreenshots) {
    open(640, 480);
    show();
    const u64 before = gl_present_count;
    show();
    // Nothing was drawn or set in between, so the second show isn't counted. Below, each change
    // brings just one more picture.
    EXPECT_EQ(gl_present_count, before);
    gp0({0x6000FF00, at(10, 10), at(4, 4)});
    show();
    EXPECT_EQ(gl_present_count, before + 1);
    gl_set_gamma(2);
    show();
    EXPECT_EQ(gl_present_count, before + 2);
    gl_set_display_aspect(16, 9);
    show();
    EXPECT_EQ(gl_present_count, before + 3);
    const auto path = std::filesystem::path(OUT_FOLDER) / "still_picture.png";
    std::filesystem::remove(path);
    // Taken before the request, so that even a file written at once changes it and ends the wait.
    const u32 completed = screenshot_completed_count();
    ASSERT_TRUE(screenshot_request(path.c_str()));
    show();
    while (screenshot_completed_count() == completed) SDL_Delay(1); // it is written beside the game
    EXPECT_EQ(screenshot_last_result(), 1u);
    EXPECT_TRUE(std::filesystem::exists(path));
}

// The display may start anywhere: what runs over VRAM's edges goes on at the opposite ones.
TEST_F(Presentation, ADisplayOverTheEdgesOfVramGoesRound) {
    open(320, 240, 2);
    // Blocks of 16 x 16 pixels in one value, 31 more for each block to the right and 997 more for
    // each row of blocks, so a picture shifted by a block differs.
    for (u32 i = 0; i < VRAM_WIDTH * VRAM_HEIGHT; i++)
        gpu_vram[i] = (u16)(i / 16 % 64 * 31 + i / 16384 * 997) & 0x7FFF;
    // The pattern went straight into gpu_vram, past the GPU's commands, so the renderer has to
    // fetch it.
    gl_reload_vram();
    // 900 + 320 runs 196 columns over the right edge, 400 + 240 runs 128 rows over the lower one,
    // and 1023, 511 has only its first pixel before both.
    const int starts[][2] = {{0, 0}, {900, 100}, {100, 400}, {1000, 300}, {1023, 511}};
    for (const auto& [x, y] : starts) {
        gl_present_display(x, y, 320, 240, 0, 0);
        int wrong = 0;
        for (int row = 0; row < 240; row++)
            for (int column = 0; column < 320; column++) {
                const u32 word = gpu_vram[(y + row) % VRAM_HEIGHT * VRAM_WIDTH + (x + column) % VRAM_WIDTH];
                u32 wanted = (word & 31) << 19 | (word & 0x3E0) << 6 | (word & 0x7C00) >> 7;
                // The top three of each channel's five bits go into its empty low bits: 31 gives
                // 248 + 7 = 255, 16 gives 128 + 4 = 132.
                wanted |= wanted >> 5 & 0x070707; // full white for the console's white
                wrong += window.pixel(column, row) != wanted;
            }
        EXPECT_EQ(wrong, 0) << x << " " << y;
    }
}

// Otherwise only a timer would keep the beat between them.
TEST_F(Presentation, EachFrameIsShownWhileTheDisplayPacesThem) {
    open(640, 480);
    show();
    // Now an unchanged picture is presented too: 60 shows make 60 presents, where a still picture
    // would otherwise make none.
    gl_present_settings.paced_by_display = true;
    const u64 before = gl_present_count;
    for (int i = 0; i < 60; i++) show();
    EXPECT_EQ(gl_present_count, before + 60);
}

TEST_F(Presentation, ColoursOfATelevisionAreTheSoftwareRenderersOwn) {
    open(640, 480);
    gpu_set_screen_filter(CRT_COMPOSITE);
    gp0({0xA0000000, 0, at(32, 32)});
    // Each word brings two pixels, the low half first: i = 1 makes pixel 2 0x0843 and pixel 3
    // 0x0061.
    for (u32 i = 0; i < 512; i++) gpu_write_gp0(i * 0x00210843 | 0x00400000);
    show();
    const CrtColorParams params{CRT_COMPOSITE, -1.0, 0};
    CrtColorTable* table = crt_color_table_build(&params);
    // Steps of 7 reach all 32 columns. The window is twice the picture's size: i = 35 is column 3
    // of row 1, seen at 6, 2.
    for (int i = 0; i < 1024; i += 7) {
        u8 r, g, b;
        crt_color_table_lookup(table, gpu_vram[i / 32 * VRAM_WIDTH + i % 32], &r, &g, &b);
        EXPECT_EQ(window.pixel(i % 32 * 2, i / 32 * 2), (u32)r << 16 | (u32)g << 8 | b) << i;
    }
    crt_color_table_free(table);
    gpu_set_screen_filter(CRT_RAW);
}

// A picture with edges in all directions, and what ffmpeg makes of it at another size.
static Pixels drawing(int width, int height) {
    Pixels picture{width, height, {}};
    for (int y = 0; y < height; y++)
        for (int x = 0; x < width; x++) {
            // Both are fractions of the size, 0 in the middle, so the same shapes come out at any
            // size: twelve rays within a ring, and green growing from 70 to nearly 170.
            const float u = (float)x / (float)width - 0.5f, v = (float)y / (float)height - 0.5f;
            const float rays = std::sin(12 * std::atan2(v, u)), ring = std::hypot(u, v);
            const bool inside = ring < 0.42f && ring > 0.05f && rays > 0;
            const u32 red = inside ? 220 : 40, green = (u32)(120 + 100 * u), blue = ring < 0.3f ? 60 : 180;
            picture.at.push_back(0xFF000000 | red << 16 | green << 8 | blue);
        }
    return picture;
}

static Pixels scaled_by_ffmpeg(const Pixels& from, int width, int height, const char* how) {
    const std::string name = testing::UnitTest::GetInstance()->current_test_info()->name();
    const std::string in = OUT_FOLDER "/" + name + "_in.raw", out = OUT_FOLDER "/" + name + "_out.raw";
    write_file(in, std::string((const char*)from.at.data(), from.at.size() * 4));
    // The picture becomes planar RGB before the filter, so it isn't scaled as luma and chroma.
    const std::string command = "ffmpeg -loglevel error -y -f rawvideo -pix_fmt bgra -video_size " +
                                std::to_string(from.width) + "x" + std::to_string(from.height) + " -i " + in +
                                " -vf format=gbrp," + how + ",format=bgra -f rawvideo -pix_fmt bgra " + out;
    EXPECT_EQ(std::system(command.c_str()), 0);
    const std::string bytes = read_file(out);
    Pixels to{width, height, std::vector<u32>((size_t)(width * height))};
    // Output that is too short leaves the remaining pixels 0, which shows up as a difference, and
    // nothing is read past its end.
    std::copy_n(bytes.data(), std::min(bytes.size(), to.at.size() * 4), (char*)to.at.data());
    return to;
}

// Root of the mean square difference of the colours, without the outermost pixels.
static double difference(const Pixels& a, const Pixels& b) {
    // Both pictures need the same size, larger than 16 each way, or nothing is left to average.
    // Pixels 3 apart in one channel only give the root of 9 / 3, about 1.7.
    double sum = 0;
    int count = 0;
    for (int y = 8; y < a.height - 8; y++)
        for (int x = 8; x < a.width - 8; x++)
            for (const int shift : {0, 8, 16}) {
                const double step =
                    (double)(a.pixel(x, y) >> shift & 255) - (double)(b.pixel(x, y) >> shift & 255);
                sum += step * step;
                count++;
            }
    return std::sqrt(sum / count);
}

TEST_F(Presentation, FiltersAgreeWithFfmpegs) {
    open(640, 480);
    const Pixels small = drawing(320, 240), large = drawing(1280, 960);
    // The one filter setting serves both ways: enlarging matches a Catmull-Rom bicubic (0 and
    // 0.5), shrinking to half matches the mean over the area.
    gl_set_present_filter(3);
    gl_present_rgba(small.at.data(), 320, 240, 1, 0, 0);
    EXPECT_LT(difference(window,
                         scaled_by_ffmpeg(small, 640, 480, "zscale=640:480:f=bicubic:param_a=0:param_b=0.5")),
              1.5);
    gl_present_rgba(large.at.data(), 1280, 960, 1, 0, 0);
    EXPECT_LT(difference(window, scaled_by_ffmpeg(large, 640, 480, "scale=640:480:flags=area")), 1.5);
}

// Keeps the top five bits of each channel, red lowest as VRAM has it: 220 becomes 27, which the
// window shows as 222.
static u32 word_of(u32 argb) { return (argb >> 19 & 31) | (argb >> 11 & 31) << 5 | (argb >> 3 & 31) << 10; }

// Of a picture made smaller, an upscaler brings back more than plain filtering does.
TEST_F(Presentation, UpscalersComeCloserToTheOriginal) {
    open(640, 480);
    const Pixels original = drawing(640, 480),
                 small = scaled_by_ffmpeg(original, 320, 240, "scale=320:240:flags=area");
    // The plain filter works on the full colours, while the upscalers start from VRAM's 15 bits
    // and still have to be 5 % closer.
    const double bilinear =
        difference(scaled_by_ffmpeg(small, 640, 480, "scale=640:480:flags=bilinear"), original);
    gp0({0xA0000000, 0, at(320, 240)});
    for (size_t i = 0; i < small.at.size(); i += 2)
        gpu_write_gp0(word_of(small.at[i]) | word_of(small.at[i + 1]) << 16);
    for (const int kind : {1, 2}) {
        gl_set_upscaler(kind, 0.5f);
        show();
        const double error = difference(window, original);
        std::printf("upscaler %d: error %.2f, bilinear %.2f\n", kind, error, bilinear);
        EXPECT_LT(error, 0.95 * bilinear) << kind;
    }
    // The second one looks no further than twice the size; then the picture is scaled plainly.
    GLuint ignored;
    ASSERT_TRUE(gl_upscaler_input(320, 240, &ignored));
    EXPECT_EQ(gl_run_upscaler(2, 320, 240, 1280, 960, 0.5f), 0u);
    EXPECT_NE(gl_run_upscaler(1, 320, 240, 1280, 960, 0.5f), 0u);
}

// At 144 refreshes and 60 frames a second each frame gets two or three pictures, the newer
// frame ever stronger.
TEST_F(Presentation, BlendsFramesByTheClock) {
    open(320, 240);
    gl_configure_frame_blending(1, 0, 144, 0, 60);
    static std::vector<double> weights;
    swapped = [] { weights.push_back((window.pixel(160, 120) >> 16) / 255.0); };
    for (const u32 colour : {0x000000u, 0xF8F8F8u}) {
        weights.clear();
        gp0({0x60000000 | colour, at(0, 0), at(320, 240)});
        clock += 0.002; // the game's own work
        const double start = clock;
        show();
        // With the 2 ms of work counted in, the show takes 14.7 ms, without it 16.7 ms; the
        // tolerance of 2.5 ms takes both.
        EXPECT_NEAR(clock - start, 1 / 60.0, 0.0025);
    }
    ASSERT_GE(weights.size(), 2u);
    ASSERT_LE(weights.size(), 3u);
    // A refresh is 60 / 144 = 0.417 of a frame, and the weight grows by that from picture to
    // picture.
    for (size_t i = 1; i < weights.size(); i++) EXPECT_NEAR(weights[i] - weights[i - 1], 60 / 144.0, 0.01);
    EXPECT_LE(weights.back(), 1);

    swapped = [] { clock += 0.02; }; // pictures that take longer than a frame don't hold the game up further
    for (int frame = 0; frame < 5; frame++) {
        const u64 shown = gl_present_count;
        show();
        EXPECT_EQ(gl_present_count, shown + 1);
    }
    // The hook would move the clock and break the comparison with before.
    swapped = nullptr;

    gl_set_static_screen(1); // also while the game is hurried through: one picture a frame, without waiting
    const double before = clock;
    const u64 count = gl_present_count;
    gp0({0x600000FF, at(0, 0), at(320, 240)});
    show();
    EXPECT_EQ(clock, before);
    EXPECT_EQ(gl_present_count, count + 1);
    gl_set_static_screen(0);
    gl_configure_frame_blending(0, 0, 144, 0, 60);
}

// Blue, green and red pictures that a game draws between a black frame and the next one.
TEST_F(Presentation, PicturesThatTheGameDrawsBetweenItsFramesTakeThePlaceOfBlends) {
    open(320, 240);
    gl_configure_frame_blending(1, BLEND_HOLD, 240, 0, 60);
    gl_set_flip_aware_blending(1);
    EXPECT_EQ(gl_prepare_render_passes(4), nullptr) << "no frame tells the size yet";
    swapped = [] { clock += 0.001; }; // what it takes to show a picture
    show();
    const std::string folder = std::filesystem::path(OUT_FOLDER) / "render_passes";
    std::filesystem::remove_all(folder);
    std::filesystem::create_directory(folder);
    EXPECT_EQ(gl_set_blend_dump(folder.c_str(), 1), 1);

    // Fills four pictures and marks them valid last, when they are complete. Their positions, 0,
    // 16384, 32768 and 49152, lie a quarter of 0x10000 apart; display_x tells which display they
    // belong to.
    const auto hand_over = [](i32 display_x) {
        GlRenderPasses* const passes = gl_prepare_render_passes(4);
        ASSERT_TRUE(passes);
        for (u32 i = 0; i < 4; i++) {
            passes->positions[i] = i * 0x4000;
            gl_draw_to(passes->pictures[i].framebuffer, {0, 0, 320, 240});
            // A clear obeys the scissor, which may still be that of an earlier draw.
            gl_clip_nothing();
            gl.ClearColor(i == 3, i == 2, i == 1, 1);
            gl.Clear(GL_COLOR_BUFFER_BIT);
        }
        passes->display_x = display_x, passes->display_y = 0;
        passes->valid = true;
    };
    static std::vector<u32> seen;
    swapped = [] { seen.push_back(window.pixel(160, 120)), clock += 0.001; };
    const auto next_frame = [] {
        seen.clear();
        gp0({0x60F8F8F8, at(0, 0), at(320, 240)});
        show();
    };
    hand_over(0);
    next_frame();
    ASSERT_GE(seen.size(), 3u);
    EXPECT_EQ(seen.back() & 0xFF0000, 0xFF0000u) << "the last pass";
    EXPECT_NE(seen[0], seen[1]);
    EXPECT_EQ(gl_render_pass_stats.flips, 1u);
    EXPECT_EQ(gl_render_pass_stats.presents, seen.size());
    EXPECT_EQ(gl_render_pass_stats.passes, 4u);
    EXPECT_NEAR(gl_blending_stats.present_us, 1000, 1);
    const GlFrameBlendingStatus status = gl_frame_blending_status();
    EXPECT_TRUE(status.enabled && !status.static_screen);
    EXPECT_EQ(status.captured, 2);
    EXPECT_EQ(status.host_hz, 240);
    // The name ends with the pass and its position: 3 * 0x4000 = 49152.
    EXPECT_TRUE(std::filesystem::exists(folder + "/g000_03_a49152.png"));
    u64 bytes;
    EXPECT_EQ(gl_render_pass_memory(&bytes), 4u);
    EXPECT_EQ(bytes, 4u * 4 * 320 * 240);

    hand_over(320); // of another picture than the one that comes
    next_frame();
    // The frames before and after are both white, so their blend is too. The black, green and red
    // passes have no blue, so any of them shown here would fail.
    for (const u32 pixel : seen) EXPECT_GE(pixel & 0xFF, 248u);
    EXPECT_EQ(gl_render_pass_stats.flips, 1u);
    EXPECT_EQ(gl_render_pass_stats.dropped, 1u);
    gl_set_render_pass_refuse(1);
    EXPECT_EQ(gl_prepare_render_passes(1), nullptr);
    gl_set_render_pass_refuse(0);
    gl_set_flip_aware_blending(0);
    gl_configure_frame_blending(0, 0, 240, 0, 60);
}

TEST_F(Presentation, CanBeProbed) {
    setenv("PSX_GL_PRESENT_PROBE", "1", 1);
    open(640, 480);
    gp0({0x600000F8, at(0, 0), at(320, 240)}); // red
    show();
    gl_present_black();
    PresentProbe picture, black;
    const u64 count = gl_present_probe_count();
    ASSERT_TRUE(gl_present_probe_at(count - 2, &picture) && gl_present_probe_at(count - 1, &black));
    EXPECT_FALSE(gl_present_probe_at(count, &black));
    EXPECT_EQ(picture.kind, PRESENT_DISPLAY);
    EXPECT_EQ(picture.source, (GlRect{0, 0, 320, 240}));
    EXPECT_EQ(picture.target, (GlRect{0, 0, 640, 480}));
    EXPECT_EQ(picture.error, 0);
    EXPECT_TRUE(picture.drawn_known);
    // The window spreads five bits over the full range, 31 to 255, while drawn has the plain 31 *
    // 8 = 248.
    EXPECT_GE(picture.shown[0], 248);
    EXPECT_EQ(picture.drawn[0], 248);
    EXPECT_EQ(picture.shown[2], 0);
    EXPECT_EQ(black.kind, PRESENT_BLACK);
}
