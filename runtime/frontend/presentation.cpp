// VRAM becomes a picture in present_pixels, that a texture, and the texture is drawn into a 4:3 frame that
// SDL fits into the window.
#include "frontend/presentation.h"

#include "base/osd.h"
#include "frontend/host_window.h"
#include "frontend/osd_overlay.h"
#include "frontend/pacing.h"
#include "frontend/video_setup.h"
#include "gpu/display.h"
#include "gpu/renderer_backend.h"
#include "processor/later_services.h"

#include <SDL3/SDL_render.h>
#include <SDL3/SDL_timer.h>

#include <algorithm>
#include <cstdio>
#include <vector>

constexpr i32 PICTURE_WIDTH = 640, PICTURE_HEIGHT = 480; // of the window's contents at scale 1
constexpr i32 TEXTURE_HEIGHT = 576;
constexpr u32 BLACK = 0xFF000000;

bool renderer_vsync_given_up;

static SDL_Texture* present_texture; // only grows, like the pixels
static i32 texture_width, texture_height;
static std::vector<u32> present_pixels; // 0xAARRGGBB
static i32 present_logical_width = PICTURE_WIDTH;
static bool black_shown;

struct Picture {
    i32 width, height; // pixels in present_pixels
    i32 rows;          // of the guest's picture
    bool centred;      // keeps its own shape instead of filling the height
};

static i32 logical_height() { return video.internal_scale * PICTURE_HEIGHT; }

static bool create_renderer() {
    if (sdl_renderer) return true;
    sdl_renderer = SDL_CreateRenderer(sdl_window, nullptr);
    if (!sdl_renderer) {
        fprintf(stderr, "SDL_CreateRenderer failed: %s\n", SDL_GetError());
        return false;
    }
    present_logical_width = video.display_aspect_num * logical_height() / video.display_aspect_den;
    SDL_SetRenderLogicalPresentation(sdl_renderer, present_logical_width, logical_height(),
                                     SDL_LOGICAL_PRESENTATION_LETTERBOX);
    return true;
}

static bool present_texture_ensure(i32 width, i32 height) {
    if (present_texture && texture_width >= width && texture_height >= height) return true;
    width = std::max(width, texture_width);
    height = std::max(height, texture_height);
    SDL_Texture* texture =
        SDL_CreateTexture(sdl_renderer, SDL_PIXELFORMAT_ARGB8888, SDL_TEXTUREACCESS_STREAMING, width, height);
    if (!texture) {
        fprintf(stderr, "vantrel: SDL_CreateTexture %dx%d failed: %s\n", width, height, SDL_GetError());
        return false;
    }
    SDL_DestroyTexture(present_texture);
    present_texture = texture;
    texture_width = width;
    texture_height = height;
    return true;
}

bool open_software_presenter() {
    const i32 scale = video.internal_scale;
    present_pixels.resize((size_t)(scale * scale * PICTURE_WIDTH * (TEXTURE_HEIGHT + 1)));
    return create_renderer() && present_texture_ensure(PICTURE_WIDTH * scale, TEXTURE_HEIGHT * scale + 1);
}

void close_software_presenter() {
    close_osd_overlay();
    SDL_DestroyTexture(present_texture);
    SDL_DestroyRenderer(sdl_renderer);
    present_texture = nullptr;
    sdl_renderer = nullptr;
}

// Movies: three bytes a pixel, at the guest's own resolution. What was never uploaded stays black.
static Picture read_24bit_display(const DisplayGeometry& display) {
    const u32 start[2] = {(u32)display.x, (u32)display.y};
    const i32 uploaded = (i32)gpu_24bit_visible_width((u32)display.x, (u32)display.width);
    i32 visible = std::max(display.width - video.depth24_trailing_margin, 0);
    if (uploaded) visible = std::min(visible, uploaded);
    for (i32 row = 0; row < display.height; row++) {
        u32* out = &present_pixels[(size_t)(row * display.width)];
        gpu_read_24bit_row_argb(start, (u32)(display.top + row), out, (u32)display.width);
        std::fill(out + visible, out + display.width, BLACK);
    }
    return {display.width, display.height, display.height, true};
}

static Picture read_15bit_display(const DisplayGeometry& display) {
    const i32 scale = video.internal_scale, width = display.width * scale, height = display.height * scale;
    const bool centred = widescreen_is_2d_screen();
    u32* out = present_pixels.data();
    if (scale > 1) {
        active_backend->read_scaled_rgba(out, width * 4, display.x, display.y, display.width, display.height);
        return {width, height, display.height, centred};
    }
    for (i32 y = 0; y < height; y++)
        for (i32 x = 0; x < width; x++) *out++ = display.read_argb(x, y);
    return {width, height, display.height, centred};
}

static SDL_FRect place_picture(const Picture& picture) {
    const float scale = (float)video.internal_scale, full = (float)logical_height();
    const float width = picture.centred ? scale * PICTURE_WIDTH : (float)present_logical_width;
    const bool low = picture.centred && picture.rows < 240; // a letterboxed movie isn't blown up
    const float height = low ? std::max((float)picture.rows * full / 240, 1.0f) : full;
    return {((float)present_logical_width - width) / 2, (full - height) / 2, width, height};
}

// Some drivers' vertical sync blocks for seconds; after the third such swap the pacer does without it.
static void swap() {
    static int slow_swaps;
    osd_compose();
    const u64 start = SDL_GetPerformanceCounter();
    SDL_RenderPresent(sdl_renderer);
    const bool slow = SDL_GetPerformanceCounter() - start > SDL_GetPerformanceFrequency() / 4;
    if (renderer_vsync_given_up || !slow || ++slow_swaps < 3) return;
    renderer_vsync_given_up = SDL_SetRenderVSync(sdl_renderer, 0);
}

static void clear_to_black() {
    SDL_SetRenderDrawColor(sdl_renderer, 0, 0, 0, 255);
    SDL_RenderClear(sdl_renderer);
}

static void show(const Picture& picture, bool smooth) {
    if (!create_renderer() || !present_texture_ensure(picture.width, picture.height + 1)) return;
    // A black row below: smooth scaling would blend the last row with what a taller picture has left there.
    std::fill_n(&present_pixels[(size_t)(picture.width * picture.height)], picture.width, BLACK);
    const SDL_Rect rows = {0, 0, picture.width, picture.height + 1};
    SDL_UpdateTexture(present_texture, &rows, present_pixels.data(), picture.width * 4);
    SDL_SetTextureScaleMode(present_texture, smooth ? SDL_SCALEMODE_LINEAR : SDL_SCALEMODE_NEAREST);
    const SDL_FRect source = {0, 0, (float)picture.width, (float)picture.height},
                    target = place_picture(picture);
    clear_to_black();
    SDL_RenderTexture(sdl_renderer, present_texture, &source, &target);
    swap();
}

void present_frame() {
    if (gpu_colour24_hold_tick()) return; // the picture is still being replaced
    DisplayGeometry display;
    get_display_geometry(&display);
    if (display.display_off || display.width <= 0 || display.height <= 0) {
        if ((!black_shown || osd_is_active()) && create_renderer()) {
            clear_to_black();
            swap();
        }
        black_shown = true;
        return;
    }
    black_shown = false;
    const size_t scale = (size_t)video.internal_scale;
    const size_t needed = (size_t)(display.width * (display.height + 1)) * scale * scale;
    if (present_pixels.size() < needed) present_pixels.resize(needed);
    const Picture picture = display.colour24 ? read_24bit_display(display) : read_15bit_display(display);
    show(picture, video.antialiasing && !display.colour24);
}
