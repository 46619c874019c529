// What keys, gamepad chords and the window ask of the program itself, not of the game.
#pragma once

#include "base/types.h"

struct Startup;
union SDL_Event;

void configure_host_actions(const Startup& startup);

void host_actions_step(); // once a frame; doesn't return while a menu is open, nor when the program ends

// For the menus too: closing the window, gamepads that come and go. Answers whether it was one of these.
bool handle_common_event(const SDL_Event& event);
void toggle_fullscreen(); // for the menus too
// When a menu has closed: what is held was meant for it, and asks for nothing here until it is let go.
void ignore_held_hotkeys();

// Codes: 1 to 26 Back and a button, 100 to 111 Back and a direction of an axis, above 1000 a set of buttons.
bool gamepad_hotkey_held(i32 code);

enum GamepadHotkey {
    PAD_SAVE_STATE_MENU,
    PAD_REWIND,
    PAD_FAST_FORWARD,
    PAD_FAST_FORWARD_LOCK,
    GAMEPAD_HOTKEYS
};
extern i32 gamepad_hotkeys[GAMEPAD_HOTKEYS];       // their codes
bool gamepad_hotkey_pressed(GamepadHotkey hotkey); // since the last question

// The way back to the launcher: how long it has been held, in milliseconds of host_ticks.
struct ReturnChord {
    bool held;
    u32 start;
    bool hold(bool now_held, u32 needed_ms); // once a frame; true when it is long enough
};
