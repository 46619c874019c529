// The launcher's own updates: where they come from, and the check at its start.
#include "app/app.h"

#include "dash/overlays.h"
#include "updates/install_archive.h"
#include "updates/install_release.h"
#include "updates/releases.h"
#include "work/own_file.h"

#include "base/replace_file.h"

namespace cvf::hub {

static UpdaterConfig LauncherUpdater(const std::string& release_server) {
    UpdaterConfig updater;
    updater.repo = Hub().release_repo;
    updater.asset_pattern = Hub().appimage_name + "-*-linux-x86_64.AppImage";
    updater.tag_prefix = Hub().release_tag_prefix;
    updater.current_version = Hub().version;
    updater.install_dir = LauncherDir();
    updater.program_name = Hub().short_name;
    updater.keep = {"games", "save-backups", "cache", Hub().id + ".txt"};
    updater.state_file = DataRoot() + "/update-state.txt";
    if (!release_server.empty()) updater.api_base = release_server;
    return updater;
}

void App::StartUpdates() {
    NoteArrival(*settings, Hub().version);
    updater = LauncherUpdater(options.release_server);
    if (!updater.repo.empty()) RemoveUpdateLeftovers(updater);
    const std::filesystem::path image = RunningAppImage();
    if (!image.empty()) { // nothing else can replace itself
        remove_unfinished_copies(image);
        update_actions.install = ReleaseInstaller(updater);
    }
    if (!options.offline && settings->GetBool("update_check", true))
        StartUpdateCheck(updates, updater, "stable", false);
}

void App::Restart() {
    if (IsBusy()) return dash::ShowMessage("Please wait until everything here has finished.", false);
    if (RestartInstalled(updates, update_actions)) quit = true;
}

} // namespace cvf::hub
