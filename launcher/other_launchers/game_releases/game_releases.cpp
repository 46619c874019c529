#include "other_launchers/game_releases/game_releases.h"

#include "updates/install_release.h"
#include "updates/releases.h"
#include "work/game_folders.h"

#include <filesystem>

namespace cvf::hub {

// What the player made or brought, and no update touches.
static std::vector<std::string> KeptFiles(const GameInfo& game) {
    std::vector<std::string> kept = {"game", std::string(game.id) + ".toml", "logs", "fpe.log"};
    if (game.kind != PlayStationDisc) return kept;
    for (const DiscVariant& variant : game.variants)
        for (const char* name : {"settings.toml", "input.ini", "keybinds.ini", "overlay_captures.json",
                                 "overlay_captures.json.d", "cache", "saves"})
            kept.push_back(std::string(variant.folder) + "/" + name);
    return kept;
}

UpdaterConfig GameUpdaterConfig(const GameInfo& game, const std::string& release_server) {
    UpdaterConfig config;
    if (!release_server.empty()) config.api_base = release_server;
    config.repo = Hub().release_repo;
    config.asset_pattern = std::string(game.short_name) + "-*-windows-x64.zip";
    config.tag_prefix = Hub().release_tag_prefix;
    config.current_version = Hub().version.empty() ? "0.0.0" : Hub().version;
    config.install_dir = GameDir(game);
    config.program_name = game.kind == PlayStationDisc ? "" : game.exe_name;
    config.keep = KeptFiles(game);
    config.work_dir = DataRoot() + "/cache/downloads/" + game.id;
    config.state_file = GameDir(game) + "/update-state.txt";
    return config;
}

void StartUpdateCheck(const GameInfo& game, const std::string& release_server, GameJobs& jobs) {
    if (jobs.task.state == Running) return;
    jobs.kind = GameJobKind::UpdateCheck;
    jobs.check = {};
    jobs.task.Start("Checking for updates",
                    [&jobs, config = GameUpdaterConfig(game, release_server)](Task& task) {
                        return CheckForUpdates(task, config, "stable", false, &jobs.check);
                    });
}

void StartDownload(const GameInfo& game, const std::string& release_server, GameJobs& jobs) {
    if (jobs.task.state == Running) return;
    UpdaterConfig config = GameUpdaterConfig(game, release_server);
    std::error_code ignored;
    const bool is_there = std::filesystem::exists(GameExePath(game), ignored);
    jobs.previous_version = is_there ? config.current_version : "";
    if (!is_there) config.current_version = "0.0.0"; // whatever is out is new
    jobs.kind = GameJobKind::Download;
    jobs.check = {}, jobs.install = {};
    jobs.task.Start("Downloading " + std::string(game.title), [&jobs, config](Task& task) {
        std::error_code error; // the installation says it
        std::filesystem::create_directories(config.install_dir, error);
        const std::string failure = CheckForUpdates(task, config, "stable", false, &jobs.check);
        if (!failure.empty() || !jobs.check.release) return failure;
        return InstallRelease(task, config, *jobs.check.release, &jobs.install);
    });
}

} // namespace cvf::hub
