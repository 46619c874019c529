// Puts back files of the installed version that are missing or damaged, out of that version's release.
#pragma once

#include "updates/updater_config.h"
#include "work/task.h"

namespace cvf {

struct FilesCheckResult {
    bool repaired = false;
    std::string message;
    uint32_t installed = 0; // files put back
    uint32_t retired = 0;
};

// Brings the checked archive of a version; answers a sentence when it can't.
using FetchArchive =
    std::function<std::string(Task&, const std::string& version, std::filesystem::path* archive)>;

// A task's body. A folder that was found whole is looked at again only when its list has changed.
std::string CheckProgramFiles(Task& task, const UpdaterConfig& config, const FetchArchive& fetch,
                              FilesCheckResult* result);

} // namespace cvf
