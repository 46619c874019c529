// The game's window, from SDL's start to its end.
#pragma once

#include "base/types.h"

#include <SDL3/SDL_video.h>

struct SDL_Renderer;

enum WindowMode { WINDOW_WINDOWED, WINDOW_BORDERLESS, WINDOW_FULLSCREEN };

extern SDL_Window* sdl_window;     // null when headless
extern SDL_Renderer* sdl_renderer; // of the software present path

struct WindowSize {
    i32 width, height;
};
// The first size, from the wanted width (0 = free) and the usable part of the display (0 = unknown).
WindowSize first_window_size(i32 wanted_width, i32 aspect_num, i32 aspect_den, i32 usable_width,
                             i32 usable_height);

struct DisplayInfo {
    i32 internal_resolution, reference_lines;                   // as in VideoChoices
    i32 internal_scale;                                         // as asked for
    i32 high_density;                                           // the window has more pixels than units
    i32 window_width, window_height, pixel_width, pixel_height; // 0 without a window
};
DisplayInfo host_get_display_info();

// Not minimised, covered or on another workspace, as far as the desktop tells.
bool window_is_visible();

int window_set_mode(SDL_Window* window, u32 mode); // 0, or -1 when the display refuses
u32 current_window_mode(SDL_Window* window);       // WindowMode
void arrange_window_step();                        // once a frame
void follow_window_mode(SDL_Window* window);       // the cursor is for windows only

// Writes what is unsaved, tells the player when that fails, and releases every host resource. The program
// ends right after it, with this status.
int runtime_shutdown();
