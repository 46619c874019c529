// One record a game for what runs in the background for it, and for what came of it.
#pragma once

#include "updates/self_update.h"
#include "work/hub.h"
#include "work/task.h"

#include <string>

namespace cvf::hub {

enum class GameJobKind : int32_t { None, Download, UpdateCheck, Install, ProgramUpdate, Removal };

struct GameJobs {
    GameJobKind kind = GameJobKind::None;
    std::string message;                  // for the player, about the last job
    GameJobKind told = GameJobKind::None; // that job's kind
    bool error = false;
    bool lacks_parts = false;      // the disc image that was installed last
    std::string available_version; // found by an update check
    // Of games with releases of their own.
    std::string previous_version; // before a download; empty: there was none
    UpdateCheckResult check;
    InstallResult install;
    Task task; // last: its thread ends before the rest does
};

// Installs the games of another console, for a launcher whose catalogue lists any: a task's body.
inline std::string (*install_port)(Task& task, const GameInfo& game, const std::string& path,
                                   const std::string& game_files) = nullptr;

// Each is refused while a job runs, and none may begin while the game does.
void StartInstall(const GameInfo& game, const std::string& path, GameJobs& jobs); // the player's disc image
void StartProgramUpdate(const GameInfo& game, const DiscVariant& variant, GameJobs& jobs);
void StartRemoval(const GameInfo& game, GameJobs& jobs);

// Takes the outcome of a job that has ended; true then.
bool PollGameJob(const GameInfo& game, GameJobs& jobs);

void CheckGameUpdates(GameJobs& jobs); // says that the games update together with the launcher

} // namespace cvf::hub
