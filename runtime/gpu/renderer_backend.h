// The 39 operations through which the GPU draws, copies and reads out. Software and OpenGL fill the same
// table. Coordinates are VRAM pixels at 1x unless said otherwise; 15-bit colours carry the mask in bit 15;
// RGBA words are 0xFFRRGGBB.
#pragma once

#include "base/types.h"

struct RendererBackend {
    const char* name;
    void (*init)(u16* vram);
    void (*set_internal_scale)(int scale);
    int (*get_internal_scale)();
    int (*set_texture_filter)(int mode);
    int (*get_texture_filter)();
    void (*set_semi_transparency)(int enabled, int mode);
    void (*set_mask_bits)(int set_mask, int check_mask);
    void (*set_texture_window)(u32 bits);
    void (*set_texture_colour)(int r, int g, int b, int raw);
    void (*set_precise_vertices)(int valid, int x0, int y0, int x1, int y1, int x2,
                                 int y2);                               // 16.16; optional
    void (*set_vertex_depths)(int valid, float w0, float w1, float w2); // optional
    void (*fill_rect)(int x, int y, int w, int h, u16 colour);
    void (*copy_rect)(int sx, int sy, int dx, int dy, int w, int h);
    void (*draw_flat_triangle)(int x0, int y0, int x1, int y1, int x2, int y2, u16 colour);
    void (*draw_shaded_triangle)(int x0, int y0, u16 c0, int x1, int y1, u16 c1, int x2, int y2, u16 c2);
    void (*draw_textured_triangle)(int x0, int y0, int u0, int v0, int x1, int y1, int u1, int v1, int x2,
                                   int y2, int u2, int v2, int clut_x, int clut_y, u32 texpage);
    void (*draw_shaded_textured_triangle)(int x0, int y0, int u0, int v0, u32 c0, int x1, int y1, int u1,
                                          int v1, u32 c1, int x2, int y2, int u2, int v2, u32 c2, int clut_x,
                                          int clut_y, u32 texpage, int flag);
    void (*draw_flat_rect)(int x, int y, int w, int h, u16 colour);
    void (*draw_textured_rect)(int x, int y, int w, int h, int u, int v, int clut_x, int clut_y, u32 texpage);
    void (*draw_textured_rect_uv)(int x, int y, int w, int h, int u0, int v0, int u1, int v1, int clut_x,
                                  int clut_y, u32 texpage);
    void (*draw_flat_line)(int x0, int y0, int x1, int y1, u16 colour);
    void (*draw_shaded_line)(int x0, int y0, u16 c0, int x1, int y1, u16 c1);
    int (*read_rgba)(u32* out, int stride_bytes, int x, int y, int w, int h);
    int (*read_scaled_rgba)(u32* out, int stride_bytes, int x, int y, int w, int h);
    void (*write_pixel)(int x, int y, u16 value);
    u16 (*read_pixel)(int x, int y);
    void (*upload_rect)(int x, int y, int w, int h, const u16* source);
    void (*download_rect)(int x, int y, int w, int h, u16* destination);
    void (*set_drawing_area)(int x1, int y1, int x2, int y2);
    void (*get_drawing_area)(int* x1, int* y1, int* x2, int* y2);
    void (*set_drawing_offset)(int x, int y);
    // The native-wide surfaces of widescreen play; all optional.
    void (*set_wide_surface)(int width, int margin);
    void (*set_wide_region)(int enabled, int x_offset, int clip_left, int clip_right);
    void (*select_wide_surface)(int key);
    void (*deselect_wide_surface)();
    void (*fill_wide_rows)(int key, int y, int rows, u16 colour);
    void (*fill_wide_margins)(int key, int y, int rows, u16 colour, int sides);
    int (*read_wide_rgba)(u32* out, int stride_bytes, int key, int y, int rows);
    int (*read_wide_surface_rgba)(u32* out, int capacity, u32* out_w, u32* out_h, int key);
};

static_assert(sizeof(RendererBackend) == 40 * sizeof(void*));

extern const RendererBackend software_backend, opengl_backend;
extern const RendererBackend* active_backend;

// Kind 1 is OpenGL, 2 the unavailable Vulkan, anything else software.
const RendererBackend* select_renderer_backend(int kind);
void fall_back_to_software(); // when OpenGL turns out not to work

// Whether OpenGL draws and presents. Everybody asks here; only set-up and tests write what it answers from.
extern i32 renderer_opengl_selected;
inline int renderer_is_opengl() { return renderer_opengl_selected; }

// Calls one operation of the active back-end, as backend_call<&RendererBackend::fill_rect>(x, y, w, h,
// colour). Where the back-end lacks it, nothing happens and the answer is 0.
template <auto Operation, typename... Arguments> auto backend_call(Arguments... arguments) {
    const auto operation = active_backend->*Operation;
    using Result = decltype(operation(arguments...));
    return operation ? operation(arguments...) : Result();
}
