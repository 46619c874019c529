#include "other_launchers/game_releases/game_releases.h"

#include "updates/file_list.h"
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

// Where a release has put it, which isn't where games lie that came with the launcher.
static bool IsDownloaded(const UpdaterConfig& config) {
    std::error_code ignored;
    const std::string& mark = config.program_name.empty() ? config.files_list : config.program_name;
    return std::filesystem::exists(config.install_dir + "/" + mark, ignored);
}

// A downloaded game goes its own way; any other has the launcher's version.
static std::string GameVersion(const UpdaterConfig& config) {
    const std::optional<FileList> list = ReadFileList(config.install_dir + "/" + config.files_list);
    if (list && !list->version.empty() && IsDownloaded(config)) return list->version;
    return Hub().version.empty() ? "0.0.0" : Hub().version;
}

UpdaterConfig GameUpdaterConfig(const GameInfo& game, const std::string& release_server) {
    UpdaterConfig config;
    if (!release_server.empty()) config.api_base = release_server;
    config.repo = Hub().release_repo;
    config.asset_pattern = std::string(game.short_name) + "-*-windows-x64.zip";
    config.tag_prefix = Hub().release_tag_prefix;
    config.install_dir = GameDir(game);
    config.program_name = game.kind == PlayStationDisc ? "" : game.exe_name;
    config.keep = KeptFiles(game);
    config.work_dir = DataRoot() + "/cache/downloads/" + game.id;
    config.state_file = GameDir(game) + "/update-state.txt";
    config.current_version = GameVersion(config);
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
    const bool is_there = IsDownloaded(config);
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
