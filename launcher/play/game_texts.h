// What the pages say about a game, by what is installed and what runs for it.
#pragma once

#include "install/game_jobs.h"
#include "work/game_folders.h"

#include <string>

namespace cvf::hub {

struct GameSituation {
    int install_state = ProgramMissing;
    bool playing = false;
    GameJobKind job = GameJobKind::None; // of the job that runs
    std::string job_status;
    float progress = -1;   // negative: unknown
    std::string job_error; // of the last job, while none runs
    std::string available_version;
};

struct GameTexts {
    std::string button;    // the main one
    std::string badge;     // on the game's tile; empty when it is ready
    std::string home_line; // the same state in short and in full
    std::string page_line;
};

GameTexts DescribeGame(const GameInfo& game, const GameSituation& now);

} // namespace cvf::hub
