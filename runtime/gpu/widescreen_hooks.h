// How widescreen play moves the primitives of the current packet: margins, HUD pieces at the
// edges, sprites squashed toward an anchor, and the choice of what a wide surface stretches. With
// widescreen off nothing is moved.
#pragma once

#include "base/types.h"

// The GPU's settings, stored by start-up from the game's description.
struct WidescreenHookSettings {
    i32 hud_shift_all;                // every packet counts as HUD
    u32 hud_source_lo, hud_source_hi; // packets from these guest addresses are HUD; empty unless hi > lo
    i32 hud_keep_tagged;              // HUD packets with a sprite tag move too
    i32 nw_first_packets;             // what comes before a frame's first shaded polygon is stretched
    i32 nw_skip_textured_polygons;    // of these only what lies beyond the old edges is stretched,
    i32 nw_edge_percent;              // by this; 0 = as far as the margins reach
    u32 gameplay_state_addr;          // 0 = none
    u32 gameplay_state_values[16];
    i32 gameplay_state_count;
};
extern WidescreenHookSettings widescreen_hook_settings;

int gpu_set_hud_shift_all(int on);
int gpu_set_hud_keep_tagged(int on);
void gpu_set_hud_source_range(u32 lo, u32 hi);
int gpu_set_nw_first_packets(int on);
void gpu_set_nw_skip_textured(int on, int percent);
void gpu_set_gameplay_state(u32 addr, const u32* values, int count);

// Sprites whose packets the game's hooks have tagged with an anchor column, by guest address.
struct SpriteTag {
    u32 address;
    u32 frame;
    i32 anchor;
};
enum { SPRITE_TAGS = 4096, SPRITE_TAG_PROBES = 8 }; // looked for from slot address / 4 on
extern SpriteTag sprite_tags[SPRITE_TAGS];
void gpu_tag_sprite(u32 packet, i32 anchor);

// About the packet being executed.
u32 gpu_packet_address(); // where it lies in guest RAM
int nw_packet_tagged();
int nw_primitive_selected(); // 0 no, 1 stretch it, 2 stretch what lies beyond the picture's old edges
float nw_edge_factor(i32 wide_width, i32 base_width); // of a selection of 2
int gpu_in_gameplay_state();
void gpu_gameplay_state_report(int* in_state, int* left_age, int* right_age);
int gpu_packet_shift(int* out);

// For finding out which packets a game's wide picture should stretch: a mode chooses them in place of the
// settings, and what was chosen is counted.
enum NativeWideFilterMode {
    NW_BY_SETTINGS,
    NW_SOURCE, // from [lo, hi], guest addresses
    NW_CLUT,   // textured, with this CLUT half-word
    NW_TEXPAGE,
    NW_TAGGED,
    NW_TEXTURED_UNTAGGED,
    NW_TEXTURED,
    NW_ALL,
    NW_NOT_TEXTURED
};
struct NativeWideFilter {
    NativeWideFilterMode mode;
    u32 lo, hi, value;
    u32 selected, selected_untagged;           // since the last gpu_nw_counters_take
    u32 last_selected, last_selected_untagged; // what that took
    u32 frame, lowest_source, highest_source;  // of the frame's packets
};
extern NativeWideFilter nw_filter;
u32 gpu_nw_counters_take(); // answers with the untagged ones

// Shifts that belong to single packets, by guest address.
struct PacketTag {
    u32 address, frame, words;
    i32 value;
    u64 hash; // of the packet's words
    u8 valid;
};
enum { PACKET_TAGS = 4096 };
int gpu_packet_tag_lookup(const PacketTag table[PACKET_TAGS], u32 address, u32 words, u32 frame, i32* value);
int gpu_hud_edge_shift(int x, int w);

struct WidescreenMargins {
    i32 left, right;
    u64 reserved;
    i32 reserved_flag;
};
void gpu_widescreen_margins(WidescreenMargins* out);

int quad_is_axis_rect(const int xs[4], const int ys[4]);
// Where the packet of a quad or a rectangle places it; 0 = a quad that isn't upright.
struct PacketBox;
int gpu_upright_box(const u32* words, PacketBox* box);

// Adjustments, in the order in which the executor applies them.
int gpu_wide_area_extension(); // columns the drawing area reaches further on each side
int gpu_sprite_anchor_lookup(int* centre);
int gpu_squash(int distance); // by the display's ratio, halves away from zero
int gpu_squash_sprite_x(int* x, int y, int width, int height); // the new width, 0 = unchanged
int gpu_squash_hud_rect(int* x, int y, int* width, int height);
void gpu_squash_hud_quad(int xs[4], int ys[4]);
int gpu_hud_squash_centre(int* centre);
int gpu_is_hud_piece(); // the current packet would be squashed as one
void gpu_widen_fullscreen_rect(int* x, int y, int* width, int height);
void gpu_widen_corner_hud_quad(int xs[4], int ys[4]);
void gpu_note_split_screen();

// Of a packet that is drawn at the left and at the right: 0 or 1; -1 otherwise.
extern i32 hud_copy_pass;
