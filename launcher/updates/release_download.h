// Downloads a release's file and takes it only with the digest that the release publishes for it.
#pragma once

#include "updates/self_update.h"
#include "updates/updater_config.h"

namespace cvf {

inline constexpr char failed_check_text[] =
    "The download did not pass its check, so nothing was changed. Try again later.";

// Part of a task's body: answers nothing when `bytes` holds the whole file. `earlier` is what a previous try
// may have left of it, or empty.
std::string DownloadReleaseAsset(Task& task, const UpdaterConfig& config, const Release& release,
                                 const std::filesystem::path& earlier, std::string* bytes);

// The same for an archive, which then lies in the work folder; what an earlier try has left there
// is used again.
std::string DownloadUpdateArchive(Task& task, const UpdaterConfig& config, const Release& release,
                                  std::filesystem::path* archive);

// In the lines of sha256sum; lower case, empty when there is none for that name.
std::string FindSha256InSums(const std::string& sums, const std::string& name);

} // namespace cvf
