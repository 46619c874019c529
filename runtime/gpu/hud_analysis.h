// What the analysis of the display list tells about the elements of the HUD, so that a wide picture can move
// them to its edges.
#pragma once

#include "base/types.h"

C_LINKAGE_BEGIN

typedef struct HudItem {
    u32 source; // guest address of the packet
    i32 anchor; // column it keeps its distance to
    u32 words;
    u64 hash;
    u8 both_sides; // drawn once at the left and once at the right
} HudItem;
extern i32 widescreen_hud_squash;
const HudItem* widescreen_hud_item(u32 source); // null when there is none
void widescreen_drop_hud_analysis(void);        // the guest has changed a packet since

// Looks a display list over before DMA feeds it to the GPU, and drops what it found when a node that DMA
// comes to is not the one it has seen.
void widescreen_analyse_display_list(u32 start);
void widescreen_check_display_list_node(u32 address, u32 header);
void widescreen_recheck_display_list_node(u32 address, u32 words);

C_LINKAGE_END
