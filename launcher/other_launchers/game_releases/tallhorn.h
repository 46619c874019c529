// Tallhorn, a title with a launcher of its own: this one only brings that into place.
#pragma once

#include "updates/self_update.h"
#include "work/task.h"

namespace cvf::hub {

std::string TallhornGameDir();
std::string TallhornExePath();
bool TallhornInstalled();

struct TallhornInstall {
    UpdateCheckResult check;
    InstallResult result;
    bool failed = false;
    Task task; // last: its thread ends before the rest does
};
// Its releases are those of the first of the other projects.
void StartTallhornInstall(TallhornInstall& install, const std::string& release_server);
std::string
PollTallhornInstall(TallhornInstall& install); // for the player; empty while there is nothing to say

} // namespace cvf::hub
