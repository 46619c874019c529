// What the front end knows, and the list of all who have something to say.
#include "reports/diagnostics_file.h"

#include "base/crosshair.h"
#include "base/osd.h"
#include "base/screenshots.h"
#include "config/host_choices.h"
#include "frontend/frames/frame_stats.h"
#include "frontend/frames/load_boost.h"
#include "frontend/frames/movie_skip.h"
#include "frontend/frames/pacing.h"
#include "frontend/sound/audio_output.h"
#include "frontend/start/game_options.h"
#include "frontend/start/startup.h"
#include "frontend/start/video_setup.h"
#include "frontend/window/host_window.h"
#include "frontend/window/present_trace.h"
#include "processor/interpreter.h"

static void show_display(Diagnostics& out) {
    const DisplayInfo d = host_get_display_info();
    float strength;
    const bool scanlines = host_get_scanlines(&strength);
    out.add("internal_resolution", d.internal_resolution, "reference_lines", d.reference_lines, "scale",
            d.internal_scale, "window", std::to_array({d.window_width, d.window_height}), "pixels",
            std::to_array({d.pixel_width, d.pixel_height}), "high_density", d.high_density, "scanlines",
            scanlines, "scanline_strength", strength, "refresh_hz", host_refresh_hz, "unpaced",
            host_frame_unpaced());
    out.add("screenshots", screenshot_completed_count(), "last_screenshot", screenshot_last_result());
    u32 style, size;
    crosshair_style_get(&style, &size);
    out.add("crosshair_style", style, "crosshair_size", size);
    out.ring("presented", present_trace.sequence, std::size(present_trace.records), [&](u64 n) {
        const PresentRecord& r = present_trace.records[n % std::size(present_trace.records)];
        out.add("frame", r.frame, "picture", (int)r.picture, "width", r.width, "height", r.height, "margin",
                r.margin, "wide", r.wide, "aspect_differs", r.aspect_differs, "frames_since_change",
                r.frames_since_change, "activity", r.activity, "offscreen", r.offscreen);
    });
}

static void show_sound(Diagnostics& out) {
    AudioStatus s = {};
    out.add("plays", audio_status(s), "volume", volume_get(), "rate", s.rate, "fill_ms", s.fill_ms,
            "target_ms", s.target_ms, "underruns", s.underruns, "overflows", s.overflows, "correction",
            s.correction);
}

static void show_loading(Diagnostics& out) {
    i32 on, total_table, movie_id, silent_hold;
    host_get_fmv_skip_config(&on, &total_table, &movie_id, &silent_hold);
    out.add("multiplier", load_acceleration.multiplier, "hurried_frames", load_boost_frames, "skip_movies",
            on, "movie_table", Hex{(u32)total_table}, "movie_number", Hex{(u32)movie_id}, "silent_hold",
            silent_hold);
    out.ring("changes", load_boost_log.sequence, std::size(load_boost_log.records), [&](u64 n) {
        const LoadBoostRecord& r = load_boost_log.records[n % std::size(load_boost_log.records)];
        out.add("frame", r.frame, "ms", r.ms, "busy_frames", r.busy_frames, "reading", r.reading, "busy",
                r.busy, "boosted", r.boosted);
    });
}

void frontend_diagnostics(Diagnostics& out) {
    out.json("frame_times",
             [](char* buffer, int size) { return frame_stats_summary_json(buffer, size, 4096); });
    out.json("frames", [](char* buffer, int size) { return frame_stats_recent_json(buffer, size, 0); });
    out.object("display", [&] { show_display(out); });
    out.object("sound", [&] { show_sound(out); });
    out.object("loading", [&] { show_loading(out); });
    out.json("game_options", game_options_status_json);
}

void arm_diagnostics() {
    static constexpr DiagnosedPart parts[] = {
        {"processor", processor_diagnostics},
        {"board", board_diagnostics},
        {"bus", bus_diagnostics},
        {"gpu", gpu_diagnostics},
        {"opengl", opengl_diagnostics},
        {"geometry", geometry_diagnostics},
        {"widescreen", widescreen_diagnostics},
        {"drive", drive_diagnostics},
        {"movie", movie_diagnostics},
        {"sound", sound_diagnostics},
        {"ports", ports_diagnostics},
        {"bios", bios_diagnostics},
        {"overlays", overlays_diagnostics},
        {"states", states_diagnostics},
        {"mods", mods_diagnostics},
        {"frontend", frontend_diagnostics},
        {"reports", reports_diagnostics},
    };
    diagnostics_arm(parts);
    if (diagnostics_wanted()) interp_call_trace_set(0, ~0u);
}
