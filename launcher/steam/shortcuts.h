// Finding the launcher's entry among those of a list of non-Steam games.
#pragma once

#include "steam/steam.h"
#include "steam/vdf.h"

namespace cvf::hub {

std::filesystem::path ShortcutsFilePath(const SteamInstall& install, const std::string& user);
VdfNode* FindLauncherShortcut(std::vector<VdfNode>& entries, const std::filesystem::path& launcher);
std::string StripQuotes(std::string text); // one pair
std::string NormalPathText(const std::filesystem::path& path, std::error_code& error);

} // namespace cvf::hub
