#include "widescreen/aspect_cone.h"

#include "base/host_services.h"
#include "board/report_text.h"
#include "gpu/widescreen.h"
#include "widescreen/site_values.h"
#include "widescreen/sites.h"

#include <algorithm>
#include <cmath>
#include <vector>

static struct {
    AspectConeDecl cone;
    std::vector<AspectConeSiteDecl> sites;
    std::vector<AspectConeCounters> counters; // of each site
} config;
AspectConeStats aspect_cone_stats;

// What was decided last about an object at a site.
struct Decision {
    u32 site, object; // 0 = free
    u32 frame;
    bool kept;
};
static Decision decisions[512];
static bool decisions_in_use;

void set_widescreen_aspect_cone_sites(std::span<const AspectConeSiteDecl> sites, const AspectConeDecl& cone) {
    config.cone = cone;
    config.sites.assign(sites.begin(),
                        sites.begin() + (i64)std::min<size_t>(sites.size(), WIDESCREEN_SITES_MAX));
    for (AspectConeSiteDecl& site : config.sites) site.address &= 0x1FFFFFFF;
    config.counters.assign(config.sites.size(), {});
    aspect_cone_stats = {};
    std::ranges::fill(decisions, Decision{});
    decisions_in_use = false;
    interpreter_sites_update();
}

std::span<const AspectConeSiteDecl> aspect_cone_sites() { return config.sites; }

static size_t site_index(u32 pc) {
    return (size_t)(std::ranges::find(config.sites, pc & 0x1FFFFFFF, &AspectConeSiteDecl::address) -
                    config.sites.begin());
}

bool widescreen_aspect_cone_site_stats(u32 pc, AspectConeCounters* out) {
    const size_t index = site_index(pc);
    if (index < config.sites.size()) *out = config.counters[index];
    return index < config.sites.size();
}

static Decision& decision_about(u32 site, u32 object) {
    constexpr u32 PROBES = 8, OLD = 120;
    const u32 home = (object / 4 * 433) ^ (site / 4 * 119), frame = (u32)frame_number;
    Decision* taken = nullptr;
    for (u32 probe = 0; probe < PROBES; probe++) {
        Decision& slot = decisions[(home + probe) % std::size(decisions)];
        if (slot.object == object && slot.site == site) return slot.frame = frame, slot;
        const auto age = [=](const Decision& d) {
            return d.object && frame - d.frame <= OLD ? frame - d.frame : ~0u;
        };
        if (!taken || age(slot) > age(*taken)) taken = &slot;
    }
    decisions_in_use = true;
    return *taken = {site, object, frame, false};
}

bool aspect_cone_inside(const ConeVector& p, const ConeVector& f, i32 cosine_threshold, i32 pixels) {
    if (cosine_threshold < 1 || cosine_threshold > 1023 || pixels < 0) return false;
    const double fx = f.x, fy = f.y, fz = f.z, level = std::hypot(fx, fy);
    const double depth = (fz * p.z + fx * p.x + fy * p.y) / 4096;
    if (level < 1 || depth <= 0) return false;
    const double cosine = cosine_threshold / 1024.0, reach = depth * std::sqrt(1 - cosine * cosine) / cosine;
    const double above = (fz * fy * p.y + fx * fz * p.x - level * level * p.z) / (4096 * level);
    const double aside = (fy * p.x - fx * p.y) / level;
    return std::abs(above) <= reach && std::abs(aside) <= reach * (pixels + 160) / 160;
}

static u32 halfword_at(u32 address) { return report_word_at(address & ~3u) >> (address & 2) * 8 & 0xFFFF; }
static u32 byte_at(u32 address) { return report_word_at(address & ~3u) >> (address & 3) * 8 & 0xFF; }

static ConeVector forward() {
    const u32 at = config.cone.forward_addr;
    return {(i16)halfword_at(at), (i16)halfword_at(at + 2), (i16)halfword_at(at + 4)};
}

// The queues into which the game sorts what it draws have no room for everything that a wider view shows.
static bool queue_has_room(u32 object) {
    const AspectConeDecl& cone = config.cone;
    if (!object) return false;
    const u32 type = byte_at(object + cone.object_type_offset);
    for (u32 queue = 0; queue < 3 && type < 32; queue++) {
        if (!(cone.queue_type_masks[queue] >> type & 1)) continue;
        const u32 capacity = cone.queue_capacities[queue],
                  room = capacity - std::min(cone.queue_reserve, capacity);
        return !capacity || !cone.queue_count_addrs[queue] ||
               halfword_at(cone.queue_count_addrs[queue]) < room;
    }
    return true;
}

static void note_queue_peaks() {
    for (u32 queue = 0; queue < 3; queue++)
        if (const u32 address = config.cone.queue_count_addrs[queue])
            aspect_cone_stats.queue_peaks[queue] =
                std::max(aspect_cone_stats.queue_peaks[queue], halfword_at(address));
}

// Which of the counters says why an object that the game would leave out is drawn, or isn't.
static u64 AspectConeCounters::*judge(const AspectConeSiteDecl& site, bool kept_before, u32 object,
                                      const ConeVector& position) {
    const i32 margin = psx_ws_negsub_margin(), plain = std::max(margin - widescreen_margin_extra, 0);
    const ConeVector ahead = forward();
    const auto inside = [&](i32 pixels) {
        return aspect_cone_inside(position, ahead, (i32)site.cosine_threshold, pixels);
    };
    if (inside(plain)) return &AspectConeCounters::kept_in_cone;
    const bool fresh = inside(margin);
    if (!fresh && !(kept_before && inside(margin + (i32)config.cone.hysteresis_pixels)))
        return &AspectConeCounters::outside;
    if (site.queue_guard && !queue_has_room(object)) return &AspectConeCounters::queue_full;
    return fresh ? &AspectConeCounters::kept : &AspectConeCounters::kept_again;
}

i32 psx_ws_aspect_cone(u32 pc, i32 reject, u32 object, i32 x, i32 y, i32 z) {
    const size_t index = site_index(pc);
    if (index == config.sites.size()) return reject;
    const AspectConeSiteDecl& site = config.sites[index];
    const auto count = [=](u64 AspectConeCounters::*counter) {
        aspect_cone_stats.all.*counter += 1;
        config.counters[index].*counter += 1;
    };
    count(&AspectConeCounters::calls);
    if (psx_ws_negsub_margin() <= 0) {
        count(&AspectConeCounters::without_margin);
        if (decisions_in_use) std::ranges::fill(decisions, Decision{});
        decisions_in_use = false;
        return reject;
    }
    note_queue_peaks();
    Decision& decision = decision_about(site.address, object);
    u64 AspectConeCounters::*const reason =
        reject ? judge(site, decision.kept, object, {x, y, z}) : &AspectConeCounters::kept_by_game;
    count(reason);
    decision.kept = reason != &AspectConeCounters::outside && reason != &AspectConeCounters::queue_full;
    return !decision.kept;
}

i32 widescreen_aspect_cone_site(CpuContext* ctx, u32 pc, u32 word, i32 reject, i32* result) {
    const size_t index = site_index(pc);
    if (index == config.sites.size() || config.sites[index].expected != word) return 0;
    const AspectConeSiteDecl& site = config.sites[index];
    const u32* const r = ctx->gpr;
    *result = psx_ws_aspect_cone(pc, reject, r[site.object_reg], (i32)r[site.x_reg], (i32)r[site.y_reg],
                                 (i32)r[site.z_reg]);
    return 1;
}
