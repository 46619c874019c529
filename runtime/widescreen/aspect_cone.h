// The game's own test of whether an object lies in the cone that the camera sees. A wider picture sees more:
// objects that the game would leave out are tested again, against a cone as wide as the picture.
#pragma once

#include "board/cpu_context.h"
#include "board/game_sites.h"

#include <span>

void set_widescreen_aspect_cone_sites(std::span<const AspectConeSiteDecl> sites, const AspectConeDecl& cone);
std::span<const AspectConeSiteDecl> aspect_cone_sites();

// The condition at a site; 0 = it is none.
i32 widescreen_aspect_cone_site(CpuContext* ctx, u32 pc, u32 word, i32 reject, i32* result);
extern "C" i32 psx_ws_aspect_cone(u32 pc, i32 reject, u32 object, i32 x, i32 y, i32 z);

struct ConeVector {
    i32 x, y, z;
};
// Cosine in 1024ths; the cone of the 4:3 picture grows by the pixels on each side.
bool aspect_cone_inside(const ConeVector& position, const ConeVector& forward, i32 cosine_threshold,
                        i32 pixels);

struct AspectConeCounters {
    u64 calls, without_margin;
    u64 kept_by_game, kept_in_cone; // the latter without the extra pixels
    u64 kept, kept_again;           // the latter: it was kept before and stands only just outside
    u64 outside, queue_full;
};
struct AspectConeStats {
    AspectConeCounters all;
    u32 queue_peaks[3];
};
extern AspectConeStats aspect_cone_stats;
bool widescreen_aspect_cone_site_stats(u32 pc, AspectConeCounters* out);
