// Arcade cabinets may have an X server and nothing else: there nobody carries out what windows ask for.
#pragma once

struct SDL_Window;

bool has_window_manager(SDL_Window* window); // desktops other than X11's always have one
