#include "widescreen/draw_distance.h"

#include "widescreen/sites.h"

#include <algorithm>
#include <cstdio>

static DrawDistanceClampSite sites[256]; // by address
static int site_count;
static bool enabled;

std::span<const DrawDistanceClampSite> active_draw_distance_clamps() {
    return {sites, enabled ? (size_t)site_count : 0};
}

int set_draw_distance_clamp_sites(std::span<const DrawDistanceClampSite> given) {
    constexpr size_t most = std::size(sites);
    if (given.size() > most)
        fprintf(stderr, "vantrel: [[draw_distance.clamp]] lists %d sites; keeping the first %d\n",
                (int)given.size(), (int)most);
    site_count = (int)std::min(given.size(), most);
    std::copy_n(given.begin(), site_count, sites);
    for (int i = 0; i < site_count; i++) sites[i].address &= 0x1FFFFFFF;
    std::ranges::sort(sites, sites + site_count, {}, &DrawDistanceClampSite::address);
    interpreter_sites_update();
    return site_count;
}

int set_draw_distance_clamp_enabled(int on) {
    enabled = on != 0;
    interpreter_sites_update();
    return site_count > 0;
}

const DrawDistanceClampSite* find_draw_distance_clamp_site(u32 address, u32 word) {
    const auto active = active_draw_distance_clamps();
    const auto found =
        std::ranges::lower_bound(active, address & 0x1FFFFFFF, {}, &DrawDistanceClampSite::address);
    const bool here =
        found != active.end() && found->address == (address & 0x1FFFFFFF) && found->expected == word;
    return here ? &*found : nullptr;
}
