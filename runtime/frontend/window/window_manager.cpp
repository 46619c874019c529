#include "frontend/window/window_manager.h"

#include "base/x11.h"

#include <SDL3/SDL_video.h>

bool has_window_manager(SDL_Window* window) {
    return x11_has_window_manager((Display*)SDL_GetPointerProperty(
        SDL_GetWindowProperties(window), SDL_PROP_WINDOW_X11_DISPLAY_POINTER, nullptr));
}

void outlive_x11_errors() {
    if (const auto set = find_in_xlib<decltype(XSetErrorHandler)>("XSetErrorHandler"))
        set([](Display*, XErrorEvent*) { return 0; });
}
