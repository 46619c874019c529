// What it takes to show a frame that the software renderer has drawn: out of VRAM, and into a window without
// a graphics card. Run it in callgrind for instructions.
#include "figures.h"

#include "frontend/start/video_setup.h"
#include "frontend/window/host_window.h"
#include "frontend/window/picture.h"
#include "frontend/window/presentation.h"
#include "gpu/display.h"
#include "gpu/gpu.h"
#include "gpu/renderer_backend.h"
#include "processor/game_entry.h"

#include <SDL3/SDL.h>

#include <cstdlib>
#include <string>

static void measure(int scale) {
    active_backend->set_internal_scale(scale);
    video.internal_scale = scale;
    gpu_init();
    for (const u32 word : {0x08000001u, 0x06C00200u, 0x07040010u, 0x03000000u}) gpu_write_gp1(word);
    // Sets the drawing area to 320 by 240 and draws one shaded triangle over half of it: red at
    // the top left, green at the top right, blue at the bottom left.
    for (const u32 word :
         {0xE3000000u, 0xE4000000u | 239 << 10 | 319, 0x300000F8u, 0u, 0xF800u, 319u, 0xF80000u, 239u << 16})
        gpu_write_gp0(word);
    DisplayGeometry display;
    get_display_geometry(&display);
    std::vector<u32> pixels;
    const std::string name = "_" + std::to_string(scale) + "x";
    const double read = best_seconds(50, [&] { read_picture(display, pixels); });
    print_figure(("picture.read" + name).c_str(), read * 1e3, "ms");
    sdl_window = SDL_CreateWindow("bench", 320 * scale, 240 * scale, 0);
    if (!sw_presenter_ensure()) exit(1);
    print_figure(("picture.show" + name).c_str(), best_seconds(50, present_frame) * 1e3, "ms");
    // The presenter goes before the window that it draws to.
    close_software_presenter();
    SDL_DestroyWindow(sdl_window);
    sdl_window = nullptr;
}

int main() {
    // SDL chooses its video driver in SDL_Init, so this must come before; the dummy driver needs
    // no screen.
    setenv("SDL_VIDEO_DRIVER", "dummy", 1);
    if (!SDL_Init(SDL_INIT_VIDEO)) return 1;
    active_backend = &software_backend;
    set_game_entry_reached(1);
    for (const int scale : {1, 3}) measure(scale);
    SDL_Quit();
    return 0;
}
