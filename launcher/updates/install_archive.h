// Installs an update that comes as an archive of the whole folder: unpacked in a work folder, checked against
// the list of files that it carries, put in place as a whole.
#pragma once

#include "updates/self_update.h"
#include "updates/updater_config.h"

namespace cvf {

// Where the download and the unpacked files lie; removed after an update that succeeded.
std::string UpdateWorkDir(const UpdaterConfig& config);

// Makes that folder for this user alone. Answers a sentence when it can't be, as when it is somebody else's.
std::string MakeUpdateWorkDir(const UpdaterConfig& config);

// What no update touches: the configured paths, the work folder and the state file.
KeepList UpdateKeepList(const UpdaterConfig& config);

std::string InstallFailureText(const InstallFilesResult& result);

// Unpacks into "files" of the work folder, which is made already, and finds the folder in it that holds the
// program. Answers a sentence when that fails; either way the caller removes "files".
std::string UnpackUpdateArchive(Task& task, const UpdaterConfig& config, const std::filesystem::path& archive,
                                std::filesystem::path* root);

// A task's body. `archive` may lie in the work folder.
std::string InstallUpdateArchive(Task& task, const UpdaterConfig& config, const std::string& version,
                                 const std::filesystem::path& archive, InstallResult* result);

// At the start, before anything uses the folder: after an update that was killed, the previous files come
// back unless all of the new ones were in place.
void RemoveUpdateLeftovers(const UpdaterConfig& config);

} // namespace cvf
