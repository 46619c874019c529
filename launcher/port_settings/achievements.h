// What a port of an Xbox 360 game tells of its achievements: their description lies among its installed
// files, what the player has reached in his own folder.
#pragma once

#include "dash/rows.h"
#include "work/hub.h"

#include <cstdint>
#include <vector>

namespace cvf::hub {

struct AchievementList {
    bool present = false; // the game has written its description
    std::vector<dash::AchievementEntry> entries;
    std::vector<TextureRef> icons; // of each entry; 0 for one without
    int unlocked_count = 0;
    int64_t unlocked_points = 0, total_points = 0;
};

// Replaces what the list held. On the interface thread, for the icons.
void LoadAchievements(const GameInfo& game, AchievementList& list);

} // namespace cvf::hub
