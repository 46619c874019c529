// Games with releases of their own, for launchers that don't bring them along: looked for, and brought into
// the game's folder. What came of it is told like that of any other job.
#pragma once

#include "install/game_jobs.h"
#include "updates/updater_config.h"

namespace cvf::hub {

// An empty server is the one that all releases come from.
UpdaterConfig GameUpdaterConfig(const GameInfo& game, const std::string& release_server);
void StartUpdateCheck(const GameInfo& game, const std::string& release_server, GameJobs& jobs);
void StartDownload(const GameInfo& game, const std::string& release_server, GameJobs& jobs);

} // namespace cvf::hub
