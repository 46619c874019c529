// Native-wide surfaces of the software renderer: wide pictures of what the display shows, up to four for
// games that change between frame buffers. Each has the display start's x as its key and takes every
// primitive a third time.
#include "gpu/gpu.h"
#include "gpu/software/surface.h"
#include "gpu/widescreen.h"
#include "gpu/widescreen_hooks.h"

#include <algorithm>
#include <cmath>
#include <cstdlib>

enum { WIDE_SURFACES = 4 };

static i32 sw_wide_width;  // 1x pixels; 0 = no wide surfaces
static i32 sw_wide_margin; // on each side
static i32 sw_wide_key;    // of the surface selected last
static i32 sw_wide_region_enabled;
static i32 sw_wide_x_offset;
static i32 sw_wide_clip_left, sw_wide_clip_right; // columns left out at the edges
// Belongs to one of sw_wide_buffers; while null, triangles are not drawn wide.
u16* sw_wide_current;
static struct {
    u16* pixels; // null = free
    i32 key;
} sw_wide_buffers[WIDE_SURFACES];

void sw_release_wide_surfaces() {
    for (auto& buffer : sw_wide_buffers) {
        free(buffer.pixels);
        buffer = {nullptr, -1};
    }
    // Would point into freed memory otherwise; the next selection makes a new surface.
    sw_wide_current = nullptr;
}

static u16* existing_surface(int key) {
    // A free slot can hold key 0 from the start, hence the look at pixels.
    for (const auto& buffer : sw_wide_buffers)
        if (buffer.pixels && buffer.key == key) return buffer.pixels;
    return nullptr;
}

// Makes the surface when it is missing and one is free.
static u16* sw_wide_surface_for_key(int key) {
    if (sw_wide_width <= 0) return nullptr;
    if (u16* pixels = existing_surface(key)) return pixels;
    // Nothing is evicted: with all four taken, a fifth key gets null. A failed calloc leaves
    // pixels null, so the slot stays free.
    for (auto& buffer : sw_wide_buffers) {
        if (buffer.pixels) continue;
        const size_t s = sw_internal_scale;
        // Sized for the present scale, which later reads and fills rely on.
        buffer = {(u16*)calloc(sw_wide_width * s * s * VRAM_HEIGHT, sizeof(u16)), key};
        return buffer.pixels;
    }
    return nullptr;
}

void sw_set_wide_surface(int width, int margin) {
    if (width <= 0) width = margin = 0;
    // Rows are width pixels long, so another width makes the old pictures unusable. Another margin
    // alone keeps them.
    if (width != sw_wide_width) sw_release_wide_surfaces();
    sw_wide_width = width;
    sw_wide_margin = margin;
}

void sw_set_wide_region(int enabled, int x_offset, int clip_left, int clip_right) {
    sw_wide_region_enabled = enabled;
    // Zeros when disabled let the placing and clipping code add them without asking.
    sw_wide_x_offset = enabled ? x_offset : 0;
    sw_wide_clip_left = enabled ? clip_left : 0;
    sw_wide_clip_right = enabled ? clip_right : 0;
}

void sw_select_wide_surface(int key) {
    sw_wide_current = sw_wide_surface_for_key(key);
    sw_wide_key = key;
}

void sw_deselect_wide_surface() { sw_wide_current = nullptr; }

SwSurface sw_wide_surface() {
    // Rows keep to the drawing area, columns don't, so primitives can reach the margins. The last
    // row is inclusive: at s = 2 an area ending at 239 ends at 479.
    const int s = sw_internal_scale;
    return sw_clipped({sw_wide_current, s * sw_wide_width, s * VRAM_HEIGHT, s, s * sw_wide_clip_left,
                       s * sw_area_y1, s * (sw_wide_width - sw_wide_clip_right) - 1, s * sw_area_y2 + s - 1});
}

i32 sw_wide_surface_width() { return sw_wide_width; }
static int base_width() { return sw_wide_width - 2 * sw_wide_margin; }

static bool composes_centre() {
    return widescreen_compose_centre && !sw_wide_region_enabled && base_width() > 0;
}

// With key 320, margin 54 and no offset, x = 320 lands at 54, the first column after the margin,
// and 300 at 34, inside it.
int sw_wide_place(int x) { return x + sw_wide_x_offset + sw_wide_margin - sw_wide_key; }

int SwWidePart::place(float x) const {
    // Stretches about centre: with centre 160 and factor 1.25, x = 0 goes to -40, which a margin
    // of 40 and key 0 put in column 0.
    if (factor != 1) x = (x - centre) * factor + centre;
    if (whole_columns) x = std::round(x);
    return (int)std::floor((x + (float)sw_wide_place(0)) * (float)surface.scale + 0.5f);
}

// The columns [from, to) of the wide surface, 1x.
static SwWidePart part_between(int from, int to, float factor, int centre) {
    SwSurface surface = sw_wide_surface();
    // Only narrows the clip; the end is inclusive, so neighbouring parts meet without sharing a
    // column.
    surface.clip_x1 = std::max(surface.clip_x1, from * surface.scale);
    surface.clip_x2 = std::min(surface.clip_x2, to * surface.scale - 1);
    return {surface, factor, (float)centre, false};
}

SwWideParts sw_wide_parts() {
    // Without a base width nothing counts as selected, which keeps the factor below from dividing
    // by 0.
    const int selected = base_width() > 0 ? nw_primitive_selected() : 0;
    if (selected != 2) {
        const float factor = selected && !sw_precise_valid ? (float)sw_wide_width / (float)base_width() : 1;
        return {{{sw_wide_surface(), factor, (float)sw_wide_key + (float)base_width() * 0.5f, true}}, 1};
    }
    const int left = sw_wide_place(sw_wide_key), right = left + base_width();
    const float factor = nw_edge_factor(sw_wide_width, base_width());
    // Each side is stretched about the display edge it touches, a point that keeps its place, so
    // the sides join the unscaled middle.
    return {{part_between(0, left, factor, sw_wide_key), part_between(left, right, 1, 0),
             part_between(right, sw_wide_width, factor, sw_wide_key + base_width())},
            3};
}

bool sw_wide_covers_display(int x, int w) {
    return x <= sw_wide_key && x + w - sw_wide_key >= base_width() && base_width() > 0;
}

// Fills columns [from, to) of some 1x rows; the columns are the surface's own.
static void fill_columns(u16* pixels, int y, int rows, int from, int to, u16 colour) {
    const int s = sw_internal_scale;
    // Rows are cut to the surface here, columns are not: callers must pass them already scaled and
    // within the width.
    const int last = std::min(s * (y + rows), s * VRAM_HEIGHT);
    for (int row = std::max(s * y, 0); row < last; row++)
        std::fill(pixels + (i64)row * s * sw_wide_width + from, pixels + (i64)row * s * sw_wide_width + to,
                  colour);
}

void sw_fill_wide_rows(int key, int y, int rows, u16 colour) {
    if (u16* pixels = sw_wide_surface_for_key(key))
        fill_columns(pixels, y, rows, 0, sw_internal_scale * sw_wide_width, colour);
}

void sw_fill_wide_margins(int key, int y, int rows, u16 colour, int sides) {
    u16* pixels = sw_wide_surface_for_key(key);
    const int width = sw_internal_scale * sw_wide_width, margin = sw_internal_scale * sw_wide_margin;
    // Margins that would meet or overlap are refused, as no middle would be left.
    if (!pixels || margin <= 0 || 2 * margin >= width) return;
    if (sides & 1) fill_columns(pixels, y, rows, 0, margin, colour);
    if (sides & 2) fill_columns(pixels, y, rows, width - margin, width, colour);
}

int sw_read_wide_rgba(u32* out, int stride_bytes, int key, int y, int rows) {
    const u16* pixels = existing_surface(key);
    const int s = sw_internal_scale, width = s * sw_wide_width, columns = std::min(width, stride_bytes / 4);
    if (!pixels || rows <= 0) return 0;
    for (int i = 0; i < s * rows; i++) {
        // Rows outside the surface repeat its first or last one.
        const int row = std::clamp(s * y + i, 0, s * VRAM_HEIGHT - 1);
        u32* const line = (u32*)((u8*)out + (i64)stride_bytes * i);
        // The complete row comes first, as VRAM's middle then replaces part of it. That needs
        // columns == width, or the middle could run past the line.
        sw_rgba_row(line, pixels + (i64)row * width, columns);
        // What was uploaded or copied stands in VRAM alone.
        if (composes_centre() && key >= 0 && key + base_width() <= VRAM_WIDTH && columns == width)
            sw_rgba_row(line + s * sw_wide_margin,
                        (sw_hires ? sw_hires : sw_vram) + (i64)(row * VRAM_WIDTH + key) * s,
                        s * base_width());
    }
    return s * rows * columns;
}

int sw_read_wide_surface_rgba(u32* out, int capacity, u32* out_w, u32* out_h, int key) {
    const u16* pixels = existing_surface(key);
    const int width = sw_internal_scale * sw_wide_width, height = sw_internal_scale * VRAM_HEIGHT;
    // capacity counts pixels, not bytes.
    if (!pixels || capacity < width * height) return 0;
    // Rows lie without gaps, so the picture converts as one long row.
    sw_rgba_row(out, pixels, width * height);
    if (out_w) *out_w = width;
    if (out_h) *out_h = height;
    return width * height;
}
