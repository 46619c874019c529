// Brings a game for the Xbox 360 from the player's disc image or package into the game's folder.
#pragma once

#include "work/hub.h"
#include "work/task.h"

#include <string>

namespace cvf::hub {

// A task's body: empty when the game is installed, otherwise what the player reads.
std::string InstallPort(Task& task, const GameInfo& game, const std::string& path,
                        const std::string& game_files);

} // namespace cvf::hub
