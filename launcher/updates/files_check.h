// Puts back files of the installed version that are missing or damaged, out of that version's release.
#pragma once

#include "updates/self_update.h"
#include "updates/updater_config.h"

namespace cvf {

// A task's body; `result` may be null. A folder that was found whole is looked at again only when its
// list has changed.
std::string CheckProgramFiles(Task& task, const UpdaterConfig& config, FilesCheckResult* result);

// Not while an update is installed into the same folder.
void StartProgramFilesCheck(UpdatesState& state, const UpdaterConfig& config);

} // namespace cvf
