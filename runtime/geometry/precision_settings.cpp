// Which parts of precision geometry a run uses: the settings or the mod's request, and the
// environment over both.
#include "geometry/precision_geometry.h"
#include <stdlib.h>
#include <utility>

i32 gpu_perspective_texturing;
i32 gpu_precise_widescreen;

struct FeatureRequest {
    i32 requested, cpu_mode, culling;
};
static FeatureRequest request;

void pgxp_feature_request(int requested, int cpu_mode, int culling) {
    // Without a request the other two wishes are dropped, so neither can be set alone.
    request = {requested != 0, requested && cpu_mode, requested && culling};
}

int pgxp_feature_request_take(i32* cpu_mode, i32* culling) {
    // Taking empties the request, so it counts once; a second call gets zeros until the mod asks
    // again.
    const FeatureRequest taken = std::exchange(request, {});
    *cpu_mode = taken.cpu_mode, *culling = taken.culling;
    return taken.requested;
}

// -1 = unset. Unlike other switches an empty one is off.
static i32 environment_switch(const char* name) {
    const char* const text = getenv(name);
    // Only the first character is judged: 01 is off, no is on.
    return text ? *text && *text != '0' : -1;
}

PgxpEffective pgxp_apply_env_overrides(const PgxpSettings* settings, PgxpReport* report) {
    // The order is that of PgxpEffective, and choose() is called with these indices.
    static const char* const names[] = {"PSX_GEOMETRY_CORRECTION", "PSX_PERSPECTIVE_TEXTURING",
                                        "PSX_PGXP_CPU_MODE", "PSX_PGXP_CULLING"};
    PgxpReport r = {settings->geometry_correction != 0,
                    settings->perspective_texturing != 0,
                    settings->cpu_mode != 0,
                    {},
                    0,
                    0,
                    0,
                    settings->mod_only != 0};
    r.requested = pgxp_feature_request_take(&r.requested_cpu_mode, &r.requested_culling);
    for (int i = 0; i < 4; i++) r.environment[i] = environment_switch(names[i]);

    const auto choose = [&](int i, i32 setting, i32 requested) {
        // The environment wins in both directions. Otherwise the mod's request or the setting is
        // enough, but under mod_only the setting is ignored: setting 1 without a request gives 0.
        if (r.environment[i] >= 0) return r.environment[i];
        return (i32)(requested || (!r.mod_only && setting));
    };
    pgxp_tolerance = settings->tolerance;
    pgxp_position_fallback = settings->position_fallback != 0;
    pgxp_refine_projection = settings->preserve_projection != 0;
    // Must be set before the next line, which ends in pgxp_refresh_enabled() and reads this switch
    // there.
    gpu_perspective_texturing = choose(1, r.perspective_texturing, r.requested);
    pgxp_vertex_cache_set_enabled(choose(0, r.geometry_correction, r.requested));
    pgxp_cpu_tracking = choose(2, r.cpu_mode, r.requested_cpu_mode);
    // Has no setting, hence the 0. It also needs the cache to be really on, which is known only
    // after the call above, as its allocation may fail.
    pgxp_culling = choose(3, 0, r.requested_culling) && pgxp_vertex_cache_enabled();
    if (report) *report = r;
    // Reports what is in force, which may be less than what was chosen.
    return {pgxp_vertex_cache_enabled(), gpu_perspective_texturing, pgxp_cpu_tracking, pgxp_culling};
}
