#include "install/game_jobs.h"

#include "install/disc_images.h"
#include "install/disc_install.h"
#include "install/game_program.h"
#include "install/install_lock.h"
#include "install/remove_game.h"
#include "work/game_folders.h"

#include <functional>
#include <unistd.h>
#include <utility>

namespace cvf::hub {

static void StartJob(GameJobs& jobs, GameJobKind kind, const std::string& status,
                     std::function<std::string(Task&)> body) {
    if (jobs.task.state == Running) return;
    jobs.kind = kind;
    jobs.message.clear();
    jobs.error = false;
    if (jobs.task.Start(status, std::move(body))) return;
    jobs.kind = GameJobKind::None;
    jobs.message = status + " could not be started.";
    jobs.error = true;
}

// Two launchers that start after an update both want to bring the new program.
static std::string BringInTurn(Task& task, const GameInfo& game, const DiscVariant& variant) {
    for (;; usleep(50000)) {
        const std::string failure = BringGameProgram(game, variant);
        if (failure != another_launcher_installs || task.cancel) return failure;
    }
}

void StartInstall(const GameInfo& game, const std::string& path, GameJobs& jobs) {
    StartJob(jobs, GameJobKind::Install, "Checking the disc image",
             [&game, &jobs, path, folder = GameFilesDir(game)](Task& task) {
                 if (game.kind != PlayStationDisc && install_port)
                     return install_port(task, game, path, folder);
                 const std::string failure = InstallPsxDisc(task, game, path, folder);
                 const InstalledDisc disc = ReadInstalledDisc(game);
                 if (!failure.empty() || !disc.variant) return failure;
                 jobs.lacks_parts = LacksParts(disc.cue_path);
                 return BringInTurn(task, game, *disc.variant);
             });
}

void StartProgramUpdate(const GameInfo& game, const DiscVariant& variant, GameJobs& jobs) {
    StartJob(jobs, GameJobKind::ProgramUpdate, "Updating the game",
             [&game, &variant](Task& task) { return BringInTurn(task, game, variant); });
}

void StartRemoval(const GameInfo& game, GameJobs& jobs) {
    StartJob(jobs, GameJobKind::Removal, "Removing " + std::string(game.title),
             [&game](Task&) { return RemoveInstalledGame(game); });
}

static void TellOfDownload(const GameInfo& game, GameJobs& jobs) {
    if (!jobs.install.ok) {
        jobs.message = jobs.check.message.empty() ? "No release is out yet." : jobs.check.message;
        return;
    }
    const std::string version = "version " + jobs.check.release->version;
    jobs.message = game.title + (jobs.previous_version.empty() ? " " + version + " is downloaded."
                                                               : " is updated to " + version + ".");
    jobs.available_version.clear();
}

bool PollGameJob(const GameInfo& game, GameJobs& jobs) {
    std::string text;
    const int ended = jobs.task.TakeResult(&text);
    if (!ended) return false;
    const GameJobKind kind = jobs.told = std::exchange(jobs.kind, GameJobKind::None);
    jobs.error = ended == Failed;
    if (ended == Failed)
        jobs.message = text.empty() ? "Something went wrong." : text;
    else if (ended == Cancelled)
        jobs.message = "Cancelled.";
    else if (kind == GameJobKind::Install)
        jobs.message = "Installed. Your copy of " + std::string(game.title) + " is ready to play." +
                       (jobs.lacks_parts ? " But parts of your disc image are missing: copy it again if the "
                                           "game stops or its music is silent."
                                         : "");
    else if (kind == GameJobKind::Removal)
        jobs.message = std::string(game.title) + " is removed from this PC. Your saves and backups are kept.";
    else if (kind == GameJobKind::UpdateCheck)
        jobs.available_version = jobs.check.release ? jobs.check.release->version : "";
    else if (kind == GameJobKind::Download)
        TellOfDownload(game, jobs);
    return true;
}

void CheckGameUpdates(GameJobs& jobs) {
    if (jobs.task.state == Running) return;
    jobs.message = "On Linux the games update together with the launcher.";
    jobs.told = GameJobKind::UpdateCheck;
    jobs.error = false;
}

} // namespace cvf::hub
