#include "base/diagnostics.h"

#include "gpu/opengl/blending.h"
#include "gpu/opengl/opengl.h"
#include "gpu/opengl/pipeline.h"
#include "gpu/opengl/present_probe.h"
#include "gpu/opengl/presentation.h"
#include "gpu/opengl/render_passes.h"
#include "gpu/opengl/vram_copies.h"
#include "gpu/opengl/vram_events.h"
#include "gpu/opengl/wide_drawing.h"
#include "gpu/opengl/wide_surfaces.h"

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
            "next_is_forced", gl_present_forced());
    const GlFrameBlendingStatus status = gl_frame_blending_status();
    const GlFrameBlendingStats& blending = gl_blending_stats;
    out.object("blending", [&] {
        out.add("active", gl_frame_blending_active(), "enabled", status.enabled, "static_screen",
                status.static_screen, "captured", status.captured, "host_hz", status.host_hz, "present_rate",
                status.present_rate, "captures", blending.captures, "repeated", blending.repeated, "presents",
                blending.presents, "present_us", blending.present_us, "frames_per_change",
                blending.frames_per_change);
    });
    const GlRenderPassStats& passes = gl_render_pass_stats;
    u64 bytes;
    const u32 pictures = gl_render_pass_memory(&bytes);
    out.object("render_passes", [&] {
        out.add("refusal", gl_render_pass_refusal(), "flips", passes.flips, "presents", passes.presents,
                "blends", passes.blends, "late", passes.late, "stale", passes.stale, "dropped",
                passes.dropped, "passes", passes.passes, "pictures", pictures, "bytes", bytes);
    });
    out.ring("presents", gl_present_probe_count(), PRESENT_PROBES, [&](u64 n) {
        PresentProbe p;
        if (!gl_present_probe_at(n, &p)) return;
        out.add("frame", p.frame, "ms", p.ms, "kind", (int)p.kind, "source", place(p.source), "target",
                place(p.target));
        if (p.probed) out.add("error", p.error);
        if (p.shown_known) out.add("shown", p.shown);
        if (p.drawn_known) out.add("drawn", p.drawn);
    });
}

// Why the picture is as sharp as it is.
static void show_scales(Diagnostics& out) {
    GlPipelineStats s;
    out.add("ready", gl_pipeline_stats(&s), "wanted_scale", s.requested_scale, "scale", s.scale,
            "largest_scale", s.largest_scale, "texture_limit", s.texture_limit, "budget_mib", s.budget_mib,
            "surface_retries", s.retries);
    out.list("clamped_by", [&] {
        if (s.clamp_reasons & CLAMPED_BY_TEXTURE_LIMIT) out.add(nullptr, "texture limit");
        if (s.clamp_reasons & CLAMPED_BY_MEMORY) out.add(nullptr, "memory budget");
    });
    out.add("vram_scale", s.vram_scale, "vram_size", std::to_array({s.vram_width, s.vram_height}), "window",
            std::to_array({s.window_width, s.window_height}), "hires_window", s.hires_window);
    out.object("hires_windows", [&] {
        out.add("created", s.tiles_created, "count", s.tiles, "mib", s.tiles_mib, "displayed_x", s.tile_x,
                "displayed_columns", s.tile_columns, "displayed_size",
                std::to_array({s.tile_width, s.tile_height}));
    });
}

static void show_wide_surfaces(Diagnostics& out) {
    const GlWideStats& s = gl_wide_stats;
    out.add("drawn_on", gl_wide_drawing_active(), "selections", s.selections, "allocations", s.allocations,
            "width_changes", s.width_changes, "fills", s.fills, "ms", s.seconds * 1000);
}

void opengl_diagnostics(Diagnostics& out) {
    show_scales(out);
    out.add("dual_raster", gl_dual_raster, "movie_authority", gl_sw_authority_24bit);
    out.object("wide_surfaces", [&] { show_wide_surfaces(out); });
    out.object("vram", [&] { show_vram(out); });
    out.object("batches", [&] { show_batches(out); });
    show_presents(out);
}
