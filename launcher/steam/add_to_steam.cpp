#include "steam/add_to_steam.h"

#include "work/download.h"
#include "work/files.h"
#include "work/game_folders.h"
#include "work/hub.h"

#include "base/file_content.h"

#include <chrono>
#include <cstdlib>

namespace cvf::hub {

using namespace std::chrono_literals;

const char steam_missing[] = "Steam wasn't found on this PC, or nobody has signed in to it yet.";

bool RunningUnderSteam() {
    for (const char* name : {"SteamGameId", "SteamAppId"})
        if (const char* value = std::getenv(name); value && *value) return true;
    return false;
}

void CheckSteam(SteamState& state) {
    if (RunningUnderSteam()) {
        state.found = state.in_library = true;
        return;
    }
    const std::optional<SteamInstall> install = FindSteamUser();
    state.found = install.has_value();
    state.in_library = install && SteamShortcutExists(*install);
}

static std::string PackagedArtwork() { return LauncherDir() + "/../share/art/steam/"; }

bool HasSteamArtwork() {
    return !Hub().steam_art_base_url.empty() || FileSize(PackagedArtwork() + "cover.png") > 0;
}

static std::string ReadArtwork(const std::string& address, Task& task) {
    std::string png;
    if (Hub().steam_art_base_url.empty()) return file_content(address);
    return Download(address, png, &task).empty() && png.starts_with("\x89PNG\r\n\x1a\n") ? png : "";
}

std::vector<SteamArtwork> FetchSteamArtwork(Task& task) {
    static const struct {
        const char *file, *suffix;
    } pictures[] = {{"cover.png", "p.png"},
                    {"wide.png", ".png"},
                    {"hero.png", "_hero.png"},
                    {"logo.png", "_logo.png"},
                    {"icon.png", "_icon.png"}};
    std::vector<SteamArtwork> artwork;
    for (const auto& picture : pictures) {
        SteamArtwork& fetched = artwork.emplace_back();
        fetched.suffix = picture.suffix;
        const std::string& server = Hub().steam_art_base_url;
        fetched.address = (server.empty() ? PackagedArtwork() : server) + picture.file;
        fetched.png = ReadArtwork(fetched.address, task);
    }
    return artwork;
}

// Steam writes its files when it ends, so the wait goes on when the launcher closes: only a Steam that is
// gone can be opened again.
static bool WaitForSteamToClose() {
    const auto deadline = std::chrono::steady_clock::now() + 60s;
    while (IsSteamRunning()) {
        if (std::chrono::steady_clock::now() > deadline) return false;
        std::this_thread::sleep_for(1s);
    }
    std::this_thread::sleep_for(1500ms);
    return true;
}

std::string AddToSteam(SteamState& state, Task& task) {
    const std::optional<SteamInstall> install = FindSteamUser();
    if (!install) return steam_missing;
    const std::vector<SteamArtwork> artwork = FetchSteamArtwork(task);
    if (task.cancel) return "Cancelled.";
    const bool was_running = IsSteamRunning();
    if (was_running) {
        state.step = ClosingSteam;
        CloseSteam();
        if (!WaitForSteamToClose())
            return "Steam didn't close. Close Steam yourself, then choose Add to Steam again.";
    }
    state.step = WritingLists;
    state.outcome = {false, 0, "Cancelled."};
    if (!task.cancel) state.outcome = UpdateSteamShortcuts(*install, artwork);
    if (was_running) {
        state.step = OpeningSteam;
        OpenSteamLibrary();
    }
    return state.outcome.message;
}

} // namespace cvf::hub
