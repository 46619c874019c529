// Where the whole of VRAM can't be held at the wanted scale, the columns that are displayed have surfaces of
// their own at that scale, and the whole stays at the console's.
#pragma once

#include "gpu/opengl/surfaces.h"

extern GlSurface gl_hires_windows[4];
extern i32 gl_hires_window_count;
extern u32 gl_hires_window_created; // since gl_init

// The one that holds what was displayed last, else the first; null = there is none.
const GlSurface* gl_displayed_hires_window();
u64 gl_hires_window_memory(); // bytes of all

// The surface that covers VRAM columns [x0, x1), made when needed; null when there can't be one.
const GlSurface* gl_hires_window_for_span(i32 x0, i32 x1);
void gl_delete_hires_windows();

// Calls work with each surface that drawing must reach.
template <typename Work> void gl_for_surfaces(Work work) {
    for (i32 i = 0; i < gl_hires_window_count; i++) work(gl_hires_windows[i]);
    work(gl_vram_surface);
}
