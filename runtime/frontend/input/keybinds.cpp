// Binding codes: 1 to 511 are SDL scancodes, 513 to 517 the mouse buttons, 0 is unbound.
#include "frontend/input/keybinds.h"

#include "base/data_files.h"
#include "base/ini_text.h"
#include "base/replace_file.h"
#include "frontend/input/pad_inputs.h"

#include <SDL3/SDL_keyboard.h>
#include <SDL3/SDL_mouse.h>

#include <algorithm>
#include <cstdio>
#include <cstdlib>

#include <fmt/format.h>

// Keeps two binding codes for each input of each player and answers from them what a pad would
// report. keybinds_load comes first: it reads the file over the defaults that the players start
// with, or writes one from those defaults where there is none. The queries afterwards change no
// binding; they get the keyboard's table from the caller and ask SDL for the mouse themselves.
// They depend on the order of pad_inputs: the four directions, the other buttons up to
// FIRST_LEFT_STICK, then up, down, left and right of each stick.
enum { FIRST_DPAD = 0, MOUSE = 512 };

static constexpr const char* HEADER = R"(# Vantrel Keyboard Keybinds (keyboard -> DualShock).
# Edit values and restart.
# Use SDL key names. Common: A B C ... Z, 0-9, F1-F12, Up Down Left Right,
# Return, Tab, Space, Left Shift, Right Shift, Left Ctrl, Right Ctrl,
# Backspace, Escape, Backslash. Use "None" to leave an input unbound.
# Mouse buttons also bind: Mouse1 (left), Mouse2 (middle), Mouse3 (right),
# Mouse4/Mouse5 (side); aliases LMB, MMB, RMB.
# Each input accepts an optional SECOND binding after a comma - both
# assert the input:  cross = X, Mouse1
#
# Buttons: up/down/left/right, cross/circle/square/triangle, l1/r1/l2/r2,
# l3/r3 (stick clicks), start/select. ls_* / rs_* are the left/right
# analog-stick DIRECTIONS driven from the keyboard (analog pad modes).
#
# Every player slot defaults to the same keyboard map. Rebind per slot
# for simultaneous multi-keyboard play (route a port to "Keyboard").

)";

struct PlayerKeys {
    int primary[PAD_INPUTS];
    int secondary[PAD_INPUTS] = {};
    // Runs before main, because `players` is static, so pad_inputs must be constant data that
    // needs no start-up code of its own.
    PlayerKeys() { use_defaults(); }
    // Leaves the secondary keys as they are; keybinds_load counts on no more than the primary ones
    // coming back.
    void use_defaults() {
        for (int input = 0; input < PAD_INPUTS; input++) primary[input] = pad_inputs[input].key;
    }
};
static PlayerKeys players[KEYBIND_PLAYERS];

int keybinds_parse_key(const char* text) {
    // Written in lower case, as the text is lowered before the comparison. Mouse codes are MOUSE
    // plus SDL's button number, so "rmb" is 512 + 3 = 515.
    static constexpr struct {
        const char* name;
        int code;
    } aliases[] = {
        {"enter", SDL_SCANCODE_RETURN},
        {"return", SDL_SCANCODE_RETURN},
        {"tab", SDL_SCANCODE_TAB},
        {"space", SDL_SCANCODE_SPACE},
        {"lshift", SDL_SCANCODE_LSHIFT},
        {"rshift", SDL_SCANCODE_RSHIFT},
        {"lctrl", SDL_SCANCODE_LCTRL},
        {"rctrl", SDL_SCANCODE_RCTRL},
        {"lalt", SDL_SCANCODE_LALT},
        {"ralt", SDL_SCANCODE_RALT},
        {"backslash", SDL_SCANCODE_BACKSLASH},
        {"esc", SDL_SCANCODE_ESCAPE},
        {"escape", SDL_SCANCODE_ESCAPE},
        {"backspace", SDL_SCANCODE_BACKSPACE},
        {"mouse1", MOUSE + 1},
        {"mouse2", MOUSE + 2},
        {"mouse3", MOUSE + 3},
        {"mouse4", MOUSE + 4},
        {"mouse5", MOUSE + 5},
        {"lmb", MOUSE + 1},
        {"mouse left", MOUSE + 1},
        {"mmb", MOUSE + 2},
        {"mouse middle", MOUSE + 2},
        {"rmb", MOUSE + 3},
        {"mouse right", MOUSE + 3},
        {"mouse x1", MOUSE + 4},
        {"mouse x2", MOUSE + 5},
    };
    if (!*text) return 0;
    // SDL's own names go first and are compared without regard to case; the aliases only add to
    // them. The text may be empty but not null.
    if (const SDL_Scancode code = SDL_GetScancodeFromName(text)) return code;
    const std::string lower = ascii_lower(text);
    for (const auto& [name, code] : aliases)
        if (lower == name) return code;
    // An unknown name is treated like "None": the input is unbound, without a message.
    return 0;
}

// The way back from keybinds_parse_key: 515 gives "Mouse3", which is read as 515 again. "None"
// stands for 0 and for a scancode that SDL has no name for.
static std::string key_name(int code) {
    if (code > MOUSE) return fmt::format("Mouse{}", code - MOUSE);
    const char* name = code ? SDL_GetScancodeName((SDL_Scancode)code) : "";
    return *name ? name : "None";
}

// Called while `players` still holds the defaults, which have no secondary keys, so one key a line
// says everything. Whatever comes of the write, the defaults are in force for this run.
static void write_defaults(const std::filesystem::path& path) {
    std::string text = HEADER;
    for (int player = 0; player < KEYBIND_PLAYERS; player++) {
        text += fmt::format("[player{}]\n", player + 1);
        for (int input = 0; input < PAD_INPUTS; input++)
            text +=
                fmt::format("{:<9} = {}\n", pad_inputs[input].name, key_name(players[player].primary[input]));
        text += "\n";
    }
    if (replace_file(path, text).empty()) printf("[Keybinds] Wrote %s\n", path.c_str());
}

static void read_binding(PlayerKeys& player, const std::string& name, const std::string& value) {
    const size_t comma = comma_between_keys(value);
    for (int input = 0; input < PAD_INPUTS; input++) {
        if (name != pad_inputs[input].name) continue;
        player.primary[input] = keybinds_parse_key(string_trimmed(value.substr(0, comma)).c_str());
        // A line replaces both keys. "X, Mouse1" gives the X key and 513, while "X" alone sets the
        // second to 0, so no earlier second key stays behind.
        player.secondary[input] = comma == std::string::npos
                                      ? 0
                                      : keybinds_parse_key(string_trimmed(value.substr(comma + 1)).c_str());
    }
}

void keybinds_load(const char* program_path) {
    const std::filesystem::path path = executable_dir(program_path) / "keybinds.ini";
    if (!path_exists(path)) return write_defaults(path);
    const bool opened =
        read_ini(path, [](const std::string& section, const std::string& key, const std::string& value) {
            // The number follows the six letters of "player": "player2" gives 2, and "player"
            // alone gives 0. Sections outside 1 to KEYBIND_PLAYERS are ignored.
            const int number = section.starts_with("player") ? atoi(section.c_str() + 6) : 0;
            if (number >= 1 && number <= KEYBIND_PLAYERS) read_binding(players[number - 1], key, value);
        });
    if (!opened) return;
    // A player whose primary keys are all unbound gets the default ones back, even if secondary
    // keys are set. One bound primary key is enough to keep the player's section as it is.
    for (PlayerKeys& keys : players)
        if (std::all_of(keys.primary, keys.primary + PAD_INPUTS, [](int code) { return code == 0; }))
            keys.use_defaults();
    printf("[Keybinds] Loaded %s\n", path.c_str());
}

static bool code_held(const bool* keys, int code) {
    // Below MOUSE a code is an index into the keyboard's table, which has 512 entries. The 0 of an
    // unbound input gets past both tests and is never held.
    if (code > 0 && code < MOUSE) return keys[code];
    return code > MOUSE && SDL_GetMouseState(nullptr, nullptr) & SDL_BUTTON_MASK(code - MOUSE);
}

static bool input_held(const bool* keys, int player, int input) {
    // Must come before the lookup: players count from 1 and the array from 0, so player 0 would
    // read in front of it.
    if (!keys || player < 1 || player > KEYBIND_PLAYERS) return false;
    const PlayerKeys& bound = players[player - 1];
    return code_held(keys, bound.primary[input]) || code_held(keys, bound.secondary[input]);
}

u16 keybinds_buttons(const bool* keys, int player) {
    // All bits set means nothing pressed, and each held input clears its own: one with 0x4000
    // turns 0xFFFF into 0xBFFF. Stick directions have no part in this and go through
    // keybinds_sticks.
    u16 buttons = 0xFFFF;
    for (int input = 0; input < FIRST_LEFT_STICK; input++)
        if (input_held(keys, player, input)) buttons &= (u16)~pad_inputs[input].pad_bits;
    return buttons;
}

bool keybinds_dpad_held(const bool* keys, int player) {
    bool held = false;
    for (int input = FIRST_DPAD; input < FIRST_DPAD + 4; input++) held |= input_held(keys, player, input);
    return held;
}

void keybinds_sticks(const bool* keys, int player, u8 sticks[4]) {
    for (int first : {FIRST_LEFT_STICK, FIRST_RIGHT_STICK}) {
        // Each stick has two bytes, X and then Y, the left stick's first. Where opposite
        // directions are held the later line wins, so down beats up and right beats left.
        u8* stick = sticks + (first == FIRST_LEFT_STICK ? 0 : 2);
        if (input_held(keys, player, first)) stick[1] = 0;
        if (input_held(keys, player, first + 1)) stick[1] = 255;
        if (input_held(keys, player, first + 2)) stick[0] = 0;
        if (input_held(keys, player, first + 3)) stick[0] = 255;
    }
}
