// Reads input.ini and turns a gamepad's state into the pad's button word and stick bytes by its table.
#include "frontend/input/pad_map.h"

#include "base/data_files.h"
#include "base/ini_text.h"
#include "base/replace_file.h"
#include "config/input_ini.h"
#include "frontend/input/short_presses.h"
#include "ports/stick_scaling.h"

#include <SDL3/SDL_gamepad.h>

#include <algorithm>
#include <cstdlib>
#include <map>
#include <sstream>

// A PadMapTable lists, for each input of the console's pad, the gamepad buttons and axes that
// press it. input_ini_load fills pad_map from the built-in text, then lets the player's file
// replace single inputs; a section for one gamepad starts as a copy of pad_map. The two conversion
// functions walk whichever table the caller passes and ask SDL for each source's present state,
// along with presses too short to be seen there. Loading clears the tables of single gamepads, so
// a reference that pad_map_for returned to one of them must not be kept across it.
PadMapTable pad_map;
i32 input_deadzone = 3277;
i32 anti_deadzone;
u32 rumble_strength = 100;

// The keys are lower case, because read_entry lowers the section name; pad_map_for looks a GUID up
// exactly as it is given.
static std::map<std::string, PadMapTable> pad_device_maps; // by SDL's GUID

// Without the sign behind it, which `sign` holds.
static bool find_source(const std::string& item, char sign, PadSource& source) {
    static constexpr struct {
        const char* name;
        PadSource source;
    } names[] = {
        {"a", {PadSource::BUTTON, SDL_GAMEPAD_BUTTON_SOUTH}},
        {"b", {PadSource::BUTTON, SDL_GAMEPAD_BUTTON_EAST}},
        {"x", {PadSource::BUTTON, SDL_GAMEPAD_BUTTON_WEST}},
        {"y", {PadSource::BUTTON, SDL_GAMEPAD_BUTTON_NORTH}},
        {"view", {PadSource::BUTTON, SDL_GAMEPAD_BUTTON_BACK}},
        {"select", {PadSource::BUTTON, SDL_GAMEPAD_BUTTON_BACK}},
        {"menu", {PadSource::BUTTON, SDL_GAMEPAD_BUTTON_START}},
        {"lb", {PadSource::BUTTON, SDL_GAMEPAD_BUTTON_LEFT_SHOULDER}},
        {"l1", {PadSource::BUTTON, SDL_GAMEPAD_BUTTON_LEFT_SHOULDER}},
        {"rb", {PadSource::BUTTON, SDL_GAMEPAD_BUTTON_RIGHT_SHOULDER}},
        {"r1", {PadSource::BUTTON, SDL_GAMEPAD_BUTTON_RIGHT_SHOULDER}},
        {"dpadup", {PadSource::BUTTON, SDL_GAMEPAD_BUTTON_DPAD_UP}},
        {"dpaddown", {PadSource::BUTTON, SDL_GAMEPAD_BUTTON_DPAD_DOWN}},
        {"dpadleft", {PadSource::BUTTON, SDL_GAMEPAD_BUTTON_DPAD_LEFT}},
        {"dpadright", {PadSource::BUTTON, SDL_GAMEPAD_BUTTON_DPAD_RIGHT}},
        {"lt", {PadSource::AXIS_POSITIVE, SDL_GAMEPAD_AXIS_LEFT_TRIGGER}},
        {"l2", {PadSource::AXIS_POSITIVE, SDL_GAMEPAD_AXIS_LEFT_TRIGGER}},
        {"rt", {PadSource::AXIS_POSITIVE, SDL_GAMEPAD_AXIS_RIGHT_TRIGGER}},
        {"r2", {PadSource::AXIS_POSITIVE, SDL_GAMEPAD_AXIS_RIGHT_TRIGGER}},
        {"lsright", {PadSource::AXIS_POSITIVE, SDL_GAMEPAD_AXIS_LEFTX}},
        {"lsleft", {PadSource::AXIS_NEGATIVE, SDL_GAMEPAD_AXIS_LEFTX}},
        {"lsdown", {PadSource::AXIS_POSITIVE, SDL_GAMEPAD_AXIS_LEFTY}},
        {"lsup", {PadSource::AXIS_NEGATIVE, SDL_GAMEPAD_AXIS_LEFTY}},
        {"rsright", {PadSource::AXIS_POSITIVE, SDL_GAMEPAD_AXIS_RIGHTX}},
        {"rsleft", {PadSource::AXIS_NEGATIVE, SDL_GAMEPAD_AXIS_RIGHTX}},
        {"rsdown", {PadSource::AXIS_POSITIVE, SDL_GAMEPAD_AXIS_RIGHTY}},
        {"rsup", {PadSource::AXIS_NEGATIVE, SDL_GAMEPAD_AXIS_RIGHTY}},
    };
    for (const auto& [name, found] : names) {
        if (item != name) continue;
        source = found;
        // Buttons and axes are numbered separately, so the kind has to be checked too: the back
        // button and the left trigger are both 4. Only triggers heed the sign here; "lsleft+"
        // still means left.
        const bool trigger = found.index >= SDL_GAMEPAD_AXIS_LEFT_TRIGGER && found.kind != PadSource::BUTTON;
        if (trigger && sign == '-') source.kind = PadSource::AXIS_NEGATIVE;
        return true;
    }
    // Names that aren't in the table are tried as SDL's own, such as "leftshoulder" or "leftx",
    // first as a button and then as an axis.
    const i32 button = SDL_GetGamepadButtonFromString(item.c_str());
    source = {PadSource::BUTTON, button};
    if (button != SDL_GAMEPAD_BUTTON_INVALID) return true;
    const i32 axis = SDL_GetGamepadAxisFromString(item.c_str());
    source = {sign == '-' ? PadSource::AXIS_NEGATIVE : PadSource::AXIS_POSITIVE, axis};
    // A stick's axis needs a sign to say which way, so "leftx-" is accepted and "leftx" is not. A
    // trigger has one way to go and may do without.
    return axis != SDL_GAMEPAD_AXIS_INVALID && (sign || axis >= SDL_GAMEPAD_AXIS_LEFT_TRIGGER);
}

std::vector<PadSource> pad_parse_sources(const std::string& text) {
    std::vector<PadSource> sources;
    // The last item has no comma behind it: find gives npos, substr then takes the rest of the
    // text, and the loop ends. "leftx-, a" yields the negative left X axis and the south button.
    for (size_t start = 0, comma = 0; comma != std::string::npos; start = comma + 1) {
        comma = text.find(',', start);
        std::string item = ascii_lower(string_trimmed(text.substr(start, comma - start)));
        char sign = 0;
        // A lone "+" or "-" is kept as a name, so that the item never becomes empty here.
        if (item.size() > 1 && (item.back() == '+' || item.back() == '-')) {
            sign = item.back();
            item.pop_back();
        }
        PadSource source;
        if (find_source(item, sign, source)) sources.push_back(source);
    }
    return sources;
}

// A word from neither list leaves the switch as it was.
static void read_switch(const std::string& word, bool& enabled) {
    for (const char* yes : {"on", "yes", "true", "1"}) enabled |= word == yes;
    for (const char* no : {"off", "no", "false", "0"}) enabled &= word != no;
}

static void read_entry(const std::string& section, const std::string& key, std::string value, bool& enabled) {
    // Cuts off a comment behind the value; without one, npos keeps the whole text.
    value = string_trimmed(value.substr(0, value.find_first_of(";#")));
    const std::string name = ascii_lower(section);
    PadMapTable* table = name == "mapping" ? &pad_map : nullptr;
    // "mapping." is 8 characters long, so a section without a GUID behind the dot makes no table.
    // try_emplace copies pad_map only when the GUID is first met; later entries of that section
    // change the same copy.
    if (name.starts_with("mapping.") && name.size() > 8)
        table = &pad_device_maps.try_emplace(name.substr(8), pad_map).first->second;
    // An entry replaces the input's whole list of sources instead of adding to it. Inputs that
    // aren't mentioned keep what they had.
    for (u32 input = 0; table && input < PAD_INPUTS; input++)
        if (key == pad_inputs[input].name) (*table)[input] = pad_parse_sources(value);
    if (name != "controller") return;
    // Text that is no number gives 0, and 40000 becomes 32767, the furthest an axis goes.
    const i32 number = (i32)std::clamp(strtol(value.c_str(), nullptr, 10), 0L, 32767L);
    if (key == "enabled") read_switch(ascii_lower(value), enabled);
    if (key == "deadzone") input_deadzone = number;
    if (key == "vibration") rumble_strength = (u32)std::min(number, 100);
}

void input_ini_load(const std::filesystem::path& folder) {
    const std::filesystem::path path = folder / "input.ini";
    bool enabled = true;
    const auto read = [&](const std::string& section, const std::string& key, const std::string& value) {
        read_entry(section, key, value, enabled);
    };
    // Without this, a gamepad's section that has since been deleted from the file would outlive a
    // second load.
    pad_device_maps.clear();
    std::istringstream defaults(default_input_ini);
    read_ini(defaults, [&](const std::string& section, const std::string& key, const std::string& value) {
        if (section == "mapping") read(section, key, value); // the rest may come from the settings
    });
    if (path_exists(path))
        read_ini(path, read);
    else
        replace_file(path, default_input_ini); // without it the same table holds
    if (enabled) return;
    pad_map = {}; // gamepads press nothing
    // pad_map_for prefers these tables to pad_map, so they must be emptied as well for a gamepad
    // to press nothing.
    for (auto& [guid, table] : pad_device_maps) table = {};
}

const PadMapTable& pad_map_for(const std::string& guid) {
    const auto own = pad_device_maps.find(guid);
    return own == pad_device_maps.end() ? pad_map : own->second;
}

static bool source_active(const PadSource& source, SDL_Gamepad* gamepad, i32 deadzone) {
    if (source.kind == PadSource::BUTTON) return gamepad_button_pressed(gamepad, source.index);
    const i32 value = SDL_GetGamepadAxis(gamepad, (SDL_GamepadAxis)source.index);
    // The limit itself still counts as rest: with a deadzone of 3277, -3277 presses nothing and
    // -3278 does.
    if (source.kind == PadSource::AXIS_NEGATIVE) return value < -deadzone;
    // Short presses are recorded for triggers only, so for a stick's axis this second question
    // finds nothing.
    return value > deadzone || gamepad_trigger_pressed_shortly(gamepad, source.index);
}

u16 pad_buttons_from_gamepad(const PadMapTable& table, SDL_Gamepad* gamepad, bool analog, i32 deadzone) {
    u16 buttons = 0xFFFF;
    for (u32 input = 0; input < PAD_INPUTS && gamepad; input++) {
        // On a digital pad ls_up carries the bit of up, so pushing the stick turns 0xFFFF into
        // 0xFFEF just as the D-pad does. On an analog pad its bits are 0 and it presses nothing.
        const u16 bits = pad_inputs[input].pad_bits | (analog ? 0 : pad_inputs[input].digital_bits);
        for (const PadSource& source : table[input]) {
            // The stick axes come before the triggers in SDL's numbering. On an analog pad they
            // are skipped for every input, even a button that the table puts on a stick.
            const bool stick = source.kind != PadSource::BUTTON && source.index <= SDL_GAMEPAD_AXIS_RIGHTY;
            if (!(analog && stick) && source_active(source, gamepad, deadzone)) buttons &= (u16)~bits;
        }
    }
    return buttons;
}

// Whether a stick's four directions are those of these two axes.
static bool follows_axes(const PadMapTable& table, u32 up, i32 x, i32 y) {
    // In the order of pad_inputs: up, down, left, right. SDL's Y axis grows downwards, so up is
    // its negative side.
    const PadSource wanted[] = {{PadSource::AXIS_NEGATIVE, y},
                                {PadSource::AXIS_POSITIVE, y},
                                {PadSource::AXIS_NEGATIVE, x},
                                {PadSource::AXIS_POSITIVE, x}};
    for (u32 i = 0; i < 4; i++)
        if (table[up + i].size() != 1 || table[up + i][0] != wanted[i]) return false;
    return true;
}

void pad_sticks_from_gamepad(const PadMapTable& table, SDL_Gamepad* gamepad, i32 deadzone, u8 sticks[4]) {
    for (u32 stick = 0; stick < 2 && gamepad; stick++) {
        u8* bytes = sticks + 2 * stick;
        const u32 up = stick ? FIRST_RIGHT_STICK : FIRST_LEFT_STICK;
        // SDL numbers each stick's Y axis directly after its X axis.
        const i32 x = stick ? SDL_GAMEPAD_AXIS_RIGHTX : SDL_GAMEPAD_AXIS_LEFTX, y = x + 1;
        // A stick on its usual axes is scaled as a whole and keeps its fine steps. Any other
        // assignment, even one more source for a direction, goes through the loop below, which
        // knows only centre and full tilt.
        if (follows_axes(table, up, x, y)) {
            analog_radial_scale(SDL_GetGamepadAxis(gamepad, (SDL_GamepadAxis)x),
                                SDL_GetGamepadAxis(gamepad, (SDL_GamepadAxis)y), deadzone, anti_deadzone,
                                &bytes[0], &bytes[1]);
            continue;
        }
        bytes[0] = bytes[1] = 0x80;
        for (u32 direction = 0; direction < 4; direction++) // up, down, left, right; the later one wins
            for (const PadSource& source : table[up + direction])
                if (source_active(source, gamepad, deadzone)) bytes[direction < 2] = direction & 1 ? 255 : 0;
    }
}
