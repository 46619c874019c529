// Brings a release that was found into place: the AppImage that runs is replaced, an archive
// updates its folder.
#pragma once

#include "updates/self_update.h"
#include "updates/updater_config.h"

namespace cvf {

// A task's body. `result` may be null.
std::string InstallRelease(Task& task, const UpdaterConfig& config, const Release& release,
                           InstallResult* result);
InstallBody ReleaseInstaller(const UpdaterConfig& config); // the same for InstallFoundRelease

} // namespace cvf
