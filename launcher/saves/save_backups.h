// Copies of a game's saves, as zip files in a folder of their own. Whatever changes the saves makes one
// first, and keeps games from starting meanwhile. The game's settings and its cache lie beside the saves
// and are none.
#pragma once

#include "work/hub.h"
#include "work/task.h"

#include <cstdint>
#include <string>
#include <vector>

namespace cvf::hub {

inline const char* const game_runs_text =
    "The game is running, so nothing was changed. Close it and try again.";

struct BackupEntry {
    std::string path;
    std::string label; // "6 May 2024  12:30"
    uint64_t size = 0; // bytes; all bits set: unknown
};

bool HasSaves(const GameInfo& game);
std::vector<BackupEntry> ListSaveBackups(const GameInfo& game); // newest first

// Bodies of tasks.
std::string MakeSaveBackup(Task& task, const GameInfo& game);
std::string RestoreSaveBackup(Task& task, const GameInfo& game, const std::string& backup);
std::string DeleteSaves(Task& task, const GameInfo& game);

} // namespace cvf::hub
