#include "other_launchers/game_releases/tallhorn.h"

#include "updates/install_release.h"
#include "updates/releases.h"
#include "work/game_folders.h"

#include <filesystem>

namespace cvf::hub {

static const std::string product = "Tallhorn Dudivaredu";

std::string TallhornGameDir() { return DataRoot() + "/games/tallhorn"; }
std::string TallhornExePath() { return TallhornGameDir() + "/tallhorn.exe"; }
bool TallhornInstalled() {
    std::error_code ignored;
    return std::filesystem::exists(TallhornExePath(), ignored);
}

static UpdaterConfig TallhornUpdater(const std::string& release_server) {
    UpdaterConfig config;
    if (!release_server.empty()) config.api_base = release_server;
    if (!Hub().project_rows.empty())
        config.repo = std::string(Hub().project_rows[0].owner) + "/" + Hub().project_rows[0].repo;
    config.asset_pattern = "*-windows-x64.zip"; // an AppImage would take the place of this launcher
    config.current_version = "0.0.0";
    config.install_dir = TallhornGameDir();
    config.program_name = "tallhorn.exe";
    config.files_list = "th-files.txt";
    config.retired_list = "th-retired.txt";
    config.keep = {"game", "tallhorn.toml", "logs", "cache", "saves", "sounds"};
    config.work_dir = DataRoot() + "/cache/downloads/tallhorn";
    return config;
}

static std::string InstallTallhorn(Task& task, const UpdaterConfig& config, TallhornInstall& install) {
    std::error_code error; // the installation says it
    std::filesystem::create_directories(config.install_dir, error);
    const std::string failure = CheckForUpdates(task, config, "stable", false, &install.check);
    if (!failure.empty()) return failure;
    if (!install.check.release) return "No release of " + product + " was found.";
    task.SetStatus("Downloading " + product + " " + install.check.release->version);
    return InstallRelease(task, config, *install.check.release, &install.result);
}

void StartTallhornInstall(TallhornInstall& install, const std::string& release_server) {
    if (install.task.state == Running) return;
    install.check = {}, install.result = {};
    install.task.Start("Downloading " + product,
                       [&install, config = TallhornUpdater(release_server)](Task& task) {
                           return InstallTallhorn(task, config, install);
                       });
}

std::string PollTallhornInstall(TallhornInstall& install) {
    std::string text;
    const int ended = install.task.TakeResult(&text);
    if (!ended) return "";
    install.failed = ended == Failed;
    if (ended == Cancelled) return "Cancelled";
    if (ended == Failed) return text.empty() ? product + " could not be installed." : text;
    return product + " " + (install.check.release ? install.check.release->version : "") +
           " is installed. Its own launcher asks for your disc when it first starts.";
}

} // namespace cvf::hub
