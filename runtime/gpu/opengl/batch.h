// Collects triangles until something that they depend on changes, then draws them in one call. Blending,
// textures, palettes and texture windows travel with the vertices, so neighbours may differ in all of them.
#pragma once

#include "gpu/opengl/custom_textures.h"
#include "gpu/opengl/vram_rects.h"

#include "base/types.h"

struct GlVertex {
    float x, y;      // VRAM pixels
    float u, v;      // texels
    float depth;     // weight for perspective; 0 = without
    float colour[3]; // 1 = full, or unchanged texels
    u8 limits[4];    // of the texels: lowest u and v, highest u and v
    u32 texture;     // bits 0-4 page, 5-6 depth (3 = none), 7 raw, 8-10 blending (mode + 1), 11-29 palette
    u32 window;      // bits 0-19 texture window, 20 sets the mask bit
};

struct GlPrimitive {
    bool textured;
    i32 blending;     // 0 none, else mode + 1
    i32 filter;       // 0 nearest, 1 bilinear, 2 stable
    VramRect covered; // inside the drawing area
    i32 stretched;    // on a wide surface: 0 no, 1 across its width, 2 beyond the picture's old edges
    GlCustomTexture texture;
};

bool gl_create_batch();
void gl_delete_batch();

// Triangles that the GPU draws as one: no pixel is covered twice.
void gl_emit(const GlPrimitive& primitive, const GlVertex* vertices, i32 count);
void gl_flush_batch();
