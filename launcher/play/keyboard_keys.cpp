#include "play/keyboard_keys.h"

#include "base/ini_text.h"

#include <map>

namespace cvf::hub {

namespace {

struct Input {
    const char *name, *label; // in the file, on the screen
    const char* usual_key;
};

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

} // namespace

std::vector<KeyGroup> KeyboardKeys(const std::string& game_folder, int player) {
    std::map<std::string, std::string> bound;
    read_ini(game_folder + "/keybinds.ini",
             [&](const std::string& section, const std::string& key, const std::string& value) {
                 if (section == "player" + std::to_string(player)) bound[key] = value;
             });
    std::vector<KeyGroup> named;
    for (const auto& [label, inputs] : groups) {
        KeyGroup& group = named.emplace_back(KeyGroup{label, ""});
        for (const Input& input : inputs) {
            const auto found = bound.find(input.name);
            std::string key = found == bound.end() ? input.usual_key : found->second;
            if (const size_t comma = key.find(','); comma != std::string::npos)
                key = string_trimmed(key.substr(0, comma)) + " or " + string_trimmed(key.substr(comma + 1));
            group.keys += (group.keys.empty() ? "" : ", ") + std::string(input.label) + ": " + key;
        }
    }
    return named;
}

} // namespace cvf::hub
