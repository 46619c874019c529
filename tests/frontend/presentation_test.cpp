// From VRAM to the window: what a screenshot shows is what stood in the window.
#include "frontend/presentation.h"

#include "base/screenshots.h"
#include "frontend/host_window.h"
#include "frontend/picture.h"
#include "frontend/video_setup.h"
#include "gpu/display.h"
#include "gpu/display_aspect.h"
#include "gpu/gpu.h"
#include "gpu/renderer_backend.h"
#include "processor/game_entry.h"
#include "processor/later_services.h"
#include "support/temp_folder.h"

#include <SDL3/SDL.h>
#include <gtest/gtest.h>

static i32 margin; // columns that the game is drawn wider on each side
extern "C" i32 __wrap_widescreen_margin() { return margin; }

class Presentation : public testing::Test {
  protected:
    TempFolder folder;

    Presentation() {
        setenv("SDL_VIDEO_DRIVER", "dummy", 1);
        EXPECT_TRUE(SDL_Init(SDL_INIT_VIDEO));
        active_backend = &software_backend;
        gpu_init();
        for (const u32 word : {0x08000001u, 0x06C00200u, 0x07040010u, 0x03000000u}) gpu_write_gp1(word);
        while (gpu_colour24_hold_tick()) {
        }
        set_game_entry_reached(1);
        display_aspect_reset();
    }
    ~Presentation() override {
        close_software_presenter();
        SDL_DestroyWindow(sdl_window);
        sdl_window = nullptr;
        SDL_Quit();
    }

    void open_window(int width, int height) {
        sdl_window = SDL_CreateWindow("test", width, height, 0);
        ASSERT_TRUE(sw_presenter_ensure());
    }

    // The colour at a place of the shown window, read back from the screenshot's uncompressed file.
    std::string shot;
    u32 window_pixel(u32 x, u32 y, u32 width) {
        const std::string path = folder.path / "shot.png";
        if (shot.empty()) {
            const u32 served = screenshot_completed_count();
            EXPECT_TRUE(screenshot_request(path.c_str()));
            present_frame();
            EXPECT_EQ(screenshot_completed_count(), served + 1);
            EXPECT_EQ(screenshot_last_result(), 1u);
            shot = read_file(path);
            EXPECT_EQ((u32)(u8)shot[18] << 8 | (u8)shot[19], width);
            shot.erase(0, 33 + 8 + 2); // signature, header, the data chunk's head, the stream's head
            std::string rows;
            for (size_t at = 0, last = 0; !last && at + 5 < shot.size();) {
                last = (u8)shot[at];
                const size_t length = (u8)shot[at + 1] | (size_t)(u8)shot[at + 2] << 8;
                rows += shot.substr(at + 5, length);
                at += 5 + length;
            }
            shot = rows;
        }
        const size_t at = y * (1 + 3 * width) + 1 + 3 * x;
        return (u32)(u8)shot[at] << 16 | (u32)(u8)shot[at + 1] << 8 | (u8)shot[at + 2];
    }
};

TEST_F(Presentation, ScreenshotShowsTheWindow) {
    open_window(640, 480);
    gpu_write_gp0(0x020000F8); // red
    gpu_write_gp0(0);
    gpu_write_gp0(240 << 16 | 160);
    EXPECT_EQ(window_pixel(100, 100, 640), 0xF80000u);
    EXPECT_EQ(window_pixel(500, 100, 640), 0u);
}

TEST_F(Presentation, WiderPictureFillsTheWindow) {
    open_window(852, 480);
    widescreen_follow_game();
    host_apply_display_aspect(16, 9, 0);
    follow_display_aspect();
    widescreen_follow_game();
    EXPECT_EQ(widescreen_mode, 2);
    margin = 53;
    active_backend->set_wide_surface(426, 53);
    active_backend->select_wide_surface(0);
    active_backend->fill_wide_rows(0, 0, 512, 0x7C00); // blue
    EXPECT_EQ(window_pixel(5, 240, 852), 0x0000FFu);
    EXPECT_EQ(window_pixel(846, 240, 852), 0x0000FFu);
    // Without a wide surface the same game stands as a 4:3 picture between black bars.
    active_backend->set_wide_surface(0, 0);
    gpu_write_gp0(0x0200F800);
    gpu_write_gp0(0);
    gpu_write_gp0(240 << 16 | 320);
    shot.clear();
    EXPECT_EQ(window_pixel(5, 240, 852), 0u);
    EXPECT_EQ(window_pixel(427, 240, 852), 0x00F800u);
    margin = 0;
}

TEST_F(Presentation, MoviesNeverReadPastTheirRow) {
    std::vector<u32> pixels;
    for (const i32 width : {4, 8, 320}) {
        video.depth24_trailing_margin = 600;
        const DisplayGeometry movie = {1023, 500, width, 240, 240, 0, 0, 0, 1, 0};
        const Picture picture = read_picture(movie, pixels);
        EXPECT_TRUE(picture.movie && picture.pillarboxed);
        EXPECT_EQ(pixels[0], 0xFF000000u);
    }
    video.depth24_trailing_margin = 8;
}
