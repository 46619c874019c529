#include "frontend/start/waiting_window.h"

#include "base/host_services.h"

#include <SDL3/SDL.h>

#include <algorithm>

static SDL_Window* window;
static SDL_Renderer* renderer;
static bool tried;

static constexpr int WIDTH = 600, HEIGHT = 170, LETTER = 16, MARGIN = 28; // pixels

static void open(const std::string& title) {
    tried = true;
    if (headless_mode || !SDL_InitSubSystem(SDL_INIT_VIDEO)) return;
    SDL_CreateWindowAndRenderer(title.c_str(), WIDTH, HEIGHT, 0, &window, &renderer);
    if (!renderer) close_waiting_window();
}

static void draw_text(const std::string& text) {
    constexpr float scale = (float)LETTER / SDL_DEBUG_TEXT_FONT_CHARACTER_SIZE;
    SDL_SetRenderScale(renderer, scale, scale);
    SDL_SetRenderDrawColor(renderer, 240, 240, 240, 255);
    const std::string lines = wrap_lines(text, (WIDTH - 2 * MARGIN) / LETTER);
    float y = MARGIN / scale;
    for (size_t start = 0, end; start < lines.size(); start = end + 1, y += 1.5f * LETTER / scale) {
        end = std::min(lines.find('\n', start), lines.size());
        SDL_RenderDebugText(renderer, MARGIN / scale, y, lines.substr(start, end - start).c_str());
    }
    SDL_SetRenderScale(renderer, 1, 1);
}

static void draw(const std::string& text, double done) {
    SDL_SetRenderDrawColor(renderer, 24, 26, 34, 255);
    SDL_RenderClear(renderer);
    draw_text(text);
    SDL_FRect bar = {MARGIN, HEIGHT - MARGIN - 12, WIDTH - 2 * MARGIN, 12};
    SDL_SetRenderDrawColor(renderer, 60, 64, 80, 255);
    SDL_RenderFillRect(renderer, &bar);
    bar.w *= (float)std::clamp(done, 0.0, 1.0);
    SDL_SetRenderDrawColor(renderer, 255, 210, 60, 255);
    SDL_RenderFillRect(renderer, &bar);
    SDL_RenderPresent(renderer);
}

bool show_waiting_window(const std::string& title, const std::string& text, double done) {
    if (!tried) open(title);
    if (!renderer) return true;
    bool closed = false;
    for (SDL_Event event; SDL_PollEvent(&event);)
        closed |= event.type == SDL_EVENT_QUIT ||
                  (event.type == SDL_EVENT_KEY_DOWN && event.key.scancode == SDL_SCANCODE_ESCAPE);
    draw(text, done);
    return !closed;
}

void close_waiting_window() {
    if (renderer) SDL_DestroyRenderer(renderer);
    if (window) SDL_DestroyWindow(window);
    if (tried && !headless_mode) SDL_QuitSubSystem(SDL_INIT_VIDEO);
    renderer = nullptr;
    window = nullptr;
    tried = false;
}
