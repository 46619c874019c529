// The launcher in the Steam client's library: who uses Steam here, the list of non-Steam games with the
// launcher's entry and artwork, and the client's process. All of it blocks, so it belongs on a thread.
#pragma once

#include <cstdint>
#include <filesystem>
#include <optional>
#include <string>
#include <vector>

namespace cvf::hub {

struct SteamInstall {
    std::filesystem::path root;
    std::vector<std::string> users; // the account folders to work on, never empty
};

struct SteamArtwork {
    std::string suffix;  // of its file's name, after the shortcut's id
    std::string address; // it came from
    std::string png;     // empty when it didn't arrive
};

struct SteamAddResult {
    bool ok = false;      // every user's list was saved
    int32_t pictures = 0; // the smallest number written for one user
    std::string message;  // of a failure
};

std::optional<SteamInstall> FindSteamUser();
bool SteamShortcutExists(const SteamInstall& install);
// Steam reads its list when it starts and writes it when it ends, so it must not run meanwhile.
SteamAddResult UpdateSteamShortcuts(const SteamInstall& install, const std::vector<SteamArtwork>& artwork);
uint32_t SteamShortcutId(const std::string& exe, const std::string& name);

bool IsSteamRunning(); // this user's
void CloseSteam();     // asks it to close, and doesn't wait
void OpenSteamLibrary();

} // namespace cvf::hub
