// What the software rasterisers share: the surfaces they draw on, the arithmetic of a pixel on its way into
// one, and the row writers that apply it to eight pixels at a time.
#pragma once

#include "gpu/software/backend.h"

// One drawing target. The clip rectangle is inclusive and lies inside the surface.
struct SwSurface {
    u16* pixels;
    i32 width, height; // the row stride is the width
    i32 scale;
    i32 clip_x1, clip_y1, clip_x2, clip_y2;

    u16* row(int y) const { return pixels + (i64)y * width; }
};

SwSurface sw_clipped(SwSurface surface); // pulls the clip rectangle inside
SwSurface sw_vram_surface();
SwSurface sw_hires_surface(); // only while sw_hires is set
SwSurface sw_wide_surface();  // only while sw_wide_current is set

extern u16* sw_wide_current;
int sw_wide_place(int x); // of a 1x column on the wide surface, before scaling
bool sw_wide_covers_display(int x, int w);
i32 sw_wide_surface_width(); // 1x

// The current primitive on a part of the wide surface: its columns grow by a factor about one that stays.
struct SwWidePart {
    SwSurface surface; // clipped to the part
    float factor, centre;
    bool whole_columns; // 1x, whatever the surface's scale

    int place(float x) const; // of a 1x column, in the surface's pixels
};
struct SwWideParts {
    SwWidePart parts[3];
    int count;

    const SwWidePart* begin() const { return parts; }
    const SwWidePart* end() const { return parts + count; }
};
SwWideParts sw_wide_parts(); // only while sw_wide_current is set

void sw_release_wide_surfaces();

void sw_rgba_row(u32* out, const u16* pixels, int count);

// The arithmetic works on one pixel (int) and on eight side by side (Lanes) alike.
typedef i16 Lanes __attribute__((vector_size(16)));
enum { LANES = 8 };

enum { BLEND_NONE = -1, BLEND_AVERAGE, BLEND_ADD, BLEND_SUBTRACT, BLEND_ADD_QUARTER };

template <typename Pixels> inline Pixels lower_of(Pixels a, Pixels b) { return a < b ? a : b; }
template <typename Pixels> inline Pixels higher_of(Pixels a, Pixels b) { return a > b ? a : b; }

template <int Mode, typename Pixels> inline Pixels blend_component(Pixels back, Pixels front) {
    const Pixels none = back ^ back, full = none + 31;
    if constexpr (Mode == BLEND_AVERAGE) return (back + front) >> 1;
    if constexpr (Mode == BLEND_ADD) return lower_of<Pixels>(back + front, full);
    if constexpr (Mode == BLEND_SUBTRACT) return higher_of<Pixels>(back - front, none);
    if constexpr (Mode == BLEND_ADD_QUARTER) return lower_of<Pixels>(back + (front >> 2), full);
}

// Bit 15 of the result is clear.
template <int Mode, typename Pixels> inline Pixels blend(Pixels back, Pixels front) {
    if constexpr (Mode == BLEND_NONE)
        return front;
    else
        return blend_component<Mode, Pixels>(back & 31, front & 31) |
               blend_component<Mode, Pixels>(back >> 5 & 31, front >> 5 & 31) << 5 |
               blend_component<Mode, Pixels>(back >> 10 & 31, front >> 10 & 31) << 10;
}

// Texel times colour, where 16 leaves a component as it is. Bit 15 of the result is clear.
template <typename Pixels> inline Pixels modulate(Pixels texel, Pixels colour) {
    const Pixels full = (texel ^ texel) + 31;
    return lower_of<Pixels>((texel & 31) * (colour & 31) >> 4, full) |
           lower_of<Pixels>((texel >> 5 & 31) * (colour >> 5 & 31) >> 4, full) << 5 |
           lower_of<Pixels>((texel >> 10 & 31) * (colour >> 10 & 31) >> 4, full) << 10;
}

// How pixels of the current primitive enter a surface.
struct PixelRules {
    int blend = sw_semi_enabled ? sw_semi_mode : BLEND_NONE;
    bool check_mask = sw_mask_check != 0;
    u16 forced = sw_mask_set ? 0x8000 : 0;
};

void put_pixel(u16* target, u16 colour, const PixelRules& rules);
// The colour is the modulation, or RAW_TEXEL. Texels of value 0 are transparent; bit 15 lets a texel blend.
constexpr u32 RAW_TEXEL = 0x10000;
void put_texel(u16* target, u16 texel, u32 colour, const PixelRules& rules);

// Rows: what colours the pixels, ready in buffers that may be read up to a multiple of LANES.
enum RowKind { ROW_FLAT, ROW_COLOURS, ROW_TEXELS, ROW_TEXELS_FLAT, ROW_TEXELS_COLOURS, ROW_KINDS };
struct RowSource {
    const u16* texels;
    const u16* colours; // one a pixel
    u16 colour;         // of the kinds with one for all
};
typedef void (*RowWriter)(u16* target, u32 count, const RowSource& source, u16 forced);
RowWriter row_writer(RowKind kind, const PixelRules& rules);
enum { ROW_CHUNK = 256 }; // pixels that the buffers of a row hold

// Uses the plain loops everywhere: what the fast ones are measured and tested against.
extern bool sw_plain_loops;
