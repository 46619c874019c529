#include "updates/install_release.h"

#include "updates/install_archive.h"
#include "updates/release_download.h"
#include "updates/trial.h"
#include "work/own_file.h"

#include "base/replace_file.h"

#include <cerrno>
#include <cstring>
#include <unistd.h>

namespace cvf {

namespace fs = std::filesystem;

static const char* const read_only_text =
    "Could not save the update beside the AppImage. Is its folder read only?";

static std::string SaveFailureText(const std::string& reason) {
    const bool full = reason == strerror(ENOSPC) || reason == strerror(EDQUOT);
    return full ? "The disk is full: the update doesn't fit." : read_only_text;
}

// The running image stays until its successor has proved that it starts. Until then that has a name which the
// launcher's next start clears away.
static std::string ReplaceImage(Task& task, const fs::path& image, const std::string& bytes,
                                const std::string& version, InstallResult& result) {
    std::error_code error;
    const fs::path successor = image.string() + "." + std::to_string(getpid()) + ".tmp";
    const std::string reason = replace_file(successor, bytes, true, 0755);
    if (!reason.empty()) return SaveFailureText(reason);
    const Trial trial = TryProgram(task, successor);
    std::string failure;
    if (task.cancel)
        failure = "Cancelled.";
    else if (trial == Trial::LacksLibraries)
        failure = NewerSystemText(version);
    else if (trial == Trial::Fails)
        failure =
            "Version " + version + " could not be started here, so you stay on the version that you have.";
    else if (fs::rename(successor, image, error); error)
        failure = read_only_text;
    result.needs_newer_system = trial == Trial::LacksLibraries;
    if (!failure.empty()) fs::remove(successor, error);
    return failure;
}

static std::string InstallAppImage(Task& task, const UpdaterConfig& config, const Release& release,
                                   InstallResult& result) {
    std::error_code error;
    const fs::path running = RunningAppImage();
    const fs::path image =
        running.empty() ? running : fs::canonical(running, error); // it may have been moved
    if (image.empty())
        return "This copy is not running as an AppImage, so it cannot update itself. Download the new version from the release page.";
    if (access(image.parent_path().c_str(), W_OK | X_OK) != 0) return read_only_text; // before all the bytes
    std::string bytes;
    std::string failure = DownloadReleaseAsset(task, config, release, {}, &bytes);
    if (!failure.empty()) return failure;
    if (!bytes.starts_with("\x7f"
                           "ELF"))
        return failed_check_text;
    if (task.cancel) return "Cancelled.";
    task.SetStatus("Installing the files");
    failure = ReplaceImage(task, image, bytes, release.version, result);
    if (failure.empty())
        result = {true, "Version " + release.version + " is installed. Restart to use it.", 1, 0};
    return failure;
}

static std::string InstallArchive(Task& task, const UpdaterConfig& config, const Release& release,
                                  InstallResult& result) {
    fs::path archive;
    const std::string failure = DownloadUpdateArchive(task, config, release, &archive);
    if (!failure.empty()) return failure;
    return InstallUpdateArchive(task, config, release.version, archive, &result);
}

std::string InstallRelease(Task& task, const UpdaterConfig& config, const Release& release,
                           InstallResult* result) {
    InstallResult outcome;
    const auto install = release.asset_name.ends_with(".AppImage") ? InstallAppImage : InstallArchive;
    const std::string failure = install(task, config, release, outcome);
    if (result) *result = outcome;
    return failure;
}

InstallBody ReleaseInstaller(const UpdaterConfig& config) {
    return [config](Task& task, const Release& release, InstallResult* result) {
        return InstallRelease(task, config, release, result);
    };
}

} // namespace cvf
