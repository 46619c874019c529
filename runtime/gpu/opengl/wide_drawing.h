// Textured polygons of a widened picture from their precise positions, past the edges that the console's
// words can hold.
#pragma once

#include "base/types.h"

C_LINKAGE_BEGIN

typedef struct PreciseVertex {
    double xw, yw, w; // homogeneous position
    double u, v;      // texels
    double r, g, b;   // 0 to 1
} PreciseVertex;
int gl_wide_drawing_active(void);
// Cut off at the drawing area and the wide surface, and where it comes too close to the viewer.
void gl_draw_precise_triangle(const PreciseVertex vertices[3], u32 texpage, u32 clut_x, u32 clut_y, int raw,
                              int semi_mode, int perspective);

C_LINKAGE_END
