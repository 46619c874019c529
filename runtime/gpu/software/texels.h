// Texels out of VRAM: single ones, nearest or bilinear, and whole rows for the fast loops.
#pragma once

#include "base/types.h"

struct TextureSource {
    u32 texpage; // as the texture-page word: bits 0-3 x, 4 y, 7-8 depth
    u32 clut_x, clut_y;
};

u16 sw_fetch_texel(u32 u, u32 v, u32 texpage, u32 clut_x, u32 clut_y);
u16 sw_fetch_texel_filtered(u32 texpage, u32 clut_x, u32 clut_y, float u, float v);

// From a pixel's coordinates to where the filter samples, in texels, by the surface's scale.
inline float sw_filter_offset(i32 scale) { return 0.5f / (float)scale - 0.015625f; }

// The texels that filtered samples may touch: those that the primitive itself uses.
void sw_triangle_uv_limits(const int x[3], const int y[3], const int u[3], const int v[3]);
void sw_rectangle_uv_limits(int u0, int u1, int v0, int v1);

// A texture prepared for one primitive: its palette in one piece, the texture window as masks.
struct PreparedTexture {
    explicit PreparedTexture(const TextureSource& source);
    u8 column(u8 u) const { return (u & keep_u) | set_u; }
    u8 row(u8 v) const { return (v & keep_v) | set_v; }
    // Texels at columns u[i] and rows v[i], or all of row v; both inside the texture window already.
    void fetch(const u8* u, const u8* v, u16* texels, u32 count) const;
    void fetch_row(const u8* u, u8 v, u16* texels, u32 count) const;
    void fetch_filtered(const float* u, const float* v, u16* texels, u32 count) const; // before the window

    u32 page_x, page_y, depth;
    u8 keep_u, set_u, keep_v, set_v;
    u16 palette[256];

  private:
    bool looked_up(u32 count) const;
    mutable u32 samples = 0; // filtered so far
    mutable bool all_known = false;
};

// Whether drawing the VRAM rectangle (inclusive corners) could change texels that the primitive itself reads:
// texture columns u0 to u1, rows v0 to v1.
bool sw_texture_meets(const TextureSource& source, int u0, int u1, int v0, int v1, int x1, int y1, int x2,
                      int y2);
