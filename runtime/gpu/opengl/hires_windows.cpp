#include "gpu/opengl/hires_windows.h"

GlSurface gl_hires_windows[4];
i32 gl_hires_window_count;

const GlSurface* gl_hires_window_for_span(i32, i32) { return nullptr; }
void gl_delete_hires_windows() {}
