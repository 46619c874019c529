// The menus of save slots and rewind as the player works them, by keys and gamepad. What they show and do
// belongs to the save states; while one is open the game stands still.
#pragma once

#include "base/types.h"

// The save slots (0 to 11) and the rewind's snapshots, for whoever keeps them to plug in; while nobody has,
// the player is told so. Requests answer 1 when they will be carried out.
struct SlotMenu {
    bool (*slot_exists)(i32 slot);
    int (*request_save)(i32 slot);
    int (*request_load)(i32 slot);
    void (*show)(bool open, i32 selected); // its picture is osd_savestate_menu's
};
extern SlotMenu slot_menu;
struct RewindMenu {
    int (*toggle)(); // opens or closes the view
    bool (*is_open)();
    void (*input)(bool left, bool right, bool load, bool close, u32 now_ms);
    void (*fade_step)(u32 now_ms); // once a frame, open or not
};
extern RewindMenu rewind_menu;

void slot_menu_open(u32 opening_key); // 0 = by gamepad
void rewind_menu_toggle();
bool menu_is_open();

void run_menus();  // once a frame; returns when no menu is open
bool menus_step(); // one look at keys and gamepads, and a new picture; false when no menu is open any more
