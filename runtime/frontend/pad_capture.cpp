// Keys go through the player's bindings into the pad state that the controller port reads.
#include "frontend/pad_capture.h"

#include "config/runtime_config.h"
#include "frontend/keybinds.h"
#include "frontend/later_services.h"
#include "frontend/pad_slots.h"
#include "ports/pads.h"

#include <SDL3/SDL_keyboard.h>

// The keyboard plays for every port while no port has claimed it.
static bool keyboard_takes_part(u32 port) {
    return pad_slots[port].kind == PAD_KIND_KEYBOARD || pad_slots[port ^ 1].kind != PAD_KIND_KEYBOARD ||
           (port == 0 && dev_input_enabled());
}

static void capture_port(u32 port) {
    const bool everything = port == 0 && dev_input_enabled();
    if (pad_slots[port].kind == PAD_KIND_NONE && !everything) return;
    const bool analog = pad_effective_mode(port) == PAD_ANALOG;
    const int player = (int)port + 1;
    const bool* keys = keyboard_takes_part(port) ? SDL_GetKeyboardState(nullptr) : nullptr;
    u8 sticks[4] = {0x80, 0x80, 0x80, 0x80};
    if (analog) keybinds_sticks(keys, player, sticks);
    pad_set_buttons(port, keybinds_buttons(keys, player));
    pad_set_sticks(port, sticks[0], sticks[1], sticks[2], sticks[3]);
    pad_request_analog_mode(port, analog);
}

void pad_capture_frame() {
    u16 buttons = 0xFFFF;
    if (selfcheck_mash_input(&buttons)) return pad_apply_digital_input(buttons);
    for (u32 port = 0; port < (u32)pad_player_count; port++) capture_port(port);
}

void pad_apply_digital_input(u16 buttons) {
    const bool analog = pad_effective_mode(0) == PAD_ANALOG;
    // Active-low D-pad bits: up 4, right 5, down 6, left 7. A later direction wins.
    auto axis = [&](u32 low, u32 high) -> u8 {
        return !(buttons >> high & 1) ? 255 : !(buttons >> low & 1) ? 0 : 128;
    };
    pad_set_buttons(0, buttons);
    pad_set_sticks(0, analog ? axis(7, 5) : 128, analog ? axis(4, 6) : 128, 128, 128);
    pad_request_analog_mode(0, analog);
}
