// The player's own copy of a game for the Xbox 360, as it lies on this machine: a content package, or a
// folder that one was extracted to. Both tell the game's title ID.
#pragma once

#include "work/task.h"

#include <cstdint>
#include <filesystem>
#include <string>

namespace cvf::hub {

enum SourceKind : int { PackageFile, GameFolder };

struct GameSource {
    std::string path; // empty: nothing usable was found
    int kind = PackageFile;
    uint32_t title_id = 0; // 0: none
};

// 0 when the file is no such thing.
uint32_t PackageTitleId(const std::filesystem::path& file);
uint32_t XexTitleId(const std::filesystem::path& file);

// From a package, a default.xex, the folder of either, or one further up. Without a copy of the wanted game
// the path is empty and the title ID that of the first other one.
GameSource FindGameSource(const std::string& path, uint32_t wanted);

// Part of a task's body: empty when all files are in `destination`, otherwise what the player reads.
std::string InstallGameSource(Task& task, const GameSource& source, const std::string& destination);

} // namespace cvf::hub
