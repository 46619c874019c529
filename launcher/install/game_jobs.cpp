#include "install/game_jobs.h"

#include <utility>

namespace cvf::hub {

bool PollGameJob(const GameInfo& game, GameJobs& jobs) {
    std::string text;
    const int ended = jobs.task.TakeResult(&text);
    if (!ended) return false;
    const GameJobKind kind = std::exchange(jobs.kind, GameJobKind::None);
    jobs.error = ended == Failed;
    if (ended == Failed)
        jobs.message = text;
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
