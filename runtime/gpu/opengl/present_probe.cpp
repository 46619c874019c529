#include "gpu/opengl/present_probe.h"

#include "base/environment.h"
#include "base/host_clock.h"
#include "base/host_services.h"
#include "base/trace_ring.h"

static TraceRing<PresentProbe, PRESENT_PROBES> probes;

// False when nothing lies there.
static bool read_middle(u8 (&colour)[3], GLuint framebuffer, const GlRect& rect) {
    if (rect.w < 1 || rect.h < 1) return false;
    u8 pixel[4]; // blue first
    gl_read_from(framebuffer);
    gl.ReadPixels(rect.x + rect.w / 2, rect.y + rect.h / 2, 1, 1, GL_BGRA, GL_UNSIGNED_BYTE, pixel);
    for (i32 i = 0; i < 3; i++) colour[i] = pixel[2 - i];
    return true;
}

void gl_present_probe(PresentKind kind, const GlRect& source, const GlRect& target, GLuint drawn_on,
                      const GlRect& texels) {
    static const char* const wish = env_text("PSX_GL_PRESENT_PROBE");
    PresentProbe& probe = probes.next();
    probe = {};
    probe.frame = (u32)frame_number, probe.ms = host_ticks();
    probe.kind = kind, probe.source = source, probe.target = target;
    probe.probed = wish && *wish == '1';
    if (!probe.probed) return;
    probe.error = (u16)gl.GetError();
    probe.shown_known = read_middle(probe.shown, 0, target);
    probe.drawn_known = drawn_on && read_middle(probe.drawn, drawn_on, texels);
}

u64 gl_present_probe_count() { return probes.sequence; }

int gl_present_probe_at(u64 index, PresentProbe* out) {
    if (index >= probes.sequence || probes.sequence - index > PRESENT_PROBES) return 0;
    *out = probes.records[index % PRESENT_PROBES];
    return 1;
}
