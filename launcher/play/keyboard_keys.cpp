/*
 * Lists the keys of one player for display, in rows by kind of button. KeyboardKeys collects the
 * bindings from that player's section, goes through the fixed groups, fills each gap with the
 * usual key, passes key names through the caller's label function and lets AddKey lay out the
 * rows. HowToChangeKeys gives the text about editing the same file.
 */
#include "play/keyboard_keys.h"

#include "base/ini_text.h"

#include <map>

namespace cvf::hub {

namespace {

struct Input {
    const char *name, *label; // in the file, on the screen
    const char* usual_key;
};

// The directions must stay first, because KeyboardKeys looks for the arrow keys in its first row.
const std::pair<const char*, std::vector<Input>> groups[] = {
    {"Directions",
     {{"up", "Up", "Up"}, {"down", "Down", "Down"}, {"left", "Left", "Left"}, {"right", "Right", "Right"}}},
    {"Buttons",
     {{"cross", "Cross", "X"},
      {"circle", "Circle", "S"},
      {"square", "Square", "Z"},
      {"triangle", "Triangle", "A"}}},
    {"Shoulder buttons", {{"l1", "L1", "Q"}, {"r1", "R1", "W"}, {"l2", "L2", "E"}, {"r2", "R2", "R"}}},
    {"Other buttons",
     {{"start", "Start", "Return"},
      {"select", "Select", "Right Shift"},
      {"l3", "L3", "T"},
      {"r3", "R3", "Y"}}},
};

// To the last row, or to one of its own where that has become too long to be read.
void AddKey(std::vector<KeyGroup>& rows, const std::string& text) {
    constexpr size_t ROW_LETTERS = 70;
    std::string& keys = rows.back().keys;
    // A row of 50 letters still takes a text of 19, but one of 20 begins a new row. That row has
    // an empty label, and later keys of the group go there.
    if (keys.empty())
        keys = text;
    else if (keys.size() + text.size() < ROW_LETTERS)
        keys += ", " + text;
    else
        rows.push_back({"", text});
}

} // namespace

std::vector<KeyGroup> KeyboardKeys(const std::string& game_folder, int player, const KeyLabels& label) {
    std::map<std::string, std::string> bound;
    read_ini(game_folder + "/keybinds.ini",
             [&](const std::string& section, const std::string& key, const std::string& value) {
                 if (section == "player" + std::to_string(player)) bound[key] = value;
             });
    std::vector<KeyGroup> named;
    for (const auto& [group, inputs] : groups) {
        named.push_back({group, ""});
        for (const Input& input : inputs) {
            const auto found = bound.find(input.name);
            const std::string keys = found == bound.end() ? input.usual_key : found->second;
            const size_t comma = comma_between_keys(keys);
            std::string text = label(string_trimmed(keys.substr(0, comma)));
            // "X, Return" is shown as "X or Return" where the labels equal the names.
            if (comma != std::string::npos) text += " or " + label(string_trimmed(keys.substr(comma + 1)));
            AddKey(named, std::string(input.label) + ": " + text);
        }
    }
    // Compares the labelled text, so the short form appears only where the labels read exactly
    // like this.
    if (named[0].keys == "Up: Up, Down: Down, Left: Left, Right: Right") named[0].keys = "Arrow keys";
    return named;
}

std::string HowToChangeKeys(const std::string& game_folder, int player) {
    std::string text = "Other keys: change [player" + std::to_string(player) +
                       "] in keybinds.ini, which the game's first start writes into " + game_folder +
                       ". The file names keys by their places on a US keyboard.";
    if (player == 2) text += " While player 1's controller is off, the keys of [player1] play, too.";
    return text;
}

} // namespace cvf::hub
