// Gamepads and keys go through the player's tables into the pad state that the controller port reads. Devices
// are asked for their state; events add only what was too short for that.
#include "frontend/input/pad_capture.h"

#include "base/host_clock.h"
#include "config/runtime_config.h"
#include "frontend/input/gamepads.h"
#include "frontend/input/hotkeys.h"
#include "frontend/input/keybinds.h"
#include "frontend/input/light_guns.h"
#include "frontend/input/pad_slots.h"
#include "frontend/input/short_presses.h"
#include "frontend/input/start_probes.h"
#include "ports/pads.h"
#include "states/self_check.h"

#include <SDL3/SDL_gamepad.h>
#include <SDL3/SDL_keyboard.h>

#include <algorithm>
#include <cmath>
#include <cstdio>

// Every frame the gamepads and the keyboard are merged into one active-low button word and four
// stick bytes per port, and hand_over passes these to the controller port. A policy callback,
// where one is set, picks analog or digital first, so the devices are then read twice: once as
// analog for the callback to judge by, and once in the mode it chose. While the release guard
// holds, the port is given a pad at rest instead of what was read. A ready button word skips the
// devices and goes to port 0 alone.
constexpr u16 DPAD = 0x00F0;

PadPolicy pad_policy[2];

struct PadState {
    // Since 0 means pressed, sources merge with AND: 0xFFFF & 0xBFFF presses cross alone, and a
    // default PadState is a pad at rest.
    u16 buttons = 0xFFFF; // active low
    u8 sticks[4] = {0x80, 0x80, 0x80, 0x80};
};

static bool plays_everything(u32 port) { return port == 0 && dev_input_enabled(); }

// The first player's gamepad was taken away, or never came.
static bool misses_gamepad(u32 port) {
    return port == 0 && pad_slots[0].kind == PAD_KIND_GAMEPAD && !gamepad_of_port(0);
}

// The keyboard plays for every port while no port has claimed it, and always for a first player without a
// gamepad: many games listen to that port alone.
static bool keyboard_takes_part(u32 port) {
    // The keyboard is left out only where the other port (port ^ 1) has claimed it, this one has
    // not, and neither exception applies: with port 0 on the keyboard and port 1 on a gamepad,
    // port 1 gets no keys.
    return misses_gamepad(port) || pad_slots[port].kind == PAD_KIND_KEYBOARD ||
           pad_slots[port ^ 1].kind != PAD_KIND_KEYBOARD || plays_everything(port);
}

static void add_gamepad(PadState& state, const HostGamepad& gamepad, bool analog, i32 deadzone) {
    state.buttons &= pad_buttons_from_gamepad(*gamepad.map, gamepad.handle, analog, deadzone);
    if (!analog) return;
    u8 sticks[4];
    pad_sticks_from_gamepad(*gamepad.map, gamepad.handle, deadzone, sticks);
    // X and Y are taken over together, and only from a stick off centre, so an idle gamepad
    // doesn't reset what another one has put into the state.
    for (u32 stick : {0, 2})
        if (sticks[stick] != 0x80 || sticks[stick + 1] != 0x80)
            std::copy_n(sticks + stick, 2, state.sticks + stick);
}

static PadState read_devices(u32 port, bool analog) {
    PadState state;
    const HostGamepad* own = gamepad_of_port(port);
    if (own) add_gamepad(state, *own, analog, pad_deadzone(port));
    // The port's own gamepad is met again here. That adds no buttons, as AND with the same bits
    // changes nothing; of several moved sticks the last in the list wins.
    if (plays_everything(port))
        for (const HostGamepad& gamepad : host_gamepads())
            add_gamepad(state, gamepad, analog, pad_deadzone(port));
    const bool* keys = keyboard_takes_part(port) ? keys_without_chords() : nullptr;
    state.buttons &= keybinds_buttons(keys, (int)port + 1);
    if (analog) keybinds_sticks(keys, (int)port + 1, state.sticks);
    return state;
}

u16 pad_player_buttons(u32 port) {
    return read_devices(port, pad_effective_mode(port) == PAD_ANALOG).buttons;
}

// Measures the stick's distance from the centre, not each axis: 3000 on both gives about 4243,
// which passes a deadzone of 3277 that neither axis passes alone.
static bool left_stick_moved(const HostGamepad& gamepad, i32 deadzone) {
    return std::hypot(SDL_GetGamepadAxis(gamepad.handle, SDL_GAMEPAD_AXIS_LEFTX),
                      SDL_GetGamepadAxis(gamepad.handle, SDL_GAMEPAD_AXIS_LEFTY)) > deadzone;
}

static i32 ask_policy(u32 port, PadPolicyRequest request) {
    if (!pad_policy[port].callback) return (i32)request.mode;
    const i32 mode = pad_policy[port].callback(request);
    // Any other answer is logged and the mode without a policy holds.
    if (mode == PAD_ANALOG || mode == PAD_DIGITAL) return mode;
    fprintf(stderr, "vantrel: mod controller policy returned invalid mode %u (player %u)\n", (u32)mode,
            port + 1);
    return (i32)request.mode;
}

static PadPolicyRequest policy_request(u32 port, i32 mode, const PadState& state) {
    PadPolicyRequest request;
    request.player = port + 1, request.port = port;
    request.mode = request.default_mode = (u32)mode;
    request.dpad_active = (state.buttons & DPAD) != DPAD;
    request.buttons = state.buttons;
    std::copy_n(state.sticks, 4, request.sticks);
    return request;
}

static bool is_analog(u32 port) {
    const i32 mode = pad_effective_mode(port);
    if (!pad_policy[port].callback) return mode == PAD_ANALOG;
    // Read as analog whatever the mode is, so that the callback gets real stick bytes and the
    // sticks don't show up as D-pad presses in dpad_active.
    PadPolicyRequest request = policy_request(port, mode, read_devices(port, true));
    for (const HostGamepad& gamepad : host_gamepads())
        if (plays_everything(port) || &gamepad == gamepad_of_port(port))
            request.stick_moved |= left_stick_moved(gamepad, pad_deadzone(port));
    return ask_policy(port, request) == PAD_ANALOG;
}

static void hand_over(u32 port, const PadState& state, bool analog) {
    pad_set_buttons(port, state.buttons);
    pad_set_sticks(port, state.sticks[0], state.sticks[1], state.sticks[2], state.sticks[3]);
    // connect_pads marks a port as analog-capable only if it starts out analog. A policy may
    // switch later, so the mark is set before the mode is requested.
    if (pad_policy[port].callback) pad_set_analog_capable(port, 1);
    pad_request_analog_mode(port, analog);
}

static void capture_port(u32 port) {
    if (pad_is_light_gun(port) || (pad_slots[port].kind == PAD_KIND_NONE && !plays_everything(port))) return;
    pad_set_connected(port, !port_is_empty(port));
    const bool analog = is_analog(port);
    // The guard blanks only what the game gets. The policy has already seen the real presses, and
    // the bisect log below takes both states.
    const PadState devices = read_devices(port, analog), state = input_release_guard() ? PadState() : devices;
    hand_over(port, state, analog);
    start_consumer_log(port, pad_get_buttons(port));
    const auto start = [](u16 buttons) { return !(buttons & 0x0008); };
    if (port == 0) start_bisect_log(start(devices.buttons), start(state.buttons), start(pad_get_buttons(0)));
}

void pad_capture_frame() {
    u16 buttons = 0xFFFF;
    if (selfcheck_mash_input(&buttons)) return pad_apply_digital_input(buttons);
    light_guns_capture();
    for (u32 port = 0; port < (u32)pad_player_count; port++) capture_port(port);
}

void pad_apply_digital_input(u16 buttons) {
    PadState state = {.buttons = buttons};
    // The request is built before the sticks are filled in, so a policy sees them centred here,
    // with stick_moved at 0.
    const bool analog = ask_policy(0, policy_request(0, pad_effective_mode(0), state)) == PAD_ANALOG;
    // Active-low D-pad bits: up 4, right 5, down 6, left 7. A later direction wins.
    const auto axis = [&](u32 low, u32 high) -> u8 {
        return !(buttons >> high & 1) ? 255 : !(buttons >> low & 1) ? 0 : 128;
    };
    // On an analog pad the D-pad also moves the left stick, while its bits stay pressed in the
    // button word: right alone gives 255, 128.
    if (analog) state.sticks[0] = axis(7, 5), state.sticks[1] = axis(4, 6);
    hand_over(0, state, analog);
}

// At least 90 ms, and then for as long as anything is still held, but not for ever.
constexpr u32 GUARD_MIN_MS = 90, GUARD_MAX_MS = 700;
static bool guarded;
static u32 guard_start;

void input_guard_start() {
    // Presses still remembered from the menu would otherwise count as held when the devices are
    // read again.
    forget_short_presses();
    guarded = true;
    guard_start = host_ticks();
}

static bool anything_held() {
    const bool* keys = SDL_GetKeyboardState(nullptr);
    for (SDL_Scancode key : {SDL_SCANCODE_RETURN, SDL_SCANCODE_KP_ENTER, SDL_SCANCODE_SPACE, SDL_SCANCODE_L})
        if (keys[key]) return true;
    if (keybinds_buttons(keys, 1) != 0xFFFF) return true;
    for (const HostGamepad& gamepad : host_gamepads())
        for (int button = 0; button < SDL_GAMEPAD_BUTTON_COUNT; button++)
            if (SDL_GetGamepadButton(gamepad.handle, (SDL_GamepadButton)button)) return true;
    return false;
}

bool input_release_guard() {
    const u32 elapsed = host_ticks() - guard_start;
    // Once it has ended, the guard stays off until the next input_guard_start. At 50 ms it holds
    // in any case, at 300 ms only while something is held, and at 700 ms it ends. The unsigned
    // difference stays right when the tick count wraps.
    guarded = guarded && elapsed < GUARD_MAX_MS && (elapsed < GUARD_MIN_MS || anything_held());
    return guarded;
}
