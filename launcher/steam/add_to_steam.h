// The two jobs around the launcher's place in the Steam library: looking whether it is there, and adding it.
#pragma once

#include "steam/steam.h"
#include "work/task.h"

#include <atomic>

namespace cvf::hub {

enum SteamStep : int32_t { GettingArtwork, ClosingSteam, WritingLists, OpeningSteam };

struct SteamState {
    std::atomic<bool> found = false;      // Steam with somebody who uses it
    std::atomic<bool> in_library = false; // final, like `found`, once the check is done
    std::atomic<int32_t> step = GettingArtwork;
    SteamAddResult outcome; // to be read once `adding` has ended
    Task check, adding;     // last: their threads end before the rest does
};

extern const char steam_missing[];

void CheckSteam(SteamState& state);
// Answers as a task's body does. Told to stop, it writes nothing more, and opens a Steam that it has closed.
std::string AddToSteam(SteamState& state, Task& task);

bool RunningUnderSteam();
bool HasSteamArtwork();                                  // on a server, or in the launcher's package
std::vector<SteamArtwork> FetchSteamArtwork(Task& task); // one for each kind of picture

} // namespace cvf::hub
