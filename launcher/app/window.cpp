#include "app/window.h"

#include "app/window_manager.h"
#include "dash/textures.h"

#include <SDL.h>
#include <algorithm>
#include <cstdio>
#include <cstring>

namespace cvf::hub {

static const SDL_Rect unknown_display = {0, 0, 1600, 900};

static SDL_Rect UsableArea(int display) {
    SDL_Rect area = unknown_display;
    SDL_GetDisplayUsableBounds(display, &area);
    return area;
}

static SDL_Rect FreeStanding(int display) {
    const SDL_Rect area = UsableArea(display);
    const int width = std::min(area.w * 9 / 10, 1440), height = std::min(area.h * 9 / 10, 860);
    return {area.x + (area.w - width) / 2, area.y + (area.h - height) / 2, width, height};
}

bool IsWindowFullscreen(SDL_Window* window) { return SDL_GetWindowFlags(window) & SDL_WINDOW_BORDERLESS; }

static SDL_Rect WholeDisplay(int display) {
    SDL_Rect area = unknown_display;
    SDL_GetDisplayBounds(display, &area);
    return area;
}

// SDL places a window by the borders that it last heard of.
static void WaitForBorders(SDL_Window* window, bool wanted) {
    for (int tries = 0; tries < 50; tries++) {
        int top = 0;
        SDL_PumpEvents();
        if (SDL_GetWindowBordersSize(window, &top, nullptr, nullptr, nullptr) != 0 || (top > 0) == wanted)
            return;
        SDL_Delay(2);
    }
}

void SetWindowFullscreen(SDL_Window* window, bool on) {
    const int display = std::max(SDL_GetWindowDisplayIndex(window), 0);
    const SDL_Rect place = on ? WholeDisplay(display) : FreeStanding(display);
    SDL_SetWindowBordered(window, on ? SDL_FALSE : SDL_TRUE);
    WaitForBorders(window, !on);
    SDL_SetWindowResizable(window, on ? SDL_FALSE : SDL_TRUE);
    SDL_SetWindowSize(window, place.w, place.h);
    SDL_SetWindowPosition(window, place.x, place.y);
}

void BringToFront(SDL_Window* window) {
    SDL_RestoreWindow(window);
    SDL_RaiseWindow(window);
    if (!HasWindowManager(window)) SDL_SetWindowInputFocus(window);
}

static void Tell(const WindowChoice& choice, const char* text) {
    std::fprintf(stderr, "%s: %s\n", choice.title.c_str(), text); // where no window can say it
    SDL_ShowSimpleMessageBox(SDL_MESSAGEBOX_ERROR, choice.title.c_str(), text, nullptr);
}

static SDL_Window* CreateWindow(const WindowChoice& choice) {
    SDL_GL_SetAttribute(SDL_GL_CONTEXT_MAJOR_VERSION, 3);
    SDL_GL_SetAttribute(SDL_GL_CONTEXT_MINOR_VERSION, 3);
    SDL_GL_SetAttribute(SDL_GL_CONTEXT_PROFILE_MASK, SDL_GL_CONTEXT_PROFILE_CORE);
    SDL_GL_SetAttribute(SDL_GL_DOUBLEBUFFER, 1);
    SDL_Rect place = {0, 0, 1440, 860};
    Uint32 flags = SDL_WINDOW_HIDDEN;
    if (!choice.hidden) {
        place = choice.fullscreen ? WholeDisplay(0) : FreeStanding(0);
        flags = SDL_WINDOW_ALLOW_HIGHDPI | (choice.fullscreen ? SDL_WINDOW_BORDERLESS : SDL_WINDOW_RESIZABLE);
    }
    return SDL_CreateWindow(choice.title.c_str(), place.x, place.y, place.w, place.h,
                            SDL_WINDOW_OPENGL | flags);
}

// Without a display SDL draws for nobody, which is good for pictures alone.
static bool IsUnseen() {
    const char* driver = SDL_GetCurrentVideoDriver();
    return driver && !std::strcmp(driver, "offscreen") && !SDL_getenv("SDL_VIDEODRIVER");
}

SDL_Window* OpenWindow(const WindowChoice& choice) {
    SDL_SetHint("SDL_GAMECONTROLLER_USE_BUTTON_LABELS", "0"); // buttons by their place
    SDL_SetHint(SDL_HINT_QUIT_ON_LAST_WINDOW_CLOSE, "0");     // the player may be asked first
    if (SDL_Init(SDL_INIT_VIDEO | SDL_INIT_EVENTS) != 0) {
        Tell(choice, SDL_GetError());
        return nullptr;
    }
    if (!choice.hidden && IsUnseen()) {
        Tell(choice, "No display was found. Start the launcher on a desktop.");
        SDL_Quit();
        return nullptr;
    }
    SDL_Window* window = CreateWindow(choice);
    if (!window || !SDL_GL_CreateContext(window) || !LoadGraphics()) {
        Tell(choice, "OpenGL 3.3 is needed to show the launcher.");
        CloseWindow(window);
        return nullptr;
    }
    int width, height;
    SDL_GetWindowSize(window, &width, &height);
    SDL_SetWindowMinimumSize(window, std::min(width, 1024), std::min(height, 640));
    SDL_GL_SetSwapInterval(1);
    return window;
}

void CloseWindow(SDL_Window* window) {
    if (SDL_GLContext context = SDL_GL_GetCurrentContext()) SDL_GL_DeleteContext(context);
    if (window) SDL_DestroyWindow(window);
    SDL_Quit();
}

} // namespace cvf::hub
