// The GPU's operations on OpenGL. The drawing state is the software renderer's own, so that it can take over
// at any moment: before there is a context, and while the display shows 24-bit pictures.
#include "gpu/software/backend.h"
#include "gpu/gpu_state.h"
#include "gpu/opengl/batch.h"
#include "gpu/opengl/opengl.h"
#include "gpu/opengl/primitives.h"
#include "gpu/opengl/vram_copies.h"
#include "gpu/opengl/vram_events.h"
#include "gpu/opengl/vram_operations.h"
#include "gpu/opengl/wide_surfaces.h"
#include "gpu/renderer_backend.h"

#include <algorithm>

u8 gl_ready;
i32 gl_requested_scale = 1;
// Non-zero while the software renderer's VRAM is the valid copy and OpenGL draws nothing. Code
// that depends on it calls gl_sync_display_depth first, since the display may have changed its
// depth since the last operation.
u32 gl_sw_authority_24bit;
// Non-zero lets the software renderer draw, fill and copy along with OpenGL, so both copies of
// VRAM get the same operations.
u32 gl_dual_raster;

// The request is only stored here, limited to 1 to 32: 0 becomes 1 and 40 becomes 32. The getter
// below reports gl_internal_scale instead, so the two can differ after a call.
static void gl_set_internal_scale(int scale) {
    sw_set_internal_scale(1); // no mirror beside the surfaces
    gl_requested_scale = std::clamp(scale, 1, 32);
}
static int gl_get_internal_scale() { return gl_internal_scale; }

// A mode outside 0 to 2 counts as 0 for OpenGL. The software renderer gets the mode as it came,
// and its answer is what the caller sees.
static int gl_set_texture_filter(int mode) {
    gl_draw_state.texture_filter = mode < 0 || mode > 2 ? 0 : mode;
    return sw_set_texture_filter(mode);
}
static int gl_get_texture_filter() { return gl_draw_state.texture_filter; }

static void gl_set_texture_colour(int r, int g, int b, int raw) {
    sw_set_texture_colour(r, g, b, raw);
    const int parts[3] = {r, g, b};
    // 128 leaves a texel as it is, so it becomes 1.0; 64 halves it, and 255 gives nearly 2.
    for (int i = 0; i < 3; i++) gl_draw_state.texture_colour[i] = (float)parts[i] / 128;
}

// Positions come in 16.16 fixed point: 98304 / 65536 is column 1.5. They are stored even when
// valid is 0, but then the flag says not to use them.
static void gl_set_precise_vertices(int valid, int x0, int y0, int x1, int y1, int x2, int y2) {
    sw_set_precise_vertices(valid, x0, y0, x1, y1, x2, y2);
    const int x[3] = {x0, x1, x2}, y[3] = {y0, y1, y2};
    gl_draw_state.precise = valid != 0;
    for (int i = 0; i < 3; i++) {
        gl_draw_state.precise_x[i] = (float)x[i] / 65536;
        gl_draw_state.precise_y[i] = (float)y[i] / 65536;
    }
}

static void gl_set_vertex_depths(int valid, float w0, float w1, float w2) {
    sw_set_vertex_depths(valid, w0, w1, w2);
    // All three depths must be positive. A single zero or negative one turns perspective off for
    // the whole triangle, although the depths are still stored.
    gl_draw_state.perspective = valid && w0 > 0 && w1 > 0 && w2 > 0;
    gl_draw_state.depth[0] = w0, gl_draw_state.depth[1] = w1, gl_draw_state.depth[2] = w2;
}

// A movie's pictures are packed bytes, which the surfaces can't hold: the software renderer keeps VRAM while
// they are displayed, and everything that changed goes to the graphics card afterwards.
static void gl_sync_display_depth() {
    // Both sides are reduced to yes or no, so the rest runs only when the depth has really
    // changed. Without a context the flag stays as it was.
    if (!gl_ready || (gpu.colour24 != 0) == (gl_sw_authority_24bit != 0)) return;
    // What the graphics card has drawn must be in the software renderer's VRAM before that becomes
    // the valid copy; otherwise the software renderer would go on from an outdated picture.
    if (gpu.colour24) gl_readback_vram();
    gl_sw_authority_24bit = gpu.colour24 != 0;
    if (!gl_sw_authority_24bit) gl_reset_dirty_tiles();
}

// Both are set when gl_dual_raster is on; each drawing function tests them separately for that
// reason.
struct Drawers {
    bool software, opengl;
};

// Who draws what lies within the given corners.
static Drawers drawers(i32 x0, i32 y0, i32 x1, i32 y1) {
    // This comes first because it may switch the authority on which the choice below depends, and
    // may read VRAM back before the software renderer draws into it.
    gl_sync_display_depth();
    if (!gl_ready) return {true, false};
    if (!gl_sw_authority_24bit) return {gl_dual_raster != 0, true};
    // Corners are inclusive. Only the part inside the drawing area can change, so only that is
    // marked: with an area of columns 0 to 319, a shape from 300 to 339 marks 300 to 319.
    const VramRect drawn = VramRect{x0, y0, x1, y1}.within({sw_area_x1, sw_area_y1, sw_area_x2, sw_area_y2});
    gl_mark_vram_dirty(drawn.x0, drawn.y0, drawn.x1, drawn.y1);
    return {true, false};
}

// Takes the box around the three corners. It may hold more pixels than the triangle touches, which
// costs some extra marking but misses none.
static Drawers triangle_drawers(int x0, int y0, int x1, int y1, int x2, int y2) {
    return drawers(std::min({x0, x1, x2}), std::min({y0, y1, y2}), std::max({x0, x1, x2}),
                   std::max({y0, y1, y2}));
}

// Precise positions and depths were of this triangle alone.
static void end_triangle() {
    // Cleared on both sides after each triangle, whoever drew it. Left set, they would place the
    // next triangle, if it brings none of its own, at the corners of this one.
    sw_precise_valid = sw_depth_valid = 0;
    gl_draw_state.precise = gl_draw_state.perspective = false;
}

static void gl_draw_shaded_triangle(int x0, int y0, u16 c0, int x1, int y1, u16 c1, int x2, int y2, u16 c2) {
    const Drawers by = triangle_drawers(x0, y0, x1, y1, x2, y2);
    if (by.software) sw_draw_shaded_triangle(x0, y0, c0, x1, y1, c1, x2, y2, c2);
    if (by.opengl) gl_emit_triangle({x0, x1, x2}, {y0, y1, y2}, {c0, c1, c2});
    // Has to follow both renderers, since each may still need the precise positions and depths
    // while it draws.
    end_triangle();
}

static void gl_draw_flat_triangle(int x0, int y0, int x1, int y1, int x2, int y2, u16 colour) {
    const Drawers by = triangle_drawers(x0, y0, x1, y1, x2, y2);
    if (by.software) sw_draw_flat_triangle(x0, y0, x1, y1, x2, y2, colour);
    if (by.opengl) gl_emit_triangle({x0, x1, x2}, {y0, y1, y2}, {colour, colour, colour});
    end_triangle();
}

static void gl_draw_textured_triangle(int x0, int y0, int u0, int v0, int x1, int y1, int u1, int v1, int x2,
                                      int y2, int u2, int v2, int clut_x, int clut_y, u32 texpage) {
    const Drawers by = triangle_drawers(x0, y0, x1, y1, x2, y2);
    if (by.software)
        sw_draw_textured_triangle(x0, y0, u0, v0, x1, y1, u1, v1, x2, y2, u2, v2, clut_x, clut_y, texpage);
    // One colour serves all three corners. It was already scaled by gl_set_texture_colour, whereas
    // the raw flag isn't kept in gl_draw_state and is taken from the software renderer's state
    // below.
    const float(&c)[3] = gl_draw_state.texture_colour;
    if (by.opengl)
        gl_emit_textured_triangle({x0, x1, x2}, {y0, y1, y2}, {u0, u1, u2}, {v0, v1, v2},
                                  {{c[0], c[1], c[2]}, {c[0], c[1], c[2]}, {c[0], c[1], c[2]}}, (u32)clut_x,
                                  (u32)clut_y, texpage, sw_raw_texture != 0);
    end_triangle();
}

static void gl_draw_shaded_textured_triangle(int x0, int y0, int u0, int v0, u32 c0, int x1, int y1, int u1,
                                             int v1, u32 c1, int x2, int y2, int u2, int v2, u32 c2,
                                             int clut_x, int clut_y, u32 texpage, int raw) {
    const Drawers by = triangle_drawers(x0, y0, x1, y1, x2, y2);
    if (by.software)
        sw_draw_shaded_textured_triangle(x0, y0, u0, v0, c0, x1, y1, u1, v1, c1, x2, y2, u2, v2, c2, clut_x,
                                         clut_y, texpage, raw);
    // Picks one byte of a packed colour and scales it like the texture colour. For 0x408040 the
    // shifts 0, 8 and 16 give 0.5, 1.0 and 0.5.
    const auto part = [](u32 colour, int shift) { return (float)(colour >> shift & 255) / 128; };
    if (by.opengl)
        gl_emit_textured_triangle({x0, x1, x2}, {y0, y1, y2}, {u0, u1, u2}, {v0, v1, v2},
                                  {{part(c0, 0), part(c0, 8), part(c0, 16)},
                                   {part(c1, 0), part(c1, 8), part(c1, 16)},
                                   {part(c2, 0), part(c2, 8), part(c2, 16)}},
                                  (u32)clut_x, (u32)clut_y, texpage, raw != 0);
    end_triangle();
}

static void gl_draw_flat_rect(int x, int y, int w, int h, u16 colour) {
    if (w < 1 || h < 1) return;
    // The last column and row are inclusive: x = 10 with w = 16 covers columns 10 to 25. An empty
    // rectangle would give corners in the wrong order, hence the test above.
    const Drawers by = drawers(x, y, x + w - 1, y + h - 1);
    if (by.software) sw_draw_flat_rect(x, y, w, h, colour);
    if (by.opengl) gl_emit_rect(x, y, w, h, colour);
}

static void gl_draw_textured_rect_uv(int x, int y, int w, int h, int u0, int v0, int u1, int v1, int clut_x,
                                     int clut_y, u32 texpage) {
    if (w < 1 || h < 1) return;
    const Drawers by = drawers(x, y, x + w - 1, y + h - 1);
    if (by.software) sw_draw_textured_rect_uv(x, y, w, h, u0, v0, u1, v1, clut_x, clut_y, texpage);
    if (by.opengl) gl_emit_textured_rect(x, y, w, h, u0, v0, u1, v1, (u32)clut_x, (u32)clut_y, texpage);
}

static void gl_draw_textured_rect(int x, int y, int w, int h, int u, int v, int clut_x, int clut_y,
                                  u32 texpage) {
    // The end coordinates lie one past the last texel, so each pixel gets one texel: u = 8 with w
    // = 16 runs from 8 to 24.
    gl_draw_textured_rect_uv(x, y, w, h, u, v, u + w, v + h, clut_x, clut_y, texpage);
}

static void gl_draw_shaded_line(int x0, int y0, u16 c0, int x1, int y1, u16 c1) {
    // The second end is passed twice, which makes the box that of the two ends alone.
    const Drawers by = triangle_drawers(x0, y0, x1, y1, x1, y1);
    if (by.software) sw_draw_shaded_line(x0, y0, c0, x1, y1, c1);
    if (by.opengl) gl_emit_line(x0, y0, x1, y1, c0, c1);
}

static void gl_draw_flat_line(int x0, int y0, int x1, int y1, u16 colour) {
    // With equal colours at both ends there is nothing to blend between, so both renderers get a
    // shaded line.
    gl_draw_shaded_line(x0, y0, colour, x1, y1, colour);
}

// The software renderer alone decides; what it changed is sent over.
static bool only_software(i32 x, i32 y, i32 w, i32 h) {
    gl_sync_display_depth();
    // Marks only while the software renderer has the authority. Otherwise OpenGL changes its own
    // surfaces, and sending the software copy over them would be wrong.
    if (gl_sw_authority_24bit) gl_mark_vram_dirty_wrapped(x, y, w, h);
    return !gl_ready || gl_sw_authority_24bit;
}

static void gl_fill_rect(int x, int y, int w, int h, u16 colour) {
    if (w < 1 || h < 1) return;
    // Asked before anything is filled: it may read VRAM back, which would overwrite a fill that
    // had already been made in software.
    const bool software = only_software(x, y, w, h);
    if (software || gl_dual_raster) sw_fill_rect(x, y, w, h, colour);
    if (!software) gl_fill_surfaces(x, y, w, h, colour);
}

static void gl_copy_rect(int sx, int sy, int dx, int dy, int w, int h) {
    if (w < 1 || h < 1) return;
    // Only the destination is passed on, as the source keeps its contents and needs no marking.
    const bool software = only_software(dx, dy, w, h);
    if (software || gl_dual_raster) sw_copy_rect(sx, sy, dx, dy, w, h);
    if (!software) gl_copy_on_surfaces(sx, sy, dx, dy, w, h);
}

// Goes before each read from the software renderer's VRAM, which falls behind while OpenGL draws
// alone.
static void bring_vram_back() {
    gl_sync_display_depth();
    gl_readback_vram();
}

static int gl_read_rgba(u32* out, int stride_bytes, int x, int y, int w, int h) {
    bring_vram_back();
    return sw_read_rgba(out, stride_bytes, x, y, w, h);
}

// The scale is the one that the rows have room for: callers may want less than what is drawn.
static int gl_read_scaled_rgba(u32* out, int stride_bytes, int x, int y, int w, int h) {
    if (w < 1 || h < 1) return 0;
    // Rows of 5120 bytes hold 1280 pixels, so a width of 320 gives scale 4. The division rounds
    // down, so the scaled rows never exceed the stride. The test above also keeps w from being 0
    // here.
    const int scale = stride_bytes / 4 / w;
    gl_sync_display_depth();
    // In these cases the picture comes unscaled from the software renderer, even when the rows
    // have room for more. The caller has to go by the returned value to tell.
    if (scale <= 1 || !gl_ready || gl_sw_authority_24bit) return gl_read_rgba(out, stride_bytes, x, y, w, h);
    gl_read_surface(out, stride_bytes, x, y, w, h, scale);
    // The number of pixels written: 320 by 240 at scale 2 gives 640 * 480 = 307200.
    return w * scale * h * scale;
}

static void gl_write_pixel(int x, int y, u16 value) {
    // The sync must precede the write. If it reads VRAM back, it would otherwise replace the new
    // pixel with the old one.
    gl_sync_display_depth();
    sw_write_pixel(x, y, value);
    gl_mark_vram_dirty_wrapped(x, y, 1, 1);
}

static u16 gl_read_pixel(int x, int y) {
    bring_vram_back();
    return sw_read_pixel(x, y);
}

// Uploads go into the software renderer's VRAM whoever has the authority, and reach the graphics
// card through the dirty marks. The same order as for a single pixel applies: sync, write, mark.
static void gl_upload_rect(int x, int y, int w, int h, const u16* source) {
    gl_sync_display_depth();
    sw_upload_rect(x, y, w, h, source);
    gl_log_vram_event(VRAM_WRITTEN, {x, y, x + w - 1, y + h - 1});
    gl_mark_vram_dirty_wrapped(x, y, w, h);
}

static void gl_download_rect(int x, int y, int w, int h, u16* destination) {
    bring_vram_back();
    sw_download_rect(x, y, w, h, destination);
}

// Entries that point straight at sw_ functions need no wrapper, because the OpenGL side reads that
// state from the software renderer, such as the drawing area. State with a copy in gl_draw_state
// goes through the gl_ functions above. C++ wants the members in the order in which
// RendererBackend declares them.
const RendererBackend opengl_backend = {
    .name = "opengl",
    .init = sw_backend_init,
    .set_internal_scale = gl_set_internal_scale,
    .get_internal_scale = gl_get_internal_scale,
    .set_texture_filter = gl_set_texture_filter,
    .get_texture_filter = gl_get_texture_filter,
    .set_semi_transparency = sw_set_semi_transparency,
    .set_mask_bits = sw_set_mask_bits,
    .set_texture_window = sw_set_texture_window,
    .set_texture_colour = gl_set_texture_colour,
    .set_precise_vertices = gl_set_precise_vertices,
    .set_vertex_depths = gl_set_vertex_depths,
    .fill_rect = gl_fill_rect,
    .copy_rect = gl_copy_rect,
    .draw_flat_triangle = gl_draw_flat_triangle,
    .draw_shaded_triangle = gl_draw_shaded_triangle,
    .draw_textured_triangle = gl_draw_textured_triangle,
    .draw_shaded_textured_triangle = gl_draw_shaded_textured_triangle,
    .draw_flat_rect = gl_draw_flat_rect,
    .draw_textured_rect = gl_draw_textured_rect,
    .draw_textured_rect_uv = gl_draw_textured_rect_uv,
    .draw_flat_line = gl_draw_flat_line,
    .draw_shaded_line = gl_draw_shaded_line,
    .read_rgba = gl_read_rgba,
    .read_scaled_rgba = gl_read_scaled_rgba,
    .write_pixel = gl_write_pixel,
    .read_pixel = gl_read_pixel,
    .upload_rect = gl_upload_rect,
    .download_rect = gl_download_rect,
    .set_drawing_area = sw_set_drawing_area,
    .get_drawing_area = sw_get_drawing_area,
    .set_drawing_offset = sw_set_drawing_offset,
    .set_wide_surface = gl_set_wide_surface,
    .set_wide_region = gl_set_wide_region,
    .select_wide_surface = gl_select_wide_surface,
    .deselect_wide_surface = gl_deselect_wide_surface,
    .fill_wide_rows = gl_fill_wide_rows,
    .fill_wide_margins = gl_fill_wide_margins,
    .read_wide_rgba = gl_read_wide_rgba,
    .read_wide_surface_rgba = gl_read_wide_surface_rgba,
};
