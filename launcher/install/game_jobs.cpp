#include "install/game_jobs.h"

#include "install/disc_install.h"
#include "install/game_program.h"
#include "work/game_folders.h"

#include <utility>

namespace cvf::hub {

void StartInstall(const GameInfo& game, const std::string& path, GameJobs& jobs) {
    if (jobs.task.state == Running) return;
    jobs.kind = GameJobKind::Install;
    jobs.message.clear();
    jobs.error = false;
    const bool started =
        jobs.task.Start("Checking the disc image", [&game, path, folder = GameFilesDir(game)](Task& task) {
            const std::string failure = InstallPsxDisc(task, game, path, folder);
            const DiscVariant* disc = ReadInstalledDisc(game).variant;
            return failure.empty() && disc ? BringGameProgram(game, *disc) : failure;
        });
    if (started) return;
    jobs.kind = GameJobKind::None;
    jobs.message = "The installation could not be started.";
    jobs.error = true;
}

bool PollGameJob(const GameInfo& game, GameJobs& jobs) {
    std::string text;
    const int ended = jobs.task.TakeResult(&text);
    if (!ended) return false;
    const GameJobKind kind = std::exchange(jobs.kind, GameJobKind::None);
    jobs.error = ended == Failed;
    if (ended == Failed)
        jobs.message = text.empty() ? "Something went wrong." : text;
    else if (ended == Cancelled)
        jobs.message = "Cancelled.";
    else if (kind == GameJobKind::Install)
        jobs.message = "Installed. Your copy of " + std::string(game.title) + " is ready to play.";
    return true;
}

void CheckGameUpdates(GameJobs& jobs) {
    if (jobs.task.state == Running) return;
    jobs.message = "On Linux the games update together with the launcher.";
    jobs.error = false;
}

} // namespace cvf::hub
