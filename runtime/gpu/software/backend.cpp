// Drawing state of the software renderer, its VRAM operations, and how each of them reaches the
// high-resolution mirror: there, a VRAM pixel is a block of scale x scale pixels.
#include "gpu/software/backend.h"

#include "gpu/gpu.h"
#include "gpu/software/surface.h"

#include <algorithm>
#include <cstdlib>
#include <cstring>

// Belongs to whoever calls sw_backend_init; it is neither allocated nor freed here.
u16* sw_vram;
i32 sw_area_x1, sw_area_y1, sw_area_x2 = VRAM_WIDTH - 1, sw_area_y2 = VRAM_HEIGHT - 1;
i32 sw_semi_enabled, sw_semi_mode;
i32 sw_mask_set, sw_mask_check;
u8 sw_tw_mask_x, sw_tw_mask_y, sw_tw_offset_x, sw_tw_offset_y;
u8 sw_tex_r = 16, sw_tex_g = 16, sw_tex_b = 16;
i32 sw_raw_texture;
i32 sw_texture_filter;
u16* sw_hires;
i32 sw_internal_scale = 1, sw_scaled_width = VRAM_WIDTH, sw_scaled_height = VRAM_HEIGHT;
i32 sw_precise_valid, sw_precise_x[3], sw_precise_y[3];
i32 sw_depth_valid;
float sw_depth_w[3];
u32 sw_perspective_triangles;
u32 gpu_perspective_triangle_count() { return sw_perspective_triangles; }
bool sw_plain_loops;

// Resets area, blending, mask, window and modulation, but leaves the scale, the mirror and the
// filter as they were.
void sw_backend_init(u16* vram) {
    sw_vram = vram;
    sw_set_drawing_area(0, 0, VRAM_WIDTH - 1, VRAM_HEIGHT - 1);
    sw_set_semi_transparency(0, 0);
    sw_set_mask_bits(0, 0);
    sw_set_texture_window(0);
    sw_set_texture_colour(128, 128, 128, 0);
}

// A new mirror is black until drawing or an upload reaches it.
void sw_set_internal_scale(int scale) {
    scale = std::clamp(scale, 1, 4);
    free(sw_hires);
    sw_hires = nullptr;
    sw_release_wide_surfaces();
    if (scale > 1) {
        sw_hires = (u16*)calloc((size_t)VRAM_WIDTH * VRAM_HEIGHT * scale * scale, sizeof(u16));
        // Without memory the scale drops to 1, so that a null mirror and scale 1 go together and
        // the sizes below match what exists.
        if (!sw_hires) scale = 1;
    }
    sw_internal_scale = scale;
    sw_scaled_width = VRAM_WIDTH * scale;
    sw_scaled_height = VRAM_HEIGHT * scale;
}

int sw_get_internal_scale() { return sw_internal_scale; }
int sw_set_texture_filter(int mode) { return sw_texture_filter = mode != 0; }
int sw_get_texture_filter() { return sw_texture_filter; }

void sw_set_semi_transparency(int enabled, int mode) {
    sw_semi_enabled = enabled;
    sw_semi_mode = mode & 3;
}

void sw_set_mask_bits(int set_mask, int check_mask) {
    sw_mask_set = set_mask;
    sw_mask_check = check_mask;
}

// Four fields of five bits: 0x0C02 gives a horizontal mask of 2 and a horizontal offset of 3,
// which is 24 texels.
void sw_set_texture_window(u32 bits) {
    sw_tw_mask_x = bits & 31;
    sw_tw_mask_y = bits >> 5 & 31;
    sw_tw_offset_x = bits >> 10 & 31;
    sw_tw_offset_y = bits >> 15 & 31;
}

// Eight bits become five: 128 turns into 16, which leaves a texel unchanged, and 255 into 31.
void sw_set_texture_colour(int r, int g, int b, int raw) {
    sw_tex_r = (u8)(r >> 3);
    sw_tex_g = (u8)(g >> 3);
    sw_tex_b = (u8)(b >> 3);
    sw_raw_texture = raw;
}

void sw_set_precise_vertices(int valid, int x0, int y0, int x1, int y1, int x2, int y2) {
    sw_precise_valid = valid != 0;
    sw_precise_x[0] = x0, sw_precise_x[1] = x1, sw_precise_x[2] = x2;
    sw_precise_y[0] = y0, sw_precise_y[1] = y1, sw_precise_y[2] = y2;
}

void sw_set_vertex_depths(int valid, float w0, float w1, float w2) {
    // Perspective needs all three weights: a single zero or negative one turns it off for the
    // whole triangle. The result is 0 or 1, so it can be added to the count below.
    sw_depth_valid = valid && w0 > 0 && w1 > 0 && w2 > 0;
    sw_depth_w[0] = w0, sw_depth_w[1] = w1, sw_depth_w[2] = w2;
    sw_perspective_triangles += sw_depth_valid;
}

// Each edge is clamped by itself and the edges are not sorted: a right edge left of the left one
// stays so, and the area is empty.
void sw_set_drawing_area(int x1, int y1, int x2, int y2) {
    sw_area_x1 = std::clamp(x1, 0, VRAM_WIDTH - 1);
    sw_area_y1 = std::clamp(y1, 0, VRAM_HEIGHT - 1);
    sw_area_x2 = std::clamp(x2, 0, VRAM_WIDTH - 1);
    sw_area_y2 = std::clamp(y2, 0, VRAM_HEIGHT - 1);
}

void sw_get_drawing_area(int* x1, int* y1, int* x2, int* y2) {
    *x1 = sw_area_x1, *y1 = sw_area_y1, *x2 = sw_area_x2, *y2 = sw_area_y2;
}

void sw_set_drawing_offset(int, int) {} // the coordinates arrive with the offset applied

// Cuts the inclusive clip rectangle down to the surface, so that a loop bounded by it stays inside
// the pixel buffer. It works on a copy; the caller's surface keeps its own clip.
SwSurface sw_clipped(SwSurface surface) {
    surface.clip_x1 = std::max(surface.clip_x1, 0);
    surface.clip_y1 = std::max(surface.clip_y1, 0);
    surface.clip_x2 = std::min(surface.clip_x2, surface.width - 1);
    surface.clip_y2 = std::min(surface.clip_y2, surface.height - 1);
    return surface;
}

SwSurface sw_vram_surface() {
    return {sw_vram, VRAM_WIDTH, VRAM_HEIGHT, 1, sw_area_x1, sw_area_y1, sw_area_x2, sw_area_y2};
}

// The inclusive right and bottom edges must take in the whole last block: at scale 2, column 319
// covers 638 and 639, hence 2 * 319 + 1.
SwSurface sw_hires_surface() {
    const int s = sw_internal_scale;
    return {sw_hires,       sw_scaled_width, sw_scaled_height,       s,
            s * sw_area_x1, s * sw_area_y1,  s * sw_area_x2 + s - 1, s * sw_area_y2 + s - 1};
}

// VRAM rectangles wrap at both edges: calls work(x, y, w, column) for each unbroken piece of a row, `column`
// counting from the rectangle's left edge.
template <typename Work> static void for_row_pieces(int x, int y, int w, Work work) {
    // With x = 1000 and w = 50 the pieces are 24 pixels at 1000 with column 0, then 26 pixels at 0
    // with column 24. The mask also brings a negative x into range: -8 becomes 1016.
    for (int column = 0; column < w;) {
        const int at = (x + column) & 1023;
        const int piece = std::min(w - column, VRAM_WIDTH - at);
        work(at, y & 511, piece, column);
        column += piece;
    }
}

static u16* mirror_row(int y, int line) {
    return sw_hires + ((i64)y * sw_internal_scale + line) * sw_scaled_width;
}

// Repeats a piece of a VRAM row in the mirror, each pixel as a block.
static void mirror_piece(int x, int y, int w) {
    // The piece must lie within one VRAM row, as for_row_pieces delivers it, because nothing wraps
    // here. The first line of blocks is built pixel by pixel, and the other lines are copies of
    // it.
    const int s = sw_internal_scale;
    const u16* source = sw_vram + y * VRAM_WIDTH + x;
    u16* first = mirror_row(y, 0) + x * s;
    for (int i = 0; i < w; i++) std::fill_n(first + i * s, s, source[i]);
    for (int line = 1; line < s; line++)
        memcpy(mirror_row(y, line) + x * s, first, (size_t)w * s * sizeof(u16));
}

// Neither mask setting is consulted: the colour is stored as given, over protected pixels too.
void sw_fill_rect(int x, int y, int w, int h, u16 colour) {
    for (int i = 0; i < h; i++)
        for_row_pieces(x, y + i, w, [&](int at, int row, int piece, int) {
            std::fill_n(sw_vram + row * VRAM_WIDTH + at, piece, colour);
            for (int line = 0; sw_hires && line < sw_internal_scale; line++)
                std::fill_n(mirror_row(row, line) + at * sw_internal_scale, piece * sw_internal_scale,
                            colour);
        });
}

// Rows are read whole before they are written, from top to bottom: an overlap further down reads what this
// copy has written.
void sw_copy_rect(int sx, int sy, int dx, int dy, int w, int h) {
    if (w <= 0 || h <= 0) return;
    // One VRAM row is all that the buffer below can hold.
    w = std::min<int>(w, VRAM_WIDTH);
    const int s = sw_internal_scale;
    const u16 forced = sw_mask_set ? 0x8000 : 0;
    u16 row[VRAM_WIDTH];
    // The mirror is copied from its own pixels, not rebuilt from VRAM, so detail drawn at the
    // higher resolution survives the move.
    u16* blocks =
        sw_hires ? (u16*)malloc((size_t)w * s * s * sizeof(u16)) : nullptr; // s lines of the source row
    for (int i = 0; i < h; i++) {
        for_row_pieces(sx, sy + i, w, [&](int at, int y, int piece, int column) {
            memcpy(row + column, sw_vram + y * VRAM_WIDTH + at, piece * sizeof(u16));
            for (int line = 0; blocks && line < s; line++)
                memcpy(blocks + (line * w + column) * s, mirror_row(y, line) + at * s,
                       piece * s * sizeof(u16));
        });
        // The target wraps pixel by pixel, since the mask check has to decide for each one
        // separately.
        for (int k = 0; k < w; k++) {
            const int x = (dx + k) & 1023, y = (dy + i) & 511;
            u16& target = sw_vram[y * VRAM_WIDTH + x];
            // The 1x pixel decides for its whole block: where it is protected, the mirror is left
            // alone as well, and the two stay in step.
            if (sw_mask_check && target & 0x8000) continue;
            target = row[k] | forced;
            for (int line = 0; blocks && line < s; line++)
                for (int m = 0; m < s; m++)
                    mirror_row(y, line)[x * s + m] = blocks[(line * w + k) * s + m] | forced;
        }
    }
    free(blocks);
}

void sw_write_pixel(int x, int y, u16 value) {
    x &= 1023, y &= 511;
    sw_vram[y * VRAM_WIDTH + x] = value;
    // Has to follow the write above, because mirror_piece takes its colours from VRAM.
    if (sw_hires) mirror_piece(x, y, 1);
}

u16 sw_read_pixel(int x, int y) { return sw_vram[(y & 511) * VRAM_WIDTH + (x & 1023)]; }

// The source is packed, w pixels to a row without padding, even where the rectangle wraps in VRAM.
// Pixels are stored unchanged, whatever the mask settings say.
void sw_upload_rect(int x, int y, int w, int h, const u16* source) {
    if (!source || !sw_vram) return;
    for (int i = 0; i < h; i++)
        for_row_pieces(x, y + i, w, [&](int at, int row, int piece, int column) {
            memcpy(sw_vram + row * VRAM_WIDTH + at, source + (size_t)i * w + column, piece * sizeof(u16));
            if (sw_hires) mirror_piece(at, row, piece);
        });
}

// Gives the 1x pixels at any scale, in the same packed layout that sw_upload_rect takes.
void sw_download_rect(int x, int y, int w, int h, u16* destination) {
    if (!destination || !sw_vram) return;
    for (int i = 0; i < h; i++)
        for_row_pieces(x, y + i, w, [&](int at, int row, int piece, int column) {
            memcpy(destination + (size_t)i * w + column, sw_vram + row * VRAM_WIDTH + at,
                   piece * sizeof(u16));
        });
}

void sw_rgba_row(u32* out, const u16* pixels, int count) {
    for (int i = 0; i < count; i++) {
        const u32 p = pixels[i], r = p & 31, g = p >> 5 & 31, b = p >> 10 & 31;
        // The top three bits of each channel are repeated below it, so that 31 becomes 255 and not
        // 248; 16 becomes 132. Red moves from the lowest bits to the highest colour byte, and the
        // mask bit is dropped.
        out[i] = 0xFF000000 | (r << 3 | r >> 2) << 16 | (g << 3 | g >> 2) << 8 | (b << 3 | b >> 2);
    }
}

// The remainder of a negative number is negative in C++, hence the second step: -8 in 1024 gives
// -8, then 1016. A bit mask would not do, as the mirror is 3072 pixels wide at scale 3.
static int wrapped(int at, int size) { return (at % size + size) % size; }

// Reads a rectangle of a surface that wraps at its edges, as VRAM and the mirror do.
static int read_wrapped(const u16* pixels, int width, int height, u32* out, int stride_bytes, int x, int y,
                        int w, int h) {
    if (w <= 0 || h <= 0) return 0;
    for (int i = 0; i < h; i++) {
        // The stride counts bytes and may exceed the row's length; what lies between the rows is
        // not touched.
        u32* line = (u32*)((u8*)out + (i64)stride_bytes * i);
        const u16* row = pixels + (i64)wrapped(y + i, height) * width;
        for (int column = 0; column < w;) {
            const int at = wrapped(x + column, width), piece = std::min(w - column, width - at);
            sw_rgba_row(line + column, row + at, piece);
            column += piece;
        }
    }
    return w * h;
}

int sw_read_rgba(u32* out, int stride_bytes, int x, int y, int w, int h) {
    return read_wrapped(sw_vram, VRAM_WIDTH, VRAM_HEIGHT, out, stride_bytes, x, y, w, h);
}

// The position and size are given at 1x, but the output is larger: 320 x 240 at scale 2 writes 640
// x 480 pixels and returns 307200. The buffer and stride must allow for that. Without a mirror the
// 1x picture is written instead.
int sw_read_scaled_rgba(u32* out, int stride_bytes, int x, int y, int w, int h) {
    if (!sw_hires) return sw_read_rgba(out, stride_bytes, x, y, w, h);
    const int s = sw_internal_scale;
    return read_wrapped(sw_hires, sw_scaled_width, sw_scaled_height, out, stride_bytes, x * s, y * s, w * s,
                        h * s);
}

// Entries are matched by position alone, so their order must be that of the members of
// RendererBackend. Neighbours of the same type, such as sw_fill_wide_rows's fellow readers of
// state sw_get_internal_scale and sw_get_texture_filter, could be swapped without an error from
// the compiler.
const RendererBackend software_backend = {
    "software",
    sw_backend_init,
    sw_set_internal_scale,
    sw_get_internal_scale,
    sw_set_texture_filter,
    sw_get_texture_filter,
    sw_set_semi_transparency,
    sw_set_mask_bits,
    sw_set_texture_window,
    sw_set_texture_colour,
    sw_set_precise_vertices,
    sw_set_vertex_depths,
    sw_fill_rect,
    sw_copy_rect,
    sw_draw_flat_triangle,
    sw_draw_shaded_triangle,
    sw_draw_textured_triangle,
    sw_draw_shaded_textured_triangle,
    sw_draw_flat_rect,
    sw_draw_textured_rect,
    sw_draw_textured_rect_uv,
    sw_draw_flat_line,
    sw_draw_shaded_line,
    sw_read_rgba,
    sw_read_scaled_rgba,
    sw_write_pixel,
    sw_read_pixel,
    sw_upload_rect,
    sw_download_rect,
    sw_set_drawing_area,
    sw_get_drawing_area,
    sw_set_drawing_offset,
    sw_set_wide_surface,
    sw_set_wide_region,
    sw_select_wide_surface,
    sw_deselect_wide_surface,
    sw_fill_wide_rows,
    sw_fill_wide_margins,
    sw_read_wide_rgba,
    sw_read_wide_surface_rgba,
};
