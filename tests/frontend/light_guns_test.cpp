// Light guns from mouse and sticks to the controller port's answer.
#include "base/crosshair.h"
#include "base/host_clock.h"
#include "frontend/input/gamepads.h"
#include "frontend/input/light_guns.h"
#include "frontend/input/pad_capture.h"
#include "frontend/input/pad_slots.h"
#include "frontend/start/startup.h"
#include "frontend/window/host_window.h"
#include "frontend/window/presentation.h"
#include "gpu/gpu.h"
#include "gpu/renderer_backend.h"
#include "ports/pads.h"
#include "ports/port_talk.h"
#include "support/virtual_pad.h"

struct LightGuns : testing::Test {
    static inline u32 now = 5000;
    Startup startup = {};

    LightGuns() {
        setenv("SDL_VIDEO_DRIVER", "dummy", 1);
        EXPECT_TRUE(SDL_Init(SDL_INIT_VIDEO | SDL_INIT_GAMEPAD));
        host_ticks = [] { return now; };
        active_backend = &software_backend;
        gpu_init();
        for (const u32 word : {0x08000001u, 0x06C00200u, 0x07040010u, 0x03000000u}) gpu_write_gp1(word);
        sdl_window = SDL_CreateWindow("test", 640, 480, 0);
        while (!present_frame()) {
        }
        sio_reset();
        startup.game.runtime.guncon_ports = {1, 2};
        configure_light_guns(startup);
        connect_pads(false);
        connect_light_guns();
    }
    ~LightGuns() override {
        host_pads_close();
        close_software_presenter();
        SDL_DestroyWindow(sdl_window);
        sdl_window = nullptr;
        SDL_Quit();
    }
    // Type, buttons, X and Y as the game reads them.
    static std::string answer(u32 port) {
        pad_capture_frame();
        return transcript(port, {0x01, 0x42, 0, 0, 0, 0, 0, 0, 0}).substr(3);
    }
};

TEST_F(LightGuns, MouseAimsFromThePictureOnly) {
    EXPECT_EQ(answer(0), "63 5A FF FF 4C 00 10 00.") << "clock 76 of line 16: the corner";
    SDL_WarpMouseInWindow(sdl_window, 320, 240);
    SDL_PumpEvents();
    EXPECT_EQ(answer(0), "63 5A FF FF 0B 01 88 00.") << "clock 267 of line 136";
    float x, y;
    EXPECT_FALSE(crosshair_get(0, &x, &y)) << "the mouse cursor shows it";
    SDL_HideCursor();
    answer(0);
    EXPECT_TRUE(crosshair_get(0, &x, &y));
    SDL_ShowCursor();
    EXPECT_FALSE(pad_is_connected(1)) << "no gamepad for a second gun";
}

TEST_F(LightGuns, SticksAimAndEachGunHasItsGamepad) {
    VirtualPad first(1), second(2);
    pad_open_gamepads();
    answer(0);
    second.press(SDL_GAMEPAD_BUTTON_SOUTH);
    EXPECT_EQ(answer(0).substr(0, 11), "63 5A FF FF");
    EXPECT_EQ(answer(1), "63 5A FF DF 0B 01 88 00.");
    second.press(SDL_GAMEPAD_BUTTON_SOUTH, false);
    second.press(SDL_GAMEPAD_BUTTON_EAST);
    EXPECT_EQ(answer(1), "63 5A FF DF 01 00 0A 00.") << "a shot past the screen reloads";
    second.press(SDL_GAMEPAD_BUTTON_EAST, false);

    first.move(SDL_GAMEPAD_AXIS_LEFTY, 32767);
    now += 1000; // however long a frame took, the aim moves 50 ms
    float x = 0, y = 0;
    answer(0);
    ASSERT_TRUE(crosshair_get(0, &x, &y));
    EXPECT_FLOAT_EQ(x, 0.5f);
    EXPECT_NEAR(y, 0.5f + 1.4f * 0.05f, 1e-4);
    for (int frame = 0; frame < 100; frame++, now += 16) answer(0);
    crosshair_get(0, &x, &y);
    EXPECT_FLOAT_EQ(y, 0.999f);
    second.unplug();
    pad_open_gamepads();
    answer(1);
    EXPECT_FALSE(pad_is_connected(1));
}
