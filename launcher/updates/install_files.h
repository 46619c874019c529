// Puts an update's files into a folder, all or none. Beside each target stand, while it runs, TARGET.new (the
// staged copy) and TARGET.old (the previous file); a target that existed is there at every moment.
#pragma once

#include "updates/file_list.h"

#include <cerrno>
#include <functional>
#include <system_error>

namespace cvf {

using LogLine = std::function<void(const std::string&)>; // may be empty

enum class InstallFilesStatus : int32_t { Ok, BadUpdate, CannotWrite, InUse };

struct InstallFilesResult {
    InstallFilesStatus status = InstallFilesStatus::Ok;
    std::string path;           // that stopped it
    std::error_code error = {}; // why, if the disk did

    bool DiskIsFull() const { return error.value() == ENOSPC || error.value() == EDQUOT; }
};

// On failure the folder holds what it held before.
InstallFilesResult InstallFiles(const std::filesystem::path& source, const std::filesystem::path& folder,
                                const std::vector<std::string>& paths, const LogLine& log);

// Removes those of the retired files that are still as they were shipped, unless `installed` has them;
// answers their paths.
std::vector<std::string> RetireFiles(const std::filesystem::path& folder, const FileList& retired,
                                     const FileList& installed, const KeepList& keep, const LogLine& log);

struct RepairResult {
    std::vector<std::string> repaired;
    std::vector<std::string> missing; // the download has no such file
    InstallFilesResult install;
};

RepairResult RepairFiles(const std::filesystem::path& source, const std::filesystem::path& folder,
                         const FileList& list, const std::vector<std::string>& paths, const LogLine& log);

// Moves TARGET.old back to TARGET, whatever stands there; false with `error` when that fails.
bool PutOldBack(const std::filesystem::path& target, std::error_code& error);

} // namespace cvf
