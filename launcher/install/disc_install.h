// Brings the player's disc into the game's folder: a copy of all its tracks with their cue sheet and
// disc.txt, made beside the installed disc and put in its place in one step once it is whole and on the disk.
#pragma once

#include "work/hub.h"
#include "work/task.h"

#include <string>

namespace cvf::hub {

// A task's body: empty when the disc is installed, otherwise what the player reads. `picked` is any file of
// the image, `game_files` the folder of the installed disc, which stays as it is until the new one is whole.
std::string InstallPsxDisc(Task& task, const GameInfo& game, const std::string& picked,
                           const std::string& game_files);

} // namespace cvf::hub
