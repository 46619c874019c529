#include "base/diagnostics.h"

#include "widescreen/aspect_cone.h"
#include "widescreen/draw_distance.h"
#include "widescreen/site_values.h"
#include "widescreen/sites.h"

static void show_cone(Diagnostics& out, const AspectConeCounters& c) {
    out.add("calls", c.calls, "without_margin", c.without_margin, "kept_by_game", c.kept_by_game,
            "kept_in_cone", c.kept_in_cone, "kept", c.kept, "kept_again", c.kept_again, "outside", c.outside,
            "queue_full", c.queue_full);
}

void widescreen_diagnostics(Diagnostics& out) {
    out.add("margin", psx_ws_negsub_margin(), "bias", psx_ws_bias(), "sites_on", interpreter_sites_on);
    out.object("cone", [&] {
        show_cone(out, aspect_cone_stats.all);
        out.add("queue_peaks", aspect_cone_stats.queue_peaks);
    });
    out.list("cone_sites", [&] {
        for (const AspectConeSiteDecl& site : aspect_cone_sites())
            out.object(nullptr, [&] {
                AspectConeCounters counters = {};
                widescreen_aspect_cone_site_stats(site.address, &counters);
                out.add("pc", Hex{site.address});
                show_cone(out, counters);
            });
    });
    const WidenAngleStats& a = widen_angle_stats;
    out.object("angles", [&] {
        out.add("calls", a.calls, "unchanged", a.unchanged, "largest_given", a.largest_given,
                "largest_returned", a.largest_returned);
    });
    out.list("draw_distance", [&] {
        for (const DrawDistanceClampSite& site : active_draw_distance_clamps())
            out.add(nullptr, Hex{site.address});
    });
}
