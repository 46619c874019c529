// Where the whole of VRAM can't be held at the wanted scale, the columns that are displayed have surfaces of
// their own at that scale, and the whole stays at the console's.
#pragma once

#include "gpu/opengl/surfaces.h"

extern GlSurface gl_hires_windows[4];
extern i32 gl_hires_window_count;

// The surface that covers VRAM columns [x0, x1), made when needed; null when there can't be one.
const GlSurface* gl_hires_window_for_span(i32 x0, i32 x1);
void gl_delete_hires_windows();

// Calls work with each surface that drawing must reach.
template <typename Work> void gl_for_surfaces(Work work) {
    for (i32 i = 0; i < gl_hires_window_count; i++) work(gl_hires_windows[i]);
    work(gl_vram_surface);
}
