// What the latest pictures in the window came from, where they stood and, with PSX_GL_PRESENT_PROBE=1, which
// colour their middle had, here and there: tells a black window from a black picture.
#pragma once

#include "gpu/opengl/state.h"

enum PresentKind : u8 { PRESENT_DISPLAY, PRESENT_WIDE, PRESENT_PIXELS, PRESENT_BLACK, PRESENT_BLEND };

struct PresentProbe {
    u32 frame, ms;
    PresentKind kind;
    GlRect source, target;
    bool probed; // or none of what follows is known
    u16 error;   // of OpenGL
    bool shown_known, drawn_known;
    u8 shown[3], drawn[3]; // red, green, blue: in the window, and on the surface that it came from
};
enum { PRESENT_PROBES = 4096 };

// Before anything is drawn over the picture. `source` lies in VRAM or, of a wide picture, on its surface;
// `texels` are the same in pixels of the framebuffer `drawn_on`, 0 = there is none to look at.
void gl_present_probe(PresentKind kind, const GlRect& source, const GlRect& target, GLuint drawn_on = 0,
                      const GlRect& texels = {});
u64 gl_present_probe_count();
int gl_present_probe_at(u64 index, PresentProbe* out); // 0 = not there yet, or no longer
