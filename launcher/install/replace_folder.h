// Puts a new folder of game files in the place of the old one, in one step and only once it is whole.
#pragma once

#include <functional>
#include <string>

namespace cvf::hub {

// `fill` writes into an empty folder beside the old one and answers why it can't, or nothing. So does this
// function; the old folder is untouched then.
std::string ReplaceGameFiles(const std::string& game_files,
                             const std::function<std::string(const std::string& folder)>& fill);

// At the start, before anything reads the folder: the old one is there again after a power cut.
void SettleGameFiles(const std::string& game_files);

bool FlushFolder(const std::string& path); // the names in it, onto the disk

} // namespace cvf::hub
