// What on a gamepad drives which input of the console's pad: input.ini's table for all gamepads and those
// for single ones.
#pragma once

#include "base/types.h"
#include "frontend/input/pad_inputs.h"

#include <array>
#include <filesystem>
#include <string>
#include <vector>

struct SDL_Gamepad;

struct PadSource {
    enum Kind : i32 { BUTTON = 1, AXIS_POSITIVE, AXIS_NEGATIVE } kind;
    i32 index; // SDL's number of the button or axis
    bool operator==(const PadSource&) const = default;
};
typedef std::array<std::vector<PadSource>, PAD_INPUTS> PadMapTable; // any of an input's sources presses it

extern PadMapTable pad_map; // of gamepads without a table of their own
extern i32 input_deadzone;  // of a stick, 0 to 32767; a player's own goes first
extern i32 anti_deadzone;   // what the game itself takes for rest: sticks start behind it
extern u32 rumble_strength; // percent

std::vector<PadSource> pad_parse_sources(const std::string& text); // unknown names are passed over
void input_ini_load(const std::filesystem::path& folder);          // written first when it is missing

const PadMapTable& pad_map_for(const std::string& guid);

// Active low. Sticks press buttons only on a pad without sticks.
u16 pad_buttons_from_gamepad(const PadMapTable& table, SDL_Gamepad* gamepad, bool analog, i32 deadzone);
// LX, LY, RX, RY; 0x80 = centre.
void pad_sticks_from_gamepad(const PadMapTable& table, SDL_Gamepad* gamepad, i32 deadzone, u8 sticks[4]);
