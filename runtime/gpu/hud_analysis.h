// Finds the HUD in a display list: the flat pieces in its nearest slot that has any, joined into panels, each
// with the column to which it keeps its distance when a fixed ratio squashes it. A node that isn't the one
// that was looked at drops what was found.
#pragma once

#include "base/types.h"

C_LINKAGE_BEGIN

void widescreen_analyse_display_list(u32 start); // before DMA feeds it to the GPU
// For each node that DMA comes to: when it has read the header, and before it feeds the words.
void widescreen_check_display_list_node(u32 address, u32 header);
void widescreen_recheck_display_list_node(u32 address, u32 words);

struct HudItem {
    u32 source = 0; // guest address of the piece's command word
    i32 anchor = 0;
    u32 words = 0; // of the command
    u64 hash = 0;
    u8 both_sides = 0; // drawn once at the left and once at the right

    i32 x = 0, y = 0, w = 0, h = 0; // x from the left edge of what is drawn wide
    u32 key = 0;                    // equal for pieces of one kind and height
    i32 root = 0;                   // the first piece of its panel
    i16 slot = 0;                   // of the list
    u8 command = 0;
    u8 whole_width = 0; // drawn where the drawing area is as wide as the display
};
const HudItem* widescreen_hud_item(u32 source); // null when there is none
void widescreen_drop_hud_analysis(void);
u64 hud_packet_hash(const u32* words, u32 count);

void widescreen_set_hud_squash(int on);
void widescreen_set_band_mode(int on); // panels keep their distance to their own middle
extern i32 widescreen_hud_squash;

enum { HUD_JOIN_GAP = 24 }; // columns between pieces of one panel
// Joins pieces to panels and gives each panel an anchor: the left edge, the middle or the right one.
void hud_assign_anchors(HudItem* items, int count, int width, int dense, int band_mode);

// Why pieces were left out of the latest list, and how often a list had changed since.
struct HudCounters {
    u32 opcode, not_axis_aligned, degenerate, too_big, over_the_cap, rank, stale;
    u32 backing_panels;
};

// Pieces of the HUD among the packets since it was switched on.
struct HudStatus {
    i32 squash, band_mode, dense;
    i32 rank; // the slot it lies in, -1 = none
    u64 matched, moved;
};
struct HudStatus widescreen_hud_status(void);
void widescreen_count_hud_piece(int moved);

// What was found in the latest list, as members of a JSON object without its braces; the length written.
int widescreen_dump_hud_json(char* buffer, int size);

C_LINKAGE_END
