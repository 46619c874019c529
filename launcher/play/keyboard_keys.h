// The keys that play on the keyboard, as the game program will take them from the keybinds.ini beside it.
#pragma once

#include <string>
#include <vector>

namespace cvf::hub {

struct KeyGroup {
    std::string label; // empty where the group above goes on
    std::string keys;  // "Cross: X, Circle: S"
};

// Without the file, which the first start of the game writes, these are the usual keys.
std::vector<KeyGroup> KeyboardKeys(const std::string& game_folder, int player); // 1 or 2

} // namespace cvf::hub
