// Arcade cabinets may have an X server and nothing else: there nobody carries out what windows ask for.
#pragma once

struct SDL_Window;

bool has_window_manager(SDL_Window* window); // desktops other than X11's always have one

// Xlib ends the program after any failed request, for instance one about a frame that the desktop has just
// taken away from the window.
void outlive_x11_errors();
