// What the latest pictures in the window came from, where they stood and, with PSX_GL_PRESENT_PROBE=1, which
// colour their middle had: tells a black window from a black picture.
#pragma once

#include "gpu/opengl/state.h"

enum PresentKind : u8 { PRESENT_DISPLAY, PRESENT_PIXELS = 2, PRESENT_BLACK, PRESENT_BLEND };

struct PresentProbe {
    u32 frame, ms;
    PresentKind kind;
    u16 error; // of OpenGL
    GlRect source, target;
    u8 shown[3], drawn[3]; // red, green, blue: in the window, and in VRAM's picture
    bool drawn_known;
};
enum { PRESENT_PROBES = 4096 };

// `source` in VRAM where the kind is PRESENT_DISPLAY. Before anything is drawn over the picture.
void gl_present_probe(PresentKind kind, const GlRect& source, const GlRect& target);
u64 gl_present_probe_count();
int gl_present_probe_at(u64 index, PresentProbe* out); // 0 = not there yet, or no longer
