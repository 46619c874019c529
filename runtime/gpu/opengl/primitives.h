// From the GPU's primitives to triangles of the batch.
#pragma once

#include "base/types.h"

// What the software renderer's state of the same primitive doesn't hold as exactly.
struct GlDrawState {
    float texture_colour[3]; // 1 = unchanged texels
    i32 texture_filter;      // 0 nearest, 1 bilinear, 2 stable
    // Of the next triangle alone.
    bool precise, perspective;
    float precise_x[3], precise_y[3], depth[3];
};
extern GlDrawState gl_draw_state;

void gl_emit_triangle(const i32 (&x)[3], const i32 (&y)[3], const u16 (&colours)[3]);
void gl_emit_textured_triangle(const i32 (&x)[3], const i32 (&y)[3], const i32 (&u)[3], const i32 (&v)[3],
                               const float (&colours)[3][3], u32 clut_x, u32 clut_y, u32 texpage, bool raw);
// Texels keep within the limits: lowest u and v, highest u and v.
struct PreciseVertex;
void gl_emit_precise_triangle(const PreciseVertex (&corners)[3], const u8 (&limits)[4], u32 clut_x,
                              u32 clut_y, u32 texpage, bool raw, bool perspective);
void gl_emit_rect(i32 x, i32 y, i32 w, i32 h, u16 colour);
// From (u0, v0) to just before (u1, v1).
void gl_emit_textured_rect(i32 x, i32 y, i32 w, i32 h, i32 u0, i32 v0, i32 u1, i32 v1, u32 clut_x, u32 clut_y,
                           u32 texpage);
void gl_emit_line(i32 x0, i32 y0, i32 x1, i32 y1, u16 c0, u16 c1);
