#include "gpu/opengl/present_probe.h"

#include "base/environment.h"
#include "base/host_clock.h"
#include "base/host_services.h"
#include "base/trace_ring.h"
#include "gpu/opengl/surfaces.h"

static TraceRing<PresentProbe, PRESENT_PROBES> probes;

static void read_colour(u8 (&colour)[3], GLuint framebuffer, i32 x, i32 y) {
    u8 pixel[4]; // blue first
    gl_read_from(framebuffer);
    gl.ReadPixels(x, y, 1, 1, GL_BGRA, GL_UNSIGNED_BYTE, pixel);
    for (i32 i = 0; i < 3; i++) colour[i] = pixel[2 - i];
}

void gl_present_probe(PresentKind kind, const GlRect& source, const GlRect& target) {
    static const char* const wish = env_text("PSX_GL_PRESENT_PROBE");
    PresentProbe& probe = probes.next();
    probe = {};
    probe.frame = (u32)frame_number, probe.ms = host_ticks();
    probe.kind = kind, probe.source = source, probe.target = target;
    if (!wish || *wish != '1') return;
    probe.error = (u16)gl.GetError();
    if (target.w > 0 && target.h > 0)
        read_colour(probe.shown, 0, target.x + target.w / 2, target.y + target.h / 2);
    probe.drawn_known = kind == PRESENT_DISPLAY && source.w > 0 && source.h > 0;
    const i32 scale = gl_vram_surface.scale;
    if (probe.drawn_known)
        read_colour(probe.drawn, gl_vram_surface.framebuffer, (source.x + source.w / 2) % 1024 * scale,
                    (source.y + source.h / 2) % 512 * scale);
}

u64 gl_present_probe_count() { return probes.sequence; }

int gl_present_probe_at(u64 index, PresentProbe* out) {
    if (index >= probes.sequence || probes.sequence - index > PRESENT_PROBES) return 0;
    *out = probes.records[index % PRESENT_PROBES];
    return 1;
}
