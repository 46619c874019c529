// The keys that play on the keyboard, as the game program will take them from the keybinds.ini beside it.
#pragma once

#include <functional>
#include <string>
#include <vector>

namespace cvf::hub {

struct KeyGroup {
    std::string label; // empty where the group above goes on
    std::string keys;  // "Cross: X, Circle: S"
};

// What a key of the file is called on the player's own keyboard.
using KeyLabels = std::function<std::string(const std::string& name)>;

// Without the file, which the first start of the game writes, these are the usual keys. `player` is 1 or 2.
std::vector<KeyGroup> KeyboardKeys(const std::string& game_folder, int player, const KeyLabels& label);

std::string HowToChangeKeys(const std::string& game_folder, int player);

} // namespace cvf::hub
