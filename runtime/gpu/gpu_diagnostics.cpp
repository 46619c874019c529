#include "base/diagnostics.h"

#include "base/host_services.h"
#include "geometry/precision_geometry.h"
#include "gpu/diagnostics.h"
#include "gpu/display.h"
#include "gpu/gpu_state.h"
#include "gpu/hud_analysis.h"
#include "gpu/primitive_checks.h"
#include "gpu/renderer_backend.h"
#include "gpu/widescreen.h"
#include "gpu/widescreen_hooks.h"
#include "gpu/widescreen_log.h"

static void show_display(Diagnostics& out) {
    DisplayGeometry d;
    get_display_geometry(&d);
    int x1, x2, y1, y2, hres1, hres2;
    gpu_get_display_ranges(&x1, &x2, &y1, &y2, &hres1, &hres2);
    out.add("x", d.x, "y", d.y, "width", d.width, "height", d.height, "colour24", gpu_is_colour24(), "off",
            gpu_display_disabled(), "pal", gpu_is_pal(), "horizontal_range", std::to_array({x1, x2}),
            "vertical_range", std::to_array({y1, y2}), "start_changes", gpu_display_start_change_count(),
            "vblanks_by_polling", gpu_bookkeeping.poll_hack_count);
}

static void show_packets(Diagnostics& out) {
    u64 nop, fill, draw, environment, other;
    gpu_packet_counts(&nop, &fill, &draw, &environment, &other);
    out.add("gp0_words", gpu_gp0_word_count(), "nop", nop, "fill", fill, "draw", draw, "environment",
            environment, "other", other, "drawn_pixels", gpu_drawn_pixels, "visible_primitives",
            gpu_visible_primitives);
    out.object("by_command", [&] {
        for (u32 command = 0; command < 256; command++)
            if (const u32 count = gpu_command_count(command))
                out.add(fmt::format("{:02X}", command).c_str(), count);
    });
    GpuDrawState d;
    gpu_get_draw_state(&d);
    out.add("drawing_area", std::to_array({d.area_x1, d.area_y1, d.area_x2, d.area_y2}), "drawing_offset",
            std::to_array({d.offset_x, d.offset_y}));
}

static void show_transfers(Diagnostics& out) {
    out.list("uploads", [&] {
        UploadLogEntry r;
        for (u32 index = 0; index < gpu_upload_log_count(); index++)
            out.object(nullptr, [&] {
                gpu_upload_log_entry(index, &r);
                out.add("frame", r.frame, "x", r.x, "y", r.y, "w", r.w, "h", r.h, "function",
                        Hex{r.function_pc}, "ra", Hex{r.ra}, "sp", Hex{r.sp}, "s1", Hex{r.s1}, "a0",
                        Hex{r.a0}, "a1", Hex{r.a1}, "words_seen", r.words_seen, "words", r.words, "stack",
                        r.stack);
            });
    });
    out.list("downloads", [&] {
        DownloadLogEntry r;
        for (u32 index = 0; index < gpu_download_log_count(); index++)
            out.object(nullptr, [&] {
                gpu_download_log_entry(index, &r);
                out.add("x", r.x, "y", r.y, "w", r.w, "h", r.h, "function", Hex{r.function_pc}, "sp",
                        Hex{r.sp}, "s1", Hex{r.s1}, "words_seen", r.words_seen, "words", r.words);
            });
    });
}

static void show_precision(Diagnostics& out) {
    const PrecisionCounters& c = precision_counters;
    u64 tried, without_record, in_place, drawn, oversize, wide;
    gpu_precise_wide_counters(&tried, &without_record, &in_place, &drawn, &oversize);
    out.add("perspective_texturing", gpu_precise_geometry_for_gpu(), "perspective_triangles",
            gpu_perspective_triangle_count(), "precise_widescreen", gpu_precise_geometry_wide_count(&wide),
            "wide_tried", tried, "wide_without_record", without_record, "wide_in_place", in_place,
            "wide_drawn", drawn, "oversize_triangles", oversize);
    out.add("vertex_snaps", c.vertex_snaps, "triangles_precise", c.triangles_precise, "triangles_mixed",
            c.triangles_mixed, "triangles_plain", c.triangles_plain, "depths_tried", c.depths_tried,
            "depths_sent", c.depths_sent, "depths_off", c.depths_off, "depths_without_source",
            c.depths_without_source, "depths_missing", c.depths_missing, "sprites_precise", c.sprites_precise,
            "sprites_mixed", c.sprites_mixed);
}

static void show_widescreen(Diagnostics& out) {
    int in_state, left_age, right_age;
    gpu_gameplay_state_report(&in_state, &left_age, &right_age);
    WidescreenMargins margins;
    gpu_widescreen_margins(&margins);
    out.add("mode", widescreen_mode, "aspect", std::to_array({display_aspect_num, display_aspect_den}),
            "in_game", in_state, "left_half_age", left_age, "right_half_age", right_age, "margin_left",
            margins.left, "margin_right", margins.right);
    const u32 untagged = gpu_nw_counters_take();
    out.add("filter_mode", (int)nw_filter.mode, "filter_selected", nw_filter.last_selected,
            "filter_selected_untagged", untagged);
    out.members("hud", widescreen_dump_hud_json);
    out.members("moved_elements", widescreen_dump_log_json);
}

void gpu_diagnostics(Diagnostics& out) {
    out.add("renderer", active_backend->name, "scale", active_backend->get_internal_scale(), "status",
            Hex{gpu_read_status()});
    out.object("display", [&] { show_display(out); });
    out.object("packets", [&] { show_packets(out); });
    out.object("transfers", [&] { show_transfers(out); });
    out.object("precision", [&] { show_precision(out); });
    out.object("widescreen", [&] { show_widescreen(out); });
    out.add("sprite_trace", gpu_sprite_trace_count());
}
