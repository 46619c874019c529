// Device and mode of each port: the settings over the game description over the defaults.
#include "frontend/input/pad_slots.h"

#include "base/ini_text.h"
#include "frontend/input/pad_map.h"
#include "frontend/start/startup.h"
#include "ports/pads.h"

#include <algorithm>

// At the start configure_pads settles device, mode and deadzone for both ports, and connect_pads
// then sets up the emulated ports from these slots, so it has to run second. The small query
// functions resolve a slot's open values when asked, which lets a port without its own deadzone
// follow input_deadzone even if that is loaded later.
PadSlot pad_slots[2];
i32 pad_player_count = 1;

bool dev_input_enabled() {
    // The environment is read at the first call only; a later change has no effect.
    static const bool enabled = [] {
        const char* text = getenv("PSX_DEV_INPUT");
        const std::string word = ascii_lower(text ? text : "");
        return word == "1" || word == "on" || word == "yes" || word == "true";
    }();
    return enabled;
}

i32 pad_effective_mode(u32 port) {
    return pad_slots[port].kind == PAD_KIND_KEYBOARD ? PAD_DIGITAL : pad_slots[port].mode;
}

i32 pad_deadzone(u32 port) {
    return pad_slots[port].deadzone < 0 ? input_deadzone : pad_slots[port].deadzone;
}

static void read_device(PadSlot& slot, const std::string& text) {
    const std::string word = ascii_lower(string_trimmed(text));
    // Cleared first, so that a GUID from an earlier configuration can't linger when the new word
    // names none.
    slot.wanted_guid.clear();
    slot.kind = PAD_KIND_GAMEPAD;
    if (word.empty() || word == "none")
        slot.kind = PAD_KIND_NONE;
    else if (word == "keyboard")
        slot.kind = PAD_KIND_KEYBOARD;
    else if (word != "auto" && word != "gamepad" && word != "controller")
        slot.wanted_guid = word;
}

void configure_pads(const Startup& startup) {
    const RuntimeConfig& game = startup.game.runtime;
    const UserSettings& settings = startup.settings;
    pad_player_count = std::clamp(startup.game.players, 1, 2);
    // Null stands for a game description that names no device.
    const std::string* game_devices[] = {game.has_p1_device ? &game.p1_device : nullptr,
                                         game.has_p2_device ? &game.p2_device : nullptr};
    const i32 game_modes[] = {game.p1_mode, game.p2_mode};
    for (u32 port = 0; port < 2; port++) {
        const Setting<std::string>& device = settings.player_device[port];
        const Setting<i32>& mode = settings.player_mode[port];
        // The game's device counts only if the player has set none; if it names none either, the
        // setting's default value is used.
        read_device(pad_slots[port], device.set || !game_devices[port] ? device.value : *game_devices[port]);
        // With lock_mode the game's mode beats even one that the player has set.
        pad_slots[port].mode = mode.set && !game.lock_mode ? mode.value : game_modes[port];
        const Setting<i32>& deadzone = settings.player_deadzone[port];
        pad_slots[port].deadzone = deadzone.set        ? deadzone.value
                                   : game.has_deadzone ? (i32)game.deadzone
                                                       : -1;
    }
    anti_deadzone = (i32)game.anti_deadzone;
    pad_set_fixed_mode(game.legacy_pad_config);
}

void connect_pads(bool netplay) {
    if (netplay) return pad_reset_ports();
    for (u32 port = 0; port < 2; port++) {
        const bool analog = pad_effective_mode(port) == PAD_ANALOG;
        // Port 0 is connected for PSX_DEV_INPUT even without a device, or the game would find no
        // pad there.
        pad_set_connected(port, pad_slots[port].kind != PAD_KIND_NONE || (port == 0 && dev_input_enabled()));
        pad_set_analog_mode(port, analog, 0x80, 0x80, 0x80, 0x80);
        pad_set_analog_capable(port, analog);
    }
}
