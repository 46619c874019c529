#include "gpu/opengl/wide_drawing.h"

int gl_wide_drawing_active() { return 0; }
void gl_count_oversized_wide(int) {}
void gl_draw_precise_triangle(const PreciseVertex*, u32, u32, u32, int, int, int) {}
