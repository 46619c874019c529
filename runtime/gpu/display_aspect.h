// The shape of the picture on the player's display: chosen by mods (or by the window, when it follows that),
// turned into what the projection and the widescreen code need once the game itself runs.
#pragma once

#include "base/types.h"

// Aspects reach from 4:3 to 32:9. Each answers whether it took the request, and says so on a line.
bool host_select_display_aspect(u32 num, u32 den); // applied by start-up
// The picture fills the window up to this aspect; 0:0 = without a limit.
bool host_select_adaptive_aspect(u32 max_num, u32 max_den);
bool host_apply_display_aspect(u32 num, i32 den, int adaptive); // at once; `adaptive`: as the line above

// The one place where the aspect stands. Both presenters fit the picture by it; display_aspect_num and _den
// (widescreen.h) follow it once the game itself runs.
extern i32 selected_display_aspect_num, selected_display_aspect_den;
void gl_set_display_aspect(i32 num, i32 den); // 4:3 when a part isn't positive
extern u8 display_aspect_adaptive;            // follows the window's shape
extern i32 adaptive_aspect_max_num, adaptive_aspect_max_den;
void display_aspect_reset();             // 4:3, not adaptive
extern void (*display_aspect_changed)(); // the presenter's, null = none

// Recomputes the widescreen state from the selected aspect when that has changed. Until the game's entry is
// reached everything is 4:3.
void widescreen_recompute_aspect();
void widescreen_follow_game(); // once a frame: as above, and starts anew when the game has just begun
extern u8 widescreen_hold;     // that 4:3 state holds
// Off: a wide aspect squashes the projection instead of drawing a wider picture.
void widescreen_set_enabled(int flag);
u32 widescreen_get_enabled();

// From the game's description.
extern u32 netplay_split_viewport; // each player sees one half of the picture
extern u32 configured_sprite_anchor_addr;
extern u8 configured_hud_sprt_squash;
