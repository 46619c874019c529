// The keyboard's host actions: which keys ask for them, by the [KeyMap] section of config.ini.
#pragma once

#include "base/types.h"

#include <filesystem>

enum HostAction {
    ACTION_FULLSCREEN,
    ACTION_TURBO,
    ACTION_VOLUME_UP,
    ACTION_VOLUME_DOWN,
    ACTION_DISPLAY_PERF,
    ACTION_REWIND,
    ACTION_SAVE_STATE_MENU,
    ACTION_SCANLINES,
    ACTION_TURBO_TOGGLE,
    HOST_ACTIONS
};

void host_keymap(const std::filesystem::path& path); // empty or missing: the usual keys

// A key-down event; modifiers are SDL's. Shift, Ctrl and Alt must be held exactly as bound.
bool host_keymap_matches(HostAction action, u32 keycode, i32 scancode, u16 modifiers);
// `keys` is SDL_GetKeyboardState's table.
bool host_keymap_held(HostAction action, const bool* keys, u16 modifiers);
// Whether a key-down event is one with Shift, Ctrl or Alt that any action is bound to.
bool host_keymap_is_chord(u32 keycode, i32 scancode, u16 modifiers);
// The held keys that are left for game and menus: Alt+Return must not press Return. Needs watch_hotkeys, once
// SDL runs.
void watch_hotkeys();
const bool* keys_without_chords();
// The action's first key as upper-case text; empty when it has none.
const char* host_keymap_binding_label(HostAction action, char* buffer, size_t size);
