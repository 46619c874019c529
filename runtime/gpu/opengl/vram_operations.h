// The GPU's fills and copies on the surfaces, and their pixels for the host. Rectangles wrap at VRAM's edges.
#pragma once

#include "base/types.h"

void gl_fill_surfaces(i32 x, i32 y, i32 w, i32 h, u16 colour);
void gl_copy_on_surfaces(i32 sx, i32 sy, i32 dx, i32 dy, i32 w, i32 h);
// As 0xFFRRGGBB at `scale` times the console's resolution, whatever that of the surfaces.
void gl_read_surface(u32* out, i32 stride_bytes, i32 x, i32 y, i32 w, i32 h, i32 scale);
// Pixels of a framebuffer in the same form.
struct GlRect;
void gl_read_pixels(u32* out, i32 stride_bytes, u32 framebuffer, const GlRect& rect);
void gl_delete_copy_scratch();
