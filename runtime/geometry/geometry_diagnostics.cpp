#include "base/diagnostics.h"

#include "geometry/perspective.h"
#include "geometry/precision_geometry.h"
#include "geometry/scene_activity.h"

static void show_projection(Diagnostics& out) {
    i32 nearest, farthest, key, far_vertices = 0, farthest_seen = 0;
    u32 considered, scaled;
    gte_depth_aspect_stats(&nearest, &farthest, &considered, &scaled);
    gte_far_tracker_read(&key, &far_vertices, &farthest_seen, 1);
    out.add("aspect", std::to_array({gte_aspect_num, gte_aspect_den}), "far_threshold",
            gte_depth_aspect_threshold(), "far_considered", considered, "far_scaled", scaled, "nearest",
            nearest, "farthest", farthest, "far_vertices", far_vertices, "farthest_seen", farthest_seen);
    out.add("windings_contradicted", gte_nclip_contradictions, "windings_unjudged", gte_nclip_unjudged);
}

static void show_precision(Diagnostics& out) {
    static const char* const names[PGXP_COUNTERS] = {"lookups",          "record_hits",
                                                     "place_hits",       "misses",
                                                     "unusable",         "disagreeing",
                                                     "out_of_reach",     "with_depth",
                                                     "pushed",           "stored",
                                                     "refined",          "refinements_refused",
                                                     "precise_areas",    "contradicted_windings",
                                                     "replaced_windings"};
    u64 counters[PGXP_COUNTERS];
    pgxp_stats_copy(counters);
    out.add("enabled", pgxp_enabled, "generation", pgxp_generation);
    for (int i = 0; i < PGXP_COUNTERS; i++) out.add(names[i], counters[i]);
    u32 lookups, hits, stale, conflicts;
    pgxp_vertex_cache_stats(&lookups, &hits, &stale, &conflicts);
    out.add("place_lookups", lookups, "place_lookup_hits", hits, "place_stale", stale, "place_conflicts",
            conflicts);
}

static void show_screen_positions(Diagnostics& out) {
    for (u32 n = 0; n < 4; n++)
        if (i32 x, y; pgxp_screen_record(n, 0, 0, &x, &y)) out.add(nullptr, std::to_array({x, y}));
}

void geometry_diagnostics(Diagnostics& out) {
    out.object("projection", [&] { show_projection(out); });
    out.object("precision", [&] { show_precision(out); });
    out.list("screen_positions", [&] { show_screen_positions(out); });
    out.object("scene", [&] {
        out.add("frame", scene_activity.frame, "units", scene_activity.units, "active_frame",
                scene_activity.active_frame, "busy_frame", scene_activity.busy_frame);
    });
}
