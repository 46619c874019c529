// The game's window, from SDL's start to its end.
#pragma once

#include "base/types.h"

#include <SDL3/SDL_video.h>

struct SDL_Renderer;

extern SDL_Window* sdl_window;     // null when headless
extern SDL_Renderer* sdl_renderer; // of the software present path

struct DisplayInfo {
    i32 internal_resolution, reference_lines;                   // as in VideoChoices
    i32 internal_scale;                                         // as asked for
    i32 high_density;                                           // the window has more pixels than units
    i32 window_width, window_height, pixel_width, pixel_height; // 0 without a window
};
DisplayInfo host_get_display_info();

// Not minimised, covered or on another workspace, as far as the desktop tells.
bool window_is_visible();

// Writes what is unsaved, tells the player when that fails, and releases every host resource. The program
// ends right after it, with this status.
int runtime_shutdown();
