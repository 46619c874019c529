// How far the game looks: at listed instructions a register that holds a distance is lowered to the site's
// maximum before the instruction runs.
#pragma once

#include "board/game_sites.h"

#include <span>

// Answers how many were taken: the first 256.
int set_draw_distance_clamp_sites(std::span<const DrawDistanceClampSite> sites);
int set_draw_distance_clamp_enabled(int on); // answers whether there is any site
const DrawDistanceClampSite* find_draw_distance_clamp_site(u32 address, u32 word);
std::span<const DrawDistanceClampSite> active_draw_distance_clamps(); // none while it is switched off
