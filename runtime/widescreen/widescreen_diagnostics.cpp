/*
 * Puts the widescreen state into the diagnostics as named members of the object that the caller
 * has open. One status query supplies the scene, HUD, cone and angles; the counters of each cone
 * site and the draw distance sites are fetched from their own modules. The nested writers capture
 * locals by reference, so they must run before the call that takes them returns.
 */
#include "base/diagnostics.h"

#include "widescreen/draw_distance.h"
#include "widescreen/sites.h"
#include "widescreen/status.h"

// Used for the total and for each site, which keeps the keys of both the same.
static void show_cone(Diagnostics& out, const AspectConeCounters& c) {
    out.add("calls", c.calls, "without_margin", c.without_margin, "kept_by_game", c.kept_by_game,
            "kept_in_cone", c.kept_in_cone, "kept", c.kept, "kept_again", c.kept_again, "outside", c.outside,
            "queue_full", c.queue_full);
}

static void show_scene(Diagnostics& out, const WidescreenStatus& s) {
    // The ratio goes out as an array with the numerator first, while the struct holds the
    // denominator first.
    out.add("is_3d", s.scene_3d, "is_2d_screen", s.screen_2d, "squashed", s.squashes, "ratio",
            std::to_array({s.ratio_num, s.ratio_den}), "extra_width", s.extra_width, "activity",
            s.previous_activity, "offscreen", s.previous_offscreen_count, "frame", s.frame,
            "sprite_tag_frame", s.sprite_tag_frame, "shaded_polygon_frame", s.shaded_polygon_frame,
            "offscreen_frame", s.offscreen_frame, "busy_run_end", s.busy_run_end);
}

void widescreen_diagnostics(Diagnostics& out) {
    WidescreenStatus s;
    widescreen_query_status(&s);
    out.add("margin", s.margin, "bias", s.bias, "sites_on", interpreter_sites_on);
    out.object("scene", [&] { show_scene(out, s); });
    out.object("hud", [&] {
        out.add("squash", s.hud.squash, "band_mode", s.hud.band_mode, "dense", s.hud.dense, "rank",
                s.hud.rank, "matched", s.hud.matched, "moved", s.hud.moved);
    });
    out.object("cone", [&] {
        show_cone(out, s.cone.all);
        out.add("queue_peaks", s.cone.queue_peaks);
    });
    out.list("cone_sites", [&] {
        for (const AspectConeSiteDecl& site : aspect_cone_sites())
            out.object(nullptr, [&] {
                // Starts from zero, so that a site for which nothing is filled in doesn't show
                // another one's numbers.
                AspectConeCounters counters = {};
                widescreen_aspect_cone_site_stats(site.address, &counters);
                out.add("pc", Hex{site.address});
                show_cone(out, counters);
            });
    });
    out.object("angles", [&] {
        out.add("calls", s.angles.calls, "unchanged", s.angles.unchanged, "largest_given",
                s.angles.largest_given, "largest_returned", s.angles.largest_returned);
    });
    // An entry of a list has no name, hence the null; the address alone tells the site.
    out.list("draw_distance", [&] {
        for (const DrawDistanceClampSite& site : active_draw_distance_clamps())
            out.add(nullptr, Hex{site.address});
    });
}
