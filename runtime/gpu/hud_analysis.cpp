#include "gpu/hud_analysis.h"

i32 widescreen_hud_squash;
const HudItem* widescreen_hud_item(u32) { return nullptr; }
void widescreen_drop_hud_analysis() {}

void widescreen_analyse_display_list(u32) {}
void widescreen_check_display_list_node(u32, u32) {}
void widescreen_recheck_display_list_node(u32, u32) {}
