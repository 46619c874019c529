// The running game. It holds a lock as its only inherited file, so every launcher knows of it for exactly as
// long as it lives, also one that was started later. Interface thread only.
#pragma once

#include "work/hub.h"
#include "work/programs.h"

#include <cstdint>
#include <string>

namespace cvf::hub {

// How a game of the catalogue is started. Nothing is written, and nothing tells whether the program is there.
ProgramStart GameStart(const GameInfo& game, bool test_play);

class GameProcess {
  public:
    enum class Started { Yes, AlreadyRunning, Failed };

    GameProcess();
    ~GameProcess(); // the game plays on

    GameProcess(const GameProcess&) = delete;

    Started Start(const ProgramStart& start, int game); // its index in the catalogue

    int RunningGame() const { return running_game; } // also of another launcher; -1: none
    bool IsOurs() const { return process > 0; }

    // True once after a game has ended. If ours ended badly, `failure` is the sentence for the player.
    bool Poll(std::string* failure);

  private:
    void LookForOthers();
    std::string DescribeEnd(int status) const;

    int lock; // its file stays open; -1 where there can't be one
    pid_t process = -1;
    int running_game = -1;
    std::string folder;
    int64_t started_at = 0; // seconds, as files are dated
    int64_t next_look = 0;  // milliseconds
};

} // namespace cvf::hub
