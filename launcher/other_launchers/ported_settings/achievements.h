// What a port of an Xbox 360 game tells of its achievements: their description lies among its installed
// files, what the player has reached in his own folder.
#pragma once

#include "dash/rows.h"
#include "work/hub.h"

#include <array>
#include <cstdint>
#include <filesystem>
#include <vector>

namespace cvf::hub {

struct AchievementList {
    bool present = false; // the game has written its description
    std::vector<dash::AchievementEntry> entries;
    std::vector<TextureRef> icons; // of each entry; 0 for one without
    int unlocked_count = 0;
    int64_t unlocked_points = 0, total_points = 0;
    std::array<std::filesystem::file_time_type, 2> written = {}; // of the two files
};

// Does nothing while the files are those that the list was read from. On the interface thread, for the icons.
void LoadAchievements(const GameInfo& game, AchievementList& list);

} // namespace cvf::hub
