#include "mods/features.h"

#include "bus/memory_bus.h"
#include "gpu/display.h"
#include "mods/active_plan.h"
#include "mods/mods.h"
#include "processor/hooks.h"
#include "widescreen/site_values.h"

#include <algorithm>
#include <charconv>
#include <cstring>

std::string mod_option_value(const char* package_id, const char* feature_id, const char* option_id) {
    if (!mod_active_plan.valid) return {};
    return plan_option_value(mod_packages, mod_active_plan.selection, package_id, feature_id, option_id);
}

bool mod_option_is_on(const char* package_id, const char* feature_id, const char* option_id) {
    return mod_option_value(package_id, feature_id, option_id) == "true";
}

u32 mod_option_number(const char* package_id, const char* feature_id, const char* option_id, u32 otherwise) {
    const std::string text = mod_option_value(package_id, feature_id, option_id);
    u32 number = 0;
    const auto [end, error] = std::from_chars(text.data(), text.data() + text.size(), number);
    return error == std::errc() && end == text.data() + text.size() && number ? number : otherwise;
}

std::filesystem::path mod_resource_path(const char* resource_id) {
    const ModPlanActiveFeature* const feature = mod_current_feature.feature;
    if (!feature) return {};
    for (const ModPlanResource& resource : mod_active_plan.resources)
        if (resource.package_id == feature->package_id && resource.feature_id == feature->feature_id &&
            resource.resource_id == resource_id)
            return resource.path;
    return {};
}

u32 mod_read_guest_word(u32 address) { return psx_read32(address); }
i32 mod_widescreen_margin() { return std::max(psx_ws_negsub_margin(), 0); }
i32 mod_display_width() {
    DisplayGeometry display;
    get_display_geometry(&display);
    return display.width;
}

static ModCounter mod_counters[MOD_COUNTERS]; // in the order of their first use
static i32 mod_counters_used;
static u64 mod_counters_overflow;

void mod_counter_add(const char* name, u64 amount) {
    ModCounter* const end = mod_counters + mod_counters_used;
    ModCounter* const counter = std::find_if(mod_counters, end, [=](const ModCounter& other) {
        return other.name == name || !strcmp(other.name, name);
    });
    if (counter == end && mod_counters_used == MOD_COUNTERS) {
        mod_counters_overflow += amount;
        return;
    }
    mod_counters_used += counter == end;
    *counter = {name, counter->value + amount, mod_frame_count};
}

i32 mod_counters_read(ModCounter* out, i32 max, u64* overflow) {
    std::copy_n(mod_counters, std::clamp(max, 0, mod_counters_used), out);
    if (overflow) *overflow = mod_counters_overflow;
    return mod_counters_used;
}
