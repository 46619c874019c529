/*
 * Runs the menu of the save slots and the view of the rewind while the game stands still. What the
 * menus do lies in slot_menu and rewind_menu, sets of functions that are filled in elsewhere.
 * run_menus repeats menus_step until neither is open; a step takes the events, then polls gamepad
 * and keys, then redraws. `open` speaks for the slot menu alone, and the rewind is asked through
 * its own is_open. After closing, run_menus shuts out what is still held and restarts the
 * measuring of frames.
 */
#include "frontend/input/menus.h"

#include "base/host_clock.h"
#include "base/osd.h"
#include "frontend/frames/fps_readout.h"
#include "frontend/frames/frame_pump.h"
#include "frontend/frames/frame_stats.h"
#include "frontend/frames/slow_processor.h"
#include "frontend/input/gamepads.h"
#include "frontend/input/host_actions.h"
#include "frontend/input/hotkeys.h"
#include "frontend/input/pad_capture.h"
#include "frontend/input/short_presses.h"
#include "frontend/window/presentation.h"
#include "reports/fatal_stop.h"

#include <SDL3/SDL_events.h>
#include <SDL3/SDL_gamepad.h>
#include <SDL3/SDL_timer.h>

#include <cstdio>
#include <initializer_list>

// There are twelve slots because the keys 1 to 9, 0, minus and equals reach one each.
constexpr i32 SLOTS = 12, STICK_PUSHED = 16000;
constexpr u32 REPEAT_MS = 160;

SlotMenu slot_menu;
RewindMenu rewind_menu;

static bool open;
static i32 menu_selected_slot; // kept while the menu is closed
static u32 opening_key;        // still held since it opened the menu; 0 = none

// True when at least one of the buttons is down, and false without a gamepad.
static bool gamepad_holds(std::initializer_list<SDL_GamepadButton> buttons) {
    const HostGamepad* gamepad = first_player_gamepad();
    for (SDL_GamepadButton button : buttons)
        if (gamepad && gamepad_button_pressed(gamepad->handle, button)) return true;
    return false;
}

// -1 left, 1 right, 0 neither.
static i32 stick_direction() {
    const HostGamepad* gamepad = first_player_gamepad();
    const i32 x = gamepad ? SDL_GetGamepadAxis(gamepad->handle, SDL_GAMEPAD_AXIS_LEFTX) : 0;
    // The difference of two comparisons: 20000 gives 1 - 0, -20000 gives 0 - 1, and a stick near
    // the middle 0 - 0.
    return (x > STICK_PUSHED) - (x < -STICK_PUSHED);
}

// Full screen is switched here as in play; nothing else that keys ask of the program is.
static void handle_other_key(const SDL_KeyboardEvent& key) {
    if (host_keymap_matches(ACTION_FULLSCREEN, key.key, (i32)key.scancode, key.mod)) toggle_fullscreen();
}

// The menu of the save slots

static struct SlotMenuPad {
    bool load, save, close;
    i32 direction;
    u32 last_step;
} pad;

static SlotMenuPad held_on_gamepad() {
    const i32 stick = stick_direction();
    const bool back = stick < 0 || gamepad_holds({SDL_GAMEPAD_BUTTON_DPAD_LEFT, SDL_GAMEPAD_BUTTON_DPAD_UP});
    const bool on = stick > 0 || gamepad_holds({SDL_GAMEPAD_BUTTON_DPAD_RIGHT, SDL_GAMEPAD_BUTTON_DPAD_DOWN});
    // Back wins when both directions are held. last_step is carried over, because the result
    // replaces the whole of `pad`.
    return {gamepad_holds({SDL_GAMEPAD_BUTTON_SOUTH}), gamepad_holds({SDL_GAMEPAD_BUTTON_WEST}),
            gamepad_holds({SDL_GAMEPAD_BUTTON_EAST}), back ? -1 : on, pad.last_step};
}

static void select_slot(i32 slot) {
    // Wraps at both ends: -1 becomes (-1 + 12) % 12 = 11, and 12 becomes 0. Adding SLOTS first
    // matters, as % keeps the sign of a negative number.
    menu_selected_slot = (slot + SLOTS) % SLOTS;
    slot_menu.show(true, menu_selected_slot);
}

static void close_slot_menu(const char* toast) {
    open = false;
    slot_menu.show(false, menu_selected_slot);
    osd_show_toast(toast, 800);
}

void slot_menu_open(u32 key) {
    if (menu_is_open()) return;
    if (!slot_menu.show) {
        fprintf(stderr, "savestate: not configured\n");
        return osd_show_toast("Save states are not available", 1200);
    }
    open = true;
    // Keeps the key that opened the menu from closing it again before it has been let go.
    opening_key = key;
    pad = held_on_gamepad(); // what is held already doesn't act
    // Set after held_on_gamepad, which would bring the old time along. A direction held at opening
    // thus waits REPEAT_MS before it steps.
    pad.last_step = host_ticks();
    select_slot(menu_selected_slot);
}

static void savestate_menu_activate(bool save) {
    // Only loading needs a filled slot. The menu stays open after this message, and also when a
    // request is refused, so that another slot can be chosen.
    if (!save && !slot_menu.slot_exists(menu_selected_slot)) {
        char text[32];
        snprintf(text, sizeof text, "Slot %d is empty", menu_selected_slot + 1);
        return osd_show_toast(text, 1200);
    }
    if (save ? slot_menu.request_save(menu_selected_slot) : slot_menu.request_load(menu_selected_slot))
        close_slot_menu(nullptr); // the save states say how it went
}

static void handle_slot_menu_key(const SDL_KeyboardEvent& key) {
    // Swallows the key's repeats and its release; from the next press on it has its usual meaning
    // here.
    if (key.key == opening_key) {
        if (!key.down) opening_key = 0;
        return;
    }
    if (!key.down || key.repeat) return;
    // Comes before the fixed keys, so the menu's own key closes it even when it is bound to one of
    // them.
    if (host_keymap_matches(ACTION_SAVE_STATE_MENU, key.key, (i32)key.scancode, key.mod))
        return close_slot_menu("Save states closed");
    // Bound chords go before the plain keys below: Alt+Return switches to full screen and must not
    // load a slot.
    if (host_keymap_is_chord(key.key, (i32)key.scancode, key.mod)) return handle_other_key(key);
    // The codes of the digits follow each other, so 1 to 9 give the slots 0 to 8.
    if (key.key >= SDLK_1 && key.key <= SDLK_9) return select_slot((i32)(key.key - SDLK_1));
    switch (key.key) {
    case SDLK_0: return select_slot(9);
    case SDLK_MINUS: return select_slot(10);
    case SDLK_EQUALS: return select_slot(11);
    case SDLK_ESCAPE:
    case SDLK_BACKSPACE: return close_slot_menu("Save states closed");
    case SDLK_LEFT:
    case SDLK_UP: return select_slot(menu_selected_slot - 1);
    case SDLK_RIGHT:
    case SDLK_DOWN: return select_slot(menu_selected_slot + 1);
    case SDLK_RETURN:
    // With Shift these keys save, without it they load.
    case SDLK_SPACE: return savestate_menu_activate(key.mod & SDL_KMOD_SHIFT);
    case SDLK_L: return savestate_menu_activate(false);
    case SDLK_S: return savestate_menu_activate(true);
    default: return handle_other_key(key);
    }
}

static void handle_slot_menu_pad() {
    const SlotMenuPad last = pad;
    pad = held_on_gamepad();
    const u32 now = host_ticks();
    // A new direction steps at once, a held one every REPEAT_MS. The unsigned difference stays
    // right when the clock wraps.
    if (pad.direction && (pad.direction != last.direction || now - last.last_step >= REPEAT_MS)) {
        pad.last_step = now;
        select_slot(menu_selected_slot + pad.direction);
    }
    // The hotkey is asked first, and so on every step. Closing goes before loading and saving, as
    // a button of the chord may also mean one of those.
    if (gamepad_hotkey_pressed(PAD_SAVE_STATE_MENU) || (pad.close && !last.close))
        return close_slot_menu("Save states closed"); // whatever else the chord's buttons mean here
    if (pad.load && !last.load) return savestate_menu_activate(false);
    if (pad.save && !last.save) savestate_menu_activate(true);
}

// The view of the rewind's snapshots

void rewind_menu_toggle() {
    // Only the slot menu stands in the way. An open rewind view goes on to toggle, which closes
    // it.
    if (open) return;
    if (!rewind_menu.toggle) return osd_show_toast("Rewind is off — enable it in Settings", 1800);
    rewind_menu.toggle();
}

// Takes only the toggle and full screen from events; the view's other keys are polled in
// handle_rewind_input.
static void handle_rewind_key(const SDL_KeyboardEvent& key) {
    if (!key.down || key.repeat) return;
    if (host_keymap_matches(ACTION_REWIND, key.key, (i32)key.scancode, key.mod))
        rewind_menu.toggle();
    else
        handle_other_key(key);
}

static void handle_rewind_input() {
    enum { SELECT = 0x1, R3 = 0x4, RIGHT = 0x20, LEFT = 0x80, CIRCLE = 0x2000, CROSS = 0x4000 };
    // Without the chords, so that Return pressed with Alt for full screen doesn't load a snapshot.
    const bool* keys = keys_without_chords();
    // The pad's buttons are active low; inverted, a set bit means pressed and can be tested
    // against the masks above.
    const u16 pressed = (u16)~pad_player_buttons(0);
    const i32 stick = stick_direction();
    const bool left = keys[SDL_SCANCODE_LEFT] || pressed & LEFT || stick < 0 ||
                      gamepad_holds({SDL_GAMEPAD_BUTTON_DPAD_LEFT});
    const bool right = keys[SDL_SCANCODE_RIGHT] || pressed & RIGHT || stick > 0 ||
                       gamepad_holds({SDL_GAMEPAD_BUTTON_DPAD_RIGHT});
    const bool load = keys[SDL_SCANCODE_RETURN] || keys[SDL_SCANCODE_SPACE] || pressed & CROSS ||
                      gamepad_holds({SDL_GAMEPAD_BUTTON_SOUTH});
    const bool chord = gamepad_hotkey_pressed(PAD_REWIND);
    const bool close =
        chord || keys[SDL_SCANCODE_ESCAPE] || keys[SDL_SCANCODE_BACKSPACE] ||
        pressed & (SELECT | R3 | CIRCLE) ||
        gamepad_holds({SDL_GAMEPAD_BUTTON_EAST, SDL_GAMEPAD_BUTTON_BACK, SDL_GAMEPAD_BUTTON_RIGHT_STICK});
    // Passes on what is held, not what has just been pressed, together with the time.
    rewind_menu.input(left, right, load, close, host_ticks());
}

bool menu_is_open() { return open || (rewind_menu.is_open && rewind_menu.is_open()); }

// A menu at rest is drawn for what passes by itself, as a message does; it moves only behind an event.
static u32 last_event;
static void redraw_menu() {
    constexpr u32 MOVING_MS = 300, REST_MS = 50;
    static u32 last_drawn;
    const u32 now = host_ticks();
    // For 300 ms after an event each step draws, later at most one in 50 ms, which spares the
    // processor while the menu rests.
    if (now - last_event > MOVING_MS && now - last_drawn < REST_MS) return;
    last_drawn = now;
    modal_menu_redraw();
}

bool menus_step() {
    if (exit_requested) end_program(nullptr);
    // Asks again before each event: once one has closed the menu, the rest stays in the queue and
    // isn't taken for menu input.
    for (SDL_Event event; menu_is_open() && SDL_PollEvent(&event);) {
        last_event = host_ticks();
        if (handle_common_event(event) ||
            (event.type != SDL_EVENT_KEY_DOWN && event.type != SDL_EVENT_KEY_UP))
            continue;
        open ? handle_slot_menu_key(event.key) : handle_rewind_key(event.key);
    }
    // Asked once more, as an event may have closed the menu, or a fatal input would reach one that
    // is gone.
    if (menu_is_open()) open ? handle_slot_menu_pad() : handle_rewind_input();
    forget_short_presses(); // seen for longer, one would repeat on a slow machine
    if (rewind_menu.fade_step) rewind_menu.fade_step(host_ticks());
    redraw_menu();
    return menu_is_open();
}

void run_menus() {
    // Also runs on frames without a menu, so a fade can go on after the view has closed.
    if (rewind_menu.fade_step) rewind_menu.fade_step(host_ticks());
    if (!menu_is_open()) return;
    // Counts the opening as an event, so the menu is drawn at the full rate from its first moment.
    last_event = host_ticks();
    while (menus_step()) SDL_Delay(8);
    // The game has stood still: nothing goes on from before the menu.
    input_guard_start();
    // Otherwise the button that closed the menu, still down, would ask for a host action on the
    // next frame.
    ignore_held_hotkeys();
    fps_readout_restart();
    frame_stats_pause();
    follow_processor_anew();
}
