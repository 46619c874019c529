#include "base/diagnostics.h"

#include "gpu/opengl/blending.h"
#include "gpu/opengl/opengl.h"
#include "gpu/opengl/present_probe.h"
#include "gpu/opengl/presentation.h"
#include "gpu/opengl/render_passes.h"
#include "gpu/opengl/vram_copies.h"
#include "gpu/opengl/vram_events.h"
#include "gpu/opengl/wide_drawing.h"

#include <span>

static auto corners(const VramRect& r) { return std::to_array({r.x0, r.y0, r.x1, r.y1}); }
static auto place(const GlRect& r) { return std::to_array({r.x, r.y, r.w, r.h}); }

static void show_vram(Diagnostics& out) {
    const GlVramState state = gl_vram_state();
    const auto waiting = [&](const char* name, const VramWaiting& rects) {
        out.object(name, [&] { out.add("count", rects.count, "bounds", corners(rects.bounds)); });
    };
    waiting("to_upload", state.uploads);
    waiting("to_pack", state.packs);
    waiting("to_read_back", state.readbacks);
    out.ring("events", gl_vram_op_count(), VRAM_EVENTS, [&](u64 n) {
        VramEvent e;
        if (gl_vram_op_at(n, &e))
            out.add("frame", e.frame, "kind", (int)e.kind, "area", std::to_array({e.x0, e.y0, e.x1, e.y1}));
    });
    VramComparison c;
    if (!out.at_rest || !gl_compare_vram(&c)) return;
    out.add("different_words", c.different, "different_area", corners(c.bounds));
    out.list("differences", [&] {
        for (const auto& s : std::span(c.samples, (size_t)c.sample_count))
            out.object(nullptr, [&] { out.add("x", s.x, "y", s.y, "here", s.here, "on_card", s.on_card); });
    });
}

static void show_batches(Diagnostics& out) {
    const GlStats& s = gl_stats;
    out.add("drawn", s.batches, "of_one_blended_primitive", s.blended_alone);
    static const char* const ends[BATCH_ENDS] = {"alone",  "area", "blending", "mask",
                                                 "filter", "wide", "full"};
    out.object("ended_by", [&] {
        for (int end = 0; end < BATCH_ENDS; end++) out.add(ends[end], s.ended_by[end]);
    });
    out.add("uploads", s.uploads, "upload_calls", s.upload_calls, "uploaded_pixels", s.uploaded_pixels,
            "upload_ns", s.upload_ns, "redraw_ns", s.redraw_ns, "packs", s.packs, "readbacks", s.readbacks);
}

static void show_presents(Diagnostics& out) {
    out.add("shown", gl_present_count, "left_out", gl_skipped_presents, "dirty_marks", gl_stats.dirty_marks,
            "next_is_forced", gl_present_forced(), "blending", gl_frame_blending_active(), "captures",
            gl_blending_stats.captures, "repeated", gl_blending_stats.repeated, "blends",
            gl_blending_stats.presents, "frames_per_change", gl_blending_stats.frames_per_change);
    const GlRenderPassStats& passes = gl_render_pass_stats;
    u64 bytes;
    const u32 pictures = gl_render_pass_memory(&bytes);
    out.object("render_passes", [&] {
        out.add("refusal", gl_render_pass_refusal(), "flips", passes.flips, "presents", passes.presents,
                "blends", passes.blends, "late", passes.late, "stale", passes.stale, "dropped",
                passes.dropped, "pictures", pictures, "bytes", bytes);
    });
    out.ring("presents", gl_present_probe_count(), PRESENT_PROBES, [&](u64 n) {
        PresentProbe p;
        if (!gl_present_probe_at(n, &p)) return;
        out.add("frame", p.frame, "ms", p.ms, "kind", (int)p.kind, "error", p.error, "source",
                place(p.source), "target", place(p.target), "shown", p.shown);
        if (p.drawn_known) out.add("drawn", p.drawn);
    });
}

void opengl_diagnostics(Diagnostics& out) {
    out.add("ready", gl_ready, "scale", gl_internal_scale, "wanted_scale", gl_requested_scale, "vram_scale",
            gl_surface_scale, "clamped_by", gl_scale_clamp_reasons, "dual_raster", gl_dual_raster,
            "movie_authority", gl_sw_authority_24bit, "draws_wide", gl_wide_drawing_active());
    out.object("vram", [&] { show_vram(out); });
    out.object("batches", [&] { show_batches(out); });
    show_presents(out);
}
