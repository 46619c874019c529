#include "gpu/opengl/presentation.h"

#include "base/crosshair.h"
#include "base/osd.h"
#include "base/screenshots.h"
#include "gpu/display.h"
#include "gpu/display_aspect.h"
#include "gpu/gpu.h"
#include "gpu/opengl/blending.h"
#include "gpu/opengl/hires_windows.h"
#include "gpu/opengl/pipeline.h"
#include "gpu/opengl/present_probe.h"
#include "gpu/opengl/present_program.h"
#include "gpu/opengl/present_settings.h"
#include "gpu/opengl/programs.h"
#include "gpu/opengl/upscalers.h"
#include "gpu/opengl/vram_copies.h"
#include "gpu/opengl/vram_events.h"
#include "gpu/opengl/wide_surfaces.h"

#include <algorithm>
#include <cstdio>
#include <vector>

u64 gl_present_count, gl_skipped_presents;

static const GlPresentSettings& settings = gl_present_settings;
static bool static_screen;

struct PixelTexture {
    GLuint texture;
    i32 width, height;
};
static PixelTexture frame_pixels, overlay_pixels[OSD_ELEMENTS], bezel;
static GlSurface joined; // a display that crosses an edge of VRAM

// A part of a texture whose first row is the picture's top, in texels.
struct Source {
    GLuint texture;
    i32 texture_width, texture_height;
    i32 x, y, w, h;
};

// What the window shows, to be drawn again when something else has to change.
static struct {
    enum { NOTHING, BLACK, DISPLAY, PIXELS } kind;
    Source source;
    GLuint surface; // its framebuffer, when the texture is a surface's
    GlRect display; // in VRAM
    i32 lines;      // of the console
    float share;    // of the columns that a whole picture has
    bool smooth, fit43, wide, blended;
    i32 window_width, window_height, aspect_num, aspect_den;
    u32 redraws; // of the settings
    const CrtColorTable* colours;
    i32 skipped; // frames since then that looked the same
} shown;

bool gl_create_presentation() {
    shown = {};
    gl_init_upscalers();
    return gl_build_present_program();
}

static void delete_pixels(PixelTexture& pixels) {
    gl_delete_texture(pixels.texture);
    pixels = {};
}

void gl_delete_presentation() {
    delete_pixels(frame_pixels);
    delete_pixels(bezel);
    if (joined.framebuffer) gl_delete_surface(joined);
    for (PixelTexture& overlay : overlay_pixels) delete_pixels(overlay);
    gl_delete_upscalers();
    gl_delete_blending();
    gl_delete_present_program();
    shown = {};
}

void gl_set_static_screen_flag(int on) { static_screen = on != 0; }

struct Window {
    i32 width, height;
};
static Window window_size() {
    Window window{};
    if (gl_ready) gl_host.window_size(&window.width, &window.height);
    return window;
}

// The largest rectangle of the shape num:den, in the middle.
static GlRect fit(Window window, i32 num, i32 den) {
    GlRect rect{0, 0, window.width, (i32)((i64)window.width * den / num)};
    if (rect.h > window.height) rect.h = window.height, rect.w = (i32)((i64)window.height * num / den);
    rect.x = (window.width - rect.w) / 2;
    rect.y = (window.height - rect.h) / 2;
    return rect;
}

static GlRect fit_display(Window window, bool fit43) {
    if (fit43) {
        const bool wide = (i64)window.height * 4 < (i64)window.width * 3;
        if (!settings.fmv_fill || !static_screen || !wide) return fit(window, 4, 3);
        const i32 height = (i32)((i64)window.width * 3 / 4);
        return {0, (window.height - height) / 2, window.width, height};
    }
    if (settings.stretch) return {0, 0, window.width, window.height};
    return fit(window, selected_display_aspect_num, selected_display_aspect_den);
}

// `lines` is what the console shows.
static GlPicture describe(const Source& source, const GlRect& target, i32 lines) {
    const float width = (float)source.texture_width, height = (float)source.texture_height;
    const float left = (float)source.x, top = (float)source.y, right = left + (float)source.w,
                bottom = top + (float)source.h;
    GlPicture picture{};
    const auto place = [=](float(&out)[4], float inset) {
        out[0] = (left + inset) / width, out[1] = (top + inset) / height;
        out[2] = (right - inset) / width, out[3] = (bottom - inset) / height;
    };
    place(picture.uv, 0);
    place(picture.bounds, 0.5f); // or filters would mix in what lies beside the picture
    picture.texture_size[0] = width, picture.texture_size[1] = height;
    picture.scale[0] = (float)target.w / (float)source.w,
    picture.scale[1] = (float)target.h / (float)source.h;
    picture.gamma = 1;
    picture.lines = (float)lines;
    picture.line_height = (float)target.h / (float)lines;
    return picture;
}

// Where a picture is drawn: the window, or a texture whose first row is then the picture's top as well.
static void draw_source(const Source& source, const GlRect& target, GlPicture picture, bool linear,
                        GLuint framebuffer = 0) {
    if (framebuffer) std::swap(picture.uv[1], picture.uv[3]);
    gl_draw_to(framebuffer, target);
    gl_use_texture(UNIT_PICTURE, source.texture);
    for (const GLenum filter : {GL_TEXTURE_MIN_FILTER, GL_TEXTURE_MAG_FILTER})
        gl.TexParameteri(GL_TEXTURE_2D, filter, linear ? GL_LINEAR : GL_NEAREST);
    gl_draw_picture(source.texture, picture);
}

static void upload_pixels(PixelTexture& to, const u32* pixels, i32 width, i32 height) {
    if (!to.texture) to.texture = gl_create_texture(UNIT_PICTURE, GL_NEAREST);
    gl_use_texture(UNIT_PICTURE, to.texture);
    if (to.width == width && to.height == height)
        gl.TexSubImage2D(GL_TEXTURE_2D, 0, 0, 0, width, height, GL_BGRA, GL_UNSIGNED_BYTE, pixels);
    else
        gl.TexImage2D(GL_TEXTURE_2D, 0, GL_RGBA8, width, height, 0, GL_BGRA, GL_UNSIGNED_BYTE, pixels);
    to.width = width, to.height = height;
}

// Beside the picture stands the player's artwork.
static void draw_bezel(Window window, const GlRect& target) {
    if (!bezel.texture || (target.w >= window.width && target.h >= window.height)) return;
    const Source source = {bezel.texture, bezel.width, bezel.height, 0, 0, bezel.width, bezel.height};
    const GlRect everywhere = {0, 0, window.width, window.height};
    draw_source(source, everywhere, describe(source, everywhere, bezel.height), true);
}

int gl_set_bezel_image(const u32* pixels, i32 width, i32 height) {
    if (!gl_ready) return 0;
    delete_pixels(bezel);
    gl_present_settings.redraws++;
    if (pixels && width > 0 && height > 0) upload_pixels(bezel, pixels, width, height);
    return 1;
}

// Replaces the source by one of the target's size. False: it is to be scaled plainly.
static bool upscale(Source& source, const GlRect& target, const GlPicture& picture) {
    GLuint framebuffer;
    const bool enlarges = source.w < target.w || source.h < target.h;
    if (!settings.upscaler || !enlarges || !gl_upscaler_input(source.w, source.h, &framebuffer)) return false;
    const GlRect whole = {0, 0, source.w, source.h};
    GlPicture input = describe(source, whole, source.h);
    input.fxaa = picture.fxaa, input.sharpen = picture.sharpen;
    draw_source(source, whole, input, false, framebuffer);
    const GLuint result = gl_run_upscaler((i32)settings.upscaler, source.w, source.h, target.w, target.h,
                                          settings.upscaler_sharpness);
    if (result) source = {result, target.w, target.h, 0, 0, target.w, target.h};
    return result != 0;
}

static GlRect draw_picture(Window window) {
    GlRect target = fit_display(window, shown.fit43);
    Source source = shown.source;
    if (shown.lines < 192) { // a letterboxed movie isn't blown up
        const i32 height = std::max((i32)((i64)shown.lines * target.h / 240), 1);
        target.y += (target.h - height) / 2;
        target.h = height;
    }
    target.w = std::max((i32)((float)target.w * shown.share), 1);
    draw_bezel(window, target);

    GlPicture picture = describe(source, target, shown.lines);
    const bool shrinks =
        std::min(picture.scale[0], picture.scale[1]) < 0.8f; // plain sampling would leave pixels out
    picture.fxaa = settings.fxaa && !shrinks;
    picture.sharpen = shrinks ? 0 : settings.sharpen;
    bool linear = shown.smooth || shrinks;
    if (shrinks)
        picture.filter = FILTER_AREA;
    else if (shown.kind == shown.PIXELS && linear && settings.present_filter >= 2)
        picture.filter = settings.present_filter == 2 ? FILTER_SHARP_BILINEAR : FILTER_BICUBIC;
    else if (shown.kind == shown.DISPLAY && upscale(source, target, picture)) {
        picture = describe(source, target, shown.lines);
        linear = false;
    }
    picture.gamma = settings.gamma;
    picture.scanlines = settings.scanlines ? settings.scanline_strength : 0;
    picture.television = shown.kind == shown.DISPLAY;
    shown.colours = display_colour_table();
    gl_set_television_colours(shown.colours);
    draw_source(source, target, picture, linear);
    return target;
}

static void probe_window(const GlRect& target) {
    const Source& source = shown.source;
    const GlRect part = {source.x, source.y, source.w, source.h};
    if (shown.kind <= shown.BLACK) return gl_present_probe(PRESENT_BLACK, {}, target);
    if (shown.kind == shown.PIXELS) return gl_present_probe(PRESENT_PIXELS, part, target);
    if (shown.blended) return gl_present_probe(PRESENT_BLEND, part, target);
    const GlRect& display = shown.display;
    const GlRect on_surface = {0, display.y, display.w, display.h};
    gl_present_probe(shown.wide ? PRESENT_WIDE : PRESENT_DISPLAY, shown.wide ? on_surface : display, target,
                     shown.surface, part);
}

static void draw_crosshairs(Window window) {
    const GlRect picture = fit_display(window, shown.fit43);
    const i32 top = window.height - picture.y - picture.h;
    crosshair_draw(picture.x, top, picture.w, picture.h, [&](const CrosshairArea& area) {
        const u32 colour = area.colour;
        gl_clip({area.x, window.height - area.y - area.height, area.width, area.height});
        gl.ClearColor((float)(colour >> 16 & 255) / 255, (float)(colour >> 8 & 255) / 255,
                      (float)(colour & 255) / 255, 1);
        gl.Clear(GL_COLOR_BUFFER_BIT);
    });
    gl_clip_nothing();
}

static void draw_overlays(Window window) {
    OsdElement elements[OSD_ELEMENTS];
    const u32 count = osd_arrange(window.width, window.height, elements);
    for (u32 i = 0; i < count; i++) {
        const OsdElement& element = elements[i];
        upload_pixels(overlay_pixels[i], element.pixels, element.width, element.height);
        const Source source = {
            overlay_pixels[i].texture, element.width, element.height, 0, 0, element.width, element.height};
        const i32 height = (i32)element.place.height;
        const GlRect target = {(i32)element.place.x, window.height - (i32)element.place.y - height,
                               (i32)element.place.width, height};
        GlPicture picture = describe(source, target, element.height);
        picture.transparent = true;
        draw_source(source, target, picture, false);
    }
}

static void save_screenshot(Window window) {
    char path[512];
    if (!screenshot_take_request(path, sizeof path)) return;
    const size_t width = (size_t)window.width, height = (size_t)window.height;
    std::vector<u32> pixels(width * height);
    gl_read_from(0);
    gl.ReadPixels(0, 0, window.width, window.height, GL_BGRA, GL_UNSIGNED_BYTE, pixels.data());
    for (size_t row = 0; row < height / 2; row++) // OpenGL's first row is the lowest
        std::swap_ranges(&pixels[row * width], &pixels[row * width] + width,
                         &pixels[(height - 1 - row) * width]);
    screenshot_write(path, std::move(pixels), (u32)width, (u32)height);
}

// A driver's complaint is a fault of ours: it must be seen, but not sixty times a second.
static void report_errors() {
    static bool reported;
    const GLenum error = reported || gl_present_count % 64 ? GL_NO_ERROR : gl.GetError();
    if (error == GL_NO_ERROR) return;
    printf("vantrel: OpenGL error 0x%X while drawing\n", error);
    reported = true;
}

static void present() {
    const Window window = window_size();
    if (window.width < 1 || window.height < 1) return;
    gl_draw_to(0, {0, 0, window.width, window.height});
    gl_clip_nothing();
    gl.ClearColor(0, 0, 0, 1);
    gl.Clear(GL_COLOR_BUFFER_BIT);
    GlRect picture{};
    if (shown.kind > shown.BLACK) picture = draw_picture(window);
    probe_window(picture);
    if (shown.kind > shown.BLACK) {
        gl_draw_to(0, {0, 0, window.width, window.height});
        draw_crosshairs(window);
    }
    draw_overlays(window);
    save_screenshot(window);
    report_errors();
    gl_host.swap();
    gl_present_count++;
    shown.window_width = window.width, shown.window_height = window.height;
    shown.aspect_num = selected_display_aspect_num, shown.aspect_den = selected_display_aspect_den;
    shown.redraws = settings.redraws;
    shown.skipped = 0;
}

void gl_present_last_frame() {
    // A state that was loaded in the meantime may have taken the surface away.
    if (shown.kind > shown.BLACK && !gl.IsTexture(shown.source.texture)) shown.kind = shown.BLACK;
    present();
}

static bool crosses_edge(const GlRect& display) {
    return display.x + display.w > VRAM_WIDTH || display.y + display.h > VRAM_HEIGHT;
}

static bool display_changed(const GlRect& display) {
    if (crosses_edge(display)) return gl_vram_rect_dirty(0, 0, VRAM_WIDTH, VRAM_HEIGHT);
    return gl_vram_rect_dirty(display.x, display.y, display.w, display.h);
}

// Now and then a still picture is shown all the same: another window may have lain over this one.
constexpr i32 SKIPS = 30;

static bool must_redraw(Window window) {
    const bool same_window = shown.window_width == window.width && shown.window_height == window.height &&
                             shown.aspect_num == selected_display_aspect_num &&
                             shown.aspect_den == selected_display_aspect_den;
    return settings.paced_by_display || shown.kind != shown.DISPLAY || shown.redraws != settings.redraws ||
           shown.colours != display_colour_table() || !same_window || osd_is_active() ||
           screenshot_pending() || shown.skipped + 1 >= SKIPS;
}

int gl_present_forced() { return gl_ready && must_redraw(window_size()); }

static bool looks_the_same(const GlRect& display, bool smooth, bool fit43) {
    if (shown.display != display || shown.smooth != smooth || shown.fit43 != fit43 ||
        display_changed(display) || must_redraw(window_size()))
        return false;
    shown.skipped++;
    gl_skipped_presents++;
    return true;
}

// What runs over an edge of VRAM goes on at the opposite one: put together on a surface of its own. The
// display's columns are those of the surface.
static const GlSurface& wrapped(const GlSurface& from, const GlRect& display) {
    if (joined.columns != display.w || joined.scale != from.scale) {
        if (joined.framebuffer) gl_delete_surface(joined);
        if (!gl_create_surface(joined, 0, display.w, from.scale)) return from;
    }
    const i32 s = from.scale;
    const auto wrap = [](i32 at, i32 size) { return (at % size + size) % size; };
    gl_clip_nothing();
    joined.draw_to();
    gl_read_from(from.framebuffer);
    for (i32 y = 0, rows; y < display.h; y += rows) {
        const i32 top = wrap(display.y + y, VRAM_HEIGHT);
        rows = std::min(display.h - y, VRAM_HEIGHT - top);
        for (i32 x = 0, columns; x < display.w; x += columns) {
            const i32 left = wrap(display.x + x, from.columns);
            columns = std::min(display.w - x, from.columns - left);
            gl.BlitFramebuffer(left * s, top * s, (left + columns) * s, (top + rows) * s, x * s, y * s,
                               (x + columns) * s, (y + rows) * s, GL_COLOR_BUFFER_BIT, GL_NEAREST);
        }
    }
    return joined;
}

// The sharpest surface that holds the display.
static const GlSurface& display_surface(const GlRect& display) {
    const GlSurface* window = gl_hires_window && !crosses_edge(display)
                                  ? gl_hires_window_for_span(display.x, display.x + display.w)
                                  : nullptr;
    return window ? *window : gl_vram_surface;
}

// What stands in the window from now on: the display, or rather the part of a surface from a column on.
static const GlSurface& take_source(const GlSurface& whole, const GlRect& display, i32 first_column) {
    const bool crosses = display.y + display.h > VRAM_HEIGHT || first_column + display.w > whole.columns;
    const GlSurface& surface =
        crosses ? wrapped(whole, {first_column, display.y, display.w, display.h}) : whole;
    const bool joins = &surface == &joined;
    const i32 s = surface.scale, first_row = joins ? 0 : display.y;
    if (joins) first_column = 0;
    shown.kind = shown.DISPLAY;
    shown.display = display;
    shown.source = {surface.texture, surface.columns * s, VRAM_HEIGHT * s, first_column * s,
                    first_row * s,   display.w * s,       display.h * s};
    shown.surface = surface.framebuffer;
    shown.lines = display.h;
    shown.share = 1;
    shown.wide = shown.blended = false;
    return surface;
}

// While the next frame is due the window shows this one and the last, blended.
static void blend_display(const GlSurface& surface, bool changed) {
    const Source& source = shown.source;
    const i32 keys[2] = {shown.display.x, shown.display.y};
    gl_blend_capture(surface.framebuffer, {source.x, source.y, source.w, source.h}, keys, changed);
    shown.source = {0, source.w, source.h, 0, 0, source.w, source.h};
    shown.blended = true;
    gl_present_blended([](GLuint texture) {
        shown.source.texture = texture;
        present();
    });
}

void gl_present_display(i32 x, i32 y, i32 width, i32 height, int smooth, int fit43) {
    const GlRect display = {x, y, std::min(width, +VRAM_WIDTH), std::min(height, +VRAM_HEIGHT)};
    if (!gl_ready || display.w < 1 || display.h < 1) return;
    gl_sync_vram();
    const bool blends = gl_frame_blending_active(), changed = display_changed(display);
    if (!blends && looks_the_same(display, smooth, fit43)) return;
    if (!crosses_edge(display)) gl_clear_dirty_tiles(display.x, display.y, display.w, display.h);
    const GlSurface& whole = display_surface(display);
    const GlSurface& surface = take_source(whole, display, display.x - whole.first_column);
    shown.smooth = smooth, shown.fit43 = fit43;
    if (blends)
        blend_display(surface, changed);
    else
        present();
}

int gl_present_wide_display(i32 key, i32 y, i32 height, int smooth) {
    const GlSurface* const whole = gl_finished_wide_surface(key);
    const GlRect display = {key, y, whole ? whole->columns : 0, std::min(height, +VRAM_HEIGHT)};
    if (!whole || display.h < 1) return 0;
    const bool blends = gl_frame_blending_active(), changed = gl_vram_rect_dirty(0, y, VRAM_WIDTH, height);
    if (!blends && !changed && looks_the_same(display, smooth, 0)) return 1;
    gl_clear_dirty_tiles(0, y, VRAM_WIDTH, height);
    const GlSurface& surface = take_source(*whole, display, 0);
    shown.smooth = smooth, shown.fit43 = 0, shown.wide = true;
    gl_log_vram_event(VRAM_SHOWN_WIDE, {0, y, display.w - 1, y + display.h - 1});
    if (blends)
        blend_display(surface, changed);
    else
        present();
    return 1;
}

void gl_present_rgba(const u32* pixels, i32 width, i32 height, int smooth, int fit43, i32 content_width) {
    if (!gl_ready || width < 1 || height < 1) return;
    const i32 columns = content_width > 0 ? std::min(content_width, width) : width;
    gl_reset_blending();
    upload_pixels(frame_pixels, pixels, width, height);
    shown.kind = shown.PIXELS;
    shown.source = {frame_pixels.texture, width, height, 0, 0, columns, height};
    shown.lines = height;
    shown.share = (float)columns / (float)width;
    shown.smooth = smooth && settings.present_filter > 0, shown.fit43 = fit43;
    present();
}

void gl_present_black() {
    gl_reset_blending();
    shown.kind = shown.BLACK;
    present();
}

int gl_window_to_display(float* u, float* v, float window_x, float window_y) {
    const Window window = window_size();
    if (window.width < 1 || window.height < 1) return -1;
    const GlRect display = fit_display(window, shown.fit43);
    if (display.w < 1 || display.h < 1) return -1;
    const float density = gl_host.window_density();
    *u = (window_x * density - (float)display.x) / (float)display.w;
    *v = (window_y * density - (float)display.y) / (float)display.h;
    return *u >= 0 && *u < 1 && *v >= 0 && *v < 1;
}
