// The gun reports when the television's beam passed it: the aim is turned into that time (X, in 8 MHz ticks
// from the line's start) and line (Y). A gun that points past the screen reports X 1, Y 10.
#include "frontend/input/light_guns.h"

#include "base/crosshair.h"
#include "base/host_clock.h"
#include "frontend/input/gamepads.h"
#include "frontend/input/pad_capture.h"
#include "frontend/input/pad_slots.h"
#include "frontend/start/startup.h"
#include "frontend/window/presentation.h"
#include "gpu/gpu.h"
#include "ports/pads.h"

#include <SDL3/SDL_gamepad.h>
#include <SDL3/SDL_mouse.h>

#include <algorithm>
#include <cmath>

// Turns mouse and gamepads into light guns on two controller ports. configure_light_guns marks the
// ports, connect_light_guns comes after the ports' reset, and light_guns_capture then serves each
// marked port once a frame. For a port it picks a gamepad, plugs the gun in or out, reads the
// mouse for the first port, lets the sticks move the aim, shows the crosshair and hands over
// position and buttons. Between frames gun_aim keeps the sticks' aim and which device aimed last,
// as that one decides where the gun points.
enum GunButton : u16 { GUN_A = 0x0008, GUN_TRIGGER = 0x2000, GUN_B = 0x4000 };
enum AimSource { AIM_NONE, AIM_MOUSE, AIM_STICK };
enum CrosshairMode { CROSSHAIR_NEVER, CROSSHAIR_STICK, CROSSHAIR_ALWAYS };

// Of the picture, 0 to 0.999.
struct Aim {
    float x, y;
};

static bool gun_port_enabled[2];
static i32 gun_crosshair_mode = CROSSHAIR_STICK;
static i32 gun_aim_speed = 100; // percent
// Set only when the cursor was hidden here, so that a cursor hidden elsewhere isn't brought back
// by show_aim.
static bool gun_cursor_hidden;

static struct GunAimState {
    Aim stick = {0.5f, 0.5f};
    AimSource source;
    // Below zero until the first reading, which therefore doesn't count as a movement of the
    // mouse.
    float last_mouse_x = -1, last_mouse_y = -1;
    u32 last_ticks;
} gun_aim[2];

struct GunInput {
    u16 pressed;
    bool past_screen; // the shot that reloads
};

void configure_light_guns(const Startup& startup) {
    const UserSettings& settings = startup.settings;
    gun_crosshair_mode = settings.crosshair.value;
    gun_aim_speed = settings.aim_speed.value;
    crosshair_style_set((u32)settings.crosshair_style.value, (u32)settings.crosshair_size.value);
    // The ports count from 1 here and must be 1 or 2, as they index an array of two.
    for (u32 port : startup.game.runtime.guncon_ports) gun_port_enabled[port - 1] = true;
}

void connect_light_guns() {
    pad_set_light_gun(0, gun_port_enabled[0]);
    const char* who[] = {"mouse or gamepad aims", "plugged in while a gamepad is free for it"};
    for (u32 port = 0; port < 2; port++)
        if (gun_port_enabled[port]) printf("vantrel: GunCon on port %u (%s)\n", port + 1, who[port]);
}

static const HostGamepad* gun_gamepad_for_port(u32 port) {
    if (const HostGamepad* own = gamepad_of_port(port)) return own;
    // Asks with true only for the second gun, while the first is a gun too and has no gamepad of
    // its own. The first then draws on the free gamepads as well, and both would otherwise ask in
    // the same way.
    return free_gamepad(port == 1 && gun_port_enabled[0] && !gamepad_of_port(0));
}

// The second port is a gun only while a gamepad is there for it.
static bool plug_in(u32 port, const HostGamepad* gamepad) {
    // The first port needs no gamepad, as the mouse can aim for it.
    if (port == 0 || gamepad) {
        if (!pad_is_light_gun(port)) pad_set_light_gun(port, 1);
        return true;
    }
    // Done once, when the gamepad goes: the port returns to what its slot says, and the crosshair
    // is put out because capture_gun stops here and wouldn't do it.
    if (pad_is_light_gun(port)) {
        pad_set_light_gun(port, 0);
        pad_set_connected(port, pad_slots[port].kind != PAD_KIND_NONE);
        crosshair_set(port, 0, 0, 0);
    }
    return false;
}

// Answers whether the mouse points into the picture, at `aim`.
static bool read_mouse(GunAimState& state, GunInput& input, Aim& aim) {
    float x, y;
    const SDL_MouseButtonFlags buttons = SDL_GetMouseState(&x, &y);
    // Only movement hands the aim to the mouse; one that lies still must not take it from the
    // stick.
    if (state.last_mouse_x >= 0 && (x != state.last_mouse_x || y != state.last_mouse_y))
        state.source = AIM_MOUSE;
    state.last_mouse_x = x;
    state.last_mouse_y = y;
    // The first side button is trigger and reload in one: it fires, and past_screen makes the shot
    // miss the picture.
    if (buttons & (SDL_BUTTON_LMASK | SDL_BUTTON_X1MASK)) input.pressed |= GUN_TRIGGER;
    if (buttons & SDL_BUTTON_MMASK) input.pressed |= GUN_B;
    if (buttons & SDL_BUTTON_RMASK) input.pressed |= GUN_A;
    input.past_screen |= (buttons & SDL_BUTTON_X1MASK) != 0;
    if (input.pressed && state.source == AIM_NONE) state.source = AIM_MOUSE;
    // Without focus the position is no longer about this window, so the gun counts as pointing
    // past the picture.
    return SDL_GetMouseFocus() && window_to_display(x, y, &aim.x, &aim.y);
}

// Picture widths a second; the right stick aims finely.
static Aim stick_speed(SDL_Gamepad* gamepad) {
    constexpr float REST = 0.15f;
    Aim speed = {};
    for (int stick = 0; stick < 2; stick++) {
        const float x = (float)SDL_GetGamepadAxis(gamepad, (SDL_GamepadAxis)(2 * stick)) / 32767;
        const float y = (float)SDL_GetGamepadAxis(gamepad, (SDL_GamepadAxis)(2 * stick + 1)) / 32767;
        const float length = std::hypot(x, y);
        if (length <= REST) continue;
        // Measured on the length and not on each axis, so the dead zone is round, and squared for
        // fine control near the middle. A left stick at length 0.575 gives (0.575 - 0.15) / 0.85 =
        // 0.5, squared 0.25, times 1.4 a speed of 0.35 at 100 percent. Dividing by the length
        // keeps only the direction of x and y.
        const float push = std::min((length - REST) / (1 - REST), 1.0f);
        const float factor = push * push * (float)gun_aim_speed / 100 * (stick ? 0.45f : 1.4f) / length;
        speed.x += x * factor;
        speed.y += y * factor;
    }
    return speed;
}

static void move_aim(GunAimState& state, Aim speed, float seconds) {
    // A stick at rest must leave the source alone, or it would take the aim from the mouse on each
    // frame.
    if (speed.x == 0 && speed.y == 0) return;
    state.source = AIM_STICK;
    // The aim is a fraction of the picture, and a 4:3 picture is wider than high. A speed of 0.35
    // moves 0.35 of the height but 0.2625 of the width in a second, which is the same distance.
    state.stick.x = std::clamp(state.stick.x + 0.75f * speed.x * seconds, 0.0f, 0.999f);
    state.stick.y = std::clamp(state.stick.y + speed.y * seconds, 0.0f, 0.999f);
}

static void read_gun_buttons(SDL_Gamepad* gamepad, GunInput& input) {
    constexpr i16 TRIGGER_PULLED = 12000;
    const auto held = [&](SDL_GamepadButton button) { return SDL_GetGamepadButton(gamepad, button); };
    const auto pulled = [&](SDL_GamepadAxis axis) {
        return SDL_GetGamepadAxis(gamepad, axis) > TRIGGER_PULLED;
    };
    if (held(SDL_GAMEPAD_BUTTON_RIGHT_SHOULDER) || held(SDL_GAMEPAD_BUTTON_SOUTH) ||
        pulled(SDL_GAMEPAD_AXIS_RIGHT_TRIGGER))
        input.pressed |= GUN_TRIGGER;
    // A reload by one button: the trigger is pulled while the gun points past the screen, wherever
    // the aim is.
    if (held(SDL_GAMEPAD_BUTTON_EAST) || pulled(SDL_GAMEPAD_AXIS_LEFT_TRIGGER)) {
        input.pressed |= GUN_TRIGGER;
        input.past_screen = true;
    }
    if (held(SDL_GAMEPAD_BUTTON_START) || held(SDL_GAMEPAD_BUTTON_WEST)) input.pressed |= GUN_A;
    if (held(SDL_GAMEPAD_BUTTON_BACK) || held(SDL_GAMEPAD_BUTTON_NORTH)) input.pressed |= GUN_B;
}

static void show_aim(u32 port, Aim aim, bool by_stick, bool on_screen) {
    const bool own_cursor = port == 0 && !by_stick && on_screen && gun_crosshair_mode == CROSSHAIR_ALWAYS;
    if (own_cursor && !gun_cursor_hidden) gun_cursor_hidden = SDL_CursorVisible() && SDL_HideCursor();
    // The flag stays set if SDL can't show the cursor, so the next frame tries again.
    if (!own_cursor && gun_cursor_hidden) gun_cursor_hidden = !SDL_ShowCursor();
    // In full screen there is no cursor that could show where the mouse aims.
    const bool needed = by_stick || own_cursor || (port == 0 && on_screen && !SDL_CursorVisible());
    crosshair_set(port, needed && gun_crosshair_mode != CROSSHAIR_NEVER, aim.x, aim.y);
}

static void hand_over_aim(u32 port, Aim aim, bool on_screen) {
    int x1, x2, y1, y2, ignored;
    gpu_get_display_ranges(&x1, &x2, &y1, &y2, &ignored, &ignored);
    // Stand in for an empty range, which would put the whole picture on one column or line.
    if (x2 <= x1) x1 = 512, x2 = 3072;
    if (y2 <= y1) y1 = 16, y2 = 256;
    // The video clock in Hz, in which the columns are counted. For NTSC and 512 to 3072, an aim of
    // 0.5 is column 1792, and 1792 * 8000000 / 53693175 rounds to 267.
    const double clock = gpu_is_pal() ? 53203425 : 53693175;
    const double column = x1 + (x2 - x1) * std::clamp((double)aim.x, 0.0, 1.0);
    const double row = y1 + (y2 - y1) * std::clamp((double)aim.y, 0.0, 1.0);
    if (on_screen)
        pad_set_light_gun_position(port, (u16)(column * 8000000 / clock + 0.5), (u16)(row + 0.5));
    else
        pad_set_light_gun_position(port, 1, 10);
}

static void capture_gun(u32 port) {
    GunAimState& state = gun_aim[port];
    const HostGamepad* gamepad = gun_gamepad_for_port(port);
    const u32 now = host_ticks();
    // Capped at a twentieth of a second, so that the aim doesn't leap after a pause. The first
    // frame has nothing to measure from and moves nothing.
    const float seconds = state.last_ticks ? std::min((float)(now - state.last_ticks) / 1000, 0.05f) : 0;
    state.last_ticks = now;
    if (!plug_in(port, gamepad)) return;

    GunInput input = {};
    Aim aim = {};
    bool on_screen = port == 0 && read_mouse(state, input, aim);
    if (gamepad) {
        const Aim speed = stick_speed(gamepad->handle);
        // The stick goes on from where the mouse pointed. This has to come before move_aim, which
        // changes the source.
        if (state.source == AIM_MOUSE && on_screen && (speed.x != 0 || speed.y != 0)) state.stick = aim;
        move_aim(state, speed, seconds);
        read_gun_buttons(gamepad->handle, input);
        if (input.pressed && state.source == AIM_NONE) state.source = AIM_STICK;
    }
    const bool by_stick = state.source == AIM_STICK;
    // The stick's aim is clamped to the picture, so it is on screen wherever the mouse may be.
    if (by_stick) aim = state.stick, on_screen = true;
    show_aim(port, aim, by_stick, on_screen);
    hand_over_aim(port, aim, on_screen && !input.past_screen);
    // The pad's buttons are active low: the trigger alone gives 0xDFFF. Under the guard none is
    // pressed, while the position is still handed over.
    pad_set_buttons(port, input_release_guard() ? 0xFFFF : (u16)~input.pressed);
}

void light_guns_capture() {
    for (u32 port = 0; port < 2; port++)
        if (gun_port_enabled[port]) capture_gun(port);
}
