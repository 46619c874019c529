// Improvements of the console that players choose like any mod. Each reads its options and hands the result
// to the part of the program that acts on it, which also says what it refuses.
#include "board/guest_memory.h"
#include "config/host_choices.h"
#include "geometry/precision_geometry.h"
#include "mods/features.h"
#include "mods/mods_log.h"
#include "processor/hook_registry.h"

#include <cstdio>

static void fast_loading() {
    constexpr const char *package = "psx.enhancement.fast-loading", *feature = "fast-loading";
    const bool uncapped = mod_option_is_on(package, feature, "uncapped");
    host_select_load_acceleration(uncapped ? 0 : mod_option_number(package, feature, "multiplier", 4), 0);
}

static void cd_speed() {
    constexpr const char *package = "psx.enhancement.cd-speed", *feature = "cd-speed";
    if (mod_option_is_on(package, feature, "instant"))
        host_select_disc_speed(0, mod_option_number(package, feature, "instant_budget", 32));
    else
        host_select_disc_speed(mod_option_number(package, feature, "multiplier", 4), 0);
}

static void precision_geometry() {
    constexpr const char *package = "psx.enhancement.pgxp", *feature = "pgxp";
    pgxp_feature_request(1, mod_option_is_on(package, feature, "cpu_mode"),
                         mod_option_is_on(package, feature, "culling"));
}

static void bezel() {
    const std::filesystem::path artwork = mod_resource_path("artwork");
    if (!artwork.empty()) {
        host_select_bezel_artwork(artwork.c_str());
        return;
    }
    printf("vantrel: bezel artwork enabled with no image selected\n");
    log_unused("bezel artwork enabled with no image selected");
}

void register_built_in_features() {
    mod_register_resolver("psx.fast-loading", fast_loading);
    mod_register_resolver("psx.cd-speed", cd_speed);
    mod_register_resolver("psx.pgxp", precision_geometry);
    mod_register_resolver("psx.bezel", bezel);
    mod_register_resolver("psx.8mb-ram", [] { ram_8mb_set(1); });
}
