#include "app/window_manager.h"

#include <SDL.h>
#include <SDL_syswm.h>
#include <dlfcn.h>

namespace cvf::hub {

// Of an X server, the one program that decides about windows below its root. Other kinds of desktop have
// theirs built in.
bool HasWindowManager(SDL_Window* window) {
    SDL_SysWMinfo info;
    SDL_VERSION(&info.version);
    if (!SDL_GetWindowWMInfo(window, &info) || info.subsystem != SDL_SYSWM_X11) return true;
    void* const library = dlopen("libX11.so.6", RTLD_LAZY | RTLD_NOLOAD); // SDL has loaded it
    const auto ask =
        library ? (decltype(&XGetWindowAttributes))dlsym(library, "XGetWindowAttributes") : nullptr;
    Display* const display = info.info.x11.display;
    XWindowAttributes root = {};
    return !ask || !ask(display, DefaultRootWindow(display), &root) ||
           root.all_event_masks & SubstructureRedirectMask;
}

} // namespace cvf::hub
