/*
 * Compares the installed folder with the file list that lies in it and fetches missing or damaged
 * files from the release of the same version. CheckProgramFiles decides whether a check is due,
 * CheckListed tidies the folder and finds what differs, and Repair downloads, unpacks and
 * installs. An empty string means success along this chain; any other text is the sentence for the
 * user and ends the run. A stamp in the state file, written after a run without failure, lets
 * later runs skip the comparison until the list or the folder's path changes.
 */
#include "updates/files_check.h"

#include "base/checksums.h"
#include "base/file_content.h"
#include "base/replace_file.h"
#include "updates/install_archive.h"
#include "updates/release_download.h"
#include "updates/releases.h"
#include "updates/versions.h"
#include "work/download.h"
#include "work/files.h"
#include "work/own_file.h"

namespace cvf {

namespace fs = std::filesystem;

static const uint64_t hash_limit = 4 << 20; // of larger files the size is enough

// The digest of the list and the folder that was found whole.
static std::string CheckStamp(const UpdaterConfig& config, const std::string& list) {
    // The folder's path is in the stamp so that another installation with the same list and state
    // file still gets its own check.
    return sha256_of(list.data(), list.size()) + "\n" + config.install_dir + "\n";
}

static void WriteFilesCheckStamp(const UpdaterConfig& config, const std::string& stamp) {
    if (config.state_file.empty()) return;
    std::error_code ignored;
    fs::create_directories(fs::path(config.state_file).parent_path(), ignored);
    replace_file(config.state_file, stamp); // without it the next check is a whole one
}

static bool CanWrite(const fs::path& folder) {
    const std::string probe = (folder / "cvf-write-test.tmp").string();
    RemoveFile(probe); // it may be a link
    // With x the open fails when the name exists, so a file that turned up since the removal isn't
    // overwritten.
    FILE* file = OpenFile(probe, "wbx");
    if (!file) return false;
    fclose(file);
    RemoveFile(probe);
    return true;
}

static std::string RepairText(const std::string& version, size_t missing) {
    if (missing == 0) return "Every file of version " + version + " is in place again.";
    const bool one = missing == 1;
    return std::to_string(missing) + (one ? " file" : " files") + " of version " + version +
           (one ? " is missing or damaged, and its release does not have it."
                : " are missing or damaged, and its release does not have them.");
}

// Asks for the release by its tag: prefix "v" and version "1.4.0" end the address with
// "/tags/v1.4.0". A prerelease is looked up in the beta repository, but only when one is
// configured. `release` is written on success alone.
static std::string FindInstalledRelease(Task& task, const UpdaterConfig& config, Release* release) {
    const std::string& version = config.current_version;
    const bool is_beta = !config.beta_repo.empty() && IsPrereleaseVersion(version);
    const std::string& repo = is_beta ? config.beta_repo : config.repo;
    const std::string missing = "Could not find the release of version " + version + ".";
    if (repo.empty()) return missing;
    std::string body;
    const std::string address =
        config.api_base + "/repos/" + repo + "/releases/tags/" + config.tag_prefix + version;
    const std::string failure = Download(address, body, &task);
    if (!failure.empty()) return failure;
    const auto found = ParseReleases(body, config.asset_pattern, config.tag_prefix, true);
    // Files of another version would not match the installed list, so a release with a different
    // version counts as not found.
    if (!found || CompareVersions(found->version, version) != 0) return missing;
    *release = *found;
    return "";
}

static std::string Repair(Task& task, const UpdaterConfig& config, const FileList& list,
                          const std::vector<std::string>& paths, FilesCheckResult& result) {
    Release release;
    fs::path archive, root;
    std::string failure = FindInstalledRelease(task, config, &release);
    if (failure.empty()) failure = DownloadUpdateArchive(task, config, release, &archive);
    if (failure.empty()) failure = UnpackUpdateArchive(task, config, archive, &root);
    if (!failure.empty()) return failure;
    // The last look at the cancel flag: RepairFiles doesn't get the task, so a cancel can't break
    // off the swap of files halfway.
    if (task.cancel) return "Cancelled.";
    task.SetStatus("Installing the files");
    const RepairResult repair = RepairFiles(root, config.install_dir, list, paths,
                                            [&config](const std::string& line) { config.Log(line); });
    // When the release has none of the files, nothing is installed and the status is Ok; the
    // message then tells how many are still missing.
    if (repair.install.status != InstallFilesStatus::Ok) return InstallFailureText(repair.install);
    result.repaired = !repair.repaired.empty();
    result.installed = (uint32_t)repair.repaired.size();
    result.message = RepairText(config.current_version, repair.missing.size());
    config.Log("files check: " + std::to_string(repair.repaired.size()) + " files installed, " +
               std::to_string(repair.missing.size()) + " not in the release");
    return "";
}

// `keep` comes by value because the list's own file is added here: a retired list that names it
// must not remove it.
static size_t Retire(const UpdaterConfig& config, const FileList& list, KeepList keep) {
    const auto retired = ReadFileList(fs::path(config.install_dir) / config.retired_list);
    if (!retired) return 0;
    keep.Add(config.files_list);
    return RetireFiles(config.install_dir, *retired, list, keep,
                       [&config](const std::string& line) { config.Log(line); })
        .size();
}

static std::string CheckListed(Task& task, const UpdaterConfig& config, const FileList& list,
                               FilesCheckResult& result) {
    // Goes first, since previous files that a killed update left aside have to be back before
    // anything is compared.
    RemoveUpdateLeftovers(config);
    const KeepList keep = UpdateKeepList(config);
    result.retired = (uint32_t)Retire(config, list, keep);
    const std::vector<std::string> changed = ChangedFiles(config.install_dir, list, keep, hash_limit);
    if (changed.empty()) {
        config.Log("files check: all " + std::to_string(list.Entries().size()) + " files are in place");
        return "";
    }
    config.Log("files check: " + std::to_string(changed.size()) + " files missing or wrong, first " +
               changed[0]);
    // Tried only when something has to be fetched, so a whole folder on a read-only disk passes,
    // and before the download, which would be for nothing.
    if (!CanWrite(config.install_dir))
        return "The game folder is read only, so missing files cannot be fetched.";
    const std::string failure = Repair(task, config, list, changed, result);
    const fs::path work = AbsolutePath(UpdateWorkDir(config));
    std::error_code ignored;
    fs::remove_all(failure.empty() ? work : work / "files", ignored);
    return failure;
}

std::string CheckProgramFiles(Task& task, const UpdaterConfig& config, FilesCheckResult* result) {
    FilesCheckResult outcome;
    if (result) *result = outcome;
    task.SetStatus("Checking the game's own files");
    if (!RunningAppImage().empty()) return ""; // one file, which holds all others
    const std::string bytes = file_content(fs::path(config.install_dir) / config.files_list);
    const std::string stamp = CheckStamp(config, bytes);
    if (bytes.empty() || (!config.state_file.empty() && file_content(config.state_file) == stamp)) return "";
    std::string error;
    const auto list = ParseFileList(bytes, &error);
    if (!list) {
        config.Log("files check: " + config.files_list + ": " + error);
        return "The update's file list is damaged, so nothing was changed.";
    }
    // Repair fetches the release of current_version, so a list of another version can't be served
    // by it. No stamp is written, and the next run looks again.
    if (CompareVersions(list->version, config.current_version) != 0) {
        config.Log("files check: the list is for version " + list->version + ", this is " +
                   config.current_version + ": skipped");
        return "";
    }
    const std::string failure = CheckListed(task, config, *list, outcome);
    if (failure.empty()) WriteFilesCheckStamp(config, stamp);
    if (result) *result = outcome;
    return failure;
}

// The task's body has its own copy of `config` but refers to `state`, which must outlive the task.
void StartProgramFilesCheck(UpdatesState& state, const UpdaterConfig& config) {
    state.files_task.Start("Checking the game's own files", [&state, config](Task& task) {
        return CheckProgramFiles(task, config, &state.files_check);
    });
}

} // namespace cvf
