#include "install/replace_folder.h"

#include "install/install_lock.h"
#include "work/files.h"

#include <fcntl.h>
#include <unistd.h>

#include <cerrno>
#include <cstdio>
#include <cstring>
#include <filesystem>

namespace cvf::hub {

namespace fs = std::filesystem;

bool FlushFolder(const std::string& path) {
    const int folder = open(path.c_str(), O_RDONLY | O_DIRECTORY | O_CLOEXEC);
    const bool flushed = folder >= 0 && fsync(folder) == 0;
    if (folder >= 0) close(folder);
    return flushed;
}

// Where the old folder waits on file systems that can't exchange two folders.
static std::string WaitingPlace(const std::string& place) { return place + ".old"; }

// The power may have gone between the steps of an exchange.
static void SettleExchange(const std::string& place) {
    std::error_code error;
    if (fs::exists(place, error))
        fs::remove_all(WaitingPlace(place), error);
    else if (!error)
        RenameFile(WaitingPlace(place), place);
}

void SettleGameFiles(const std::string& game_files) {
    std::error_code ignored;
    if (fs::exists(game_files, ignored) || !fs::exists(WaitingPlace(game_files), ignored)) return;
    const InstallLock lock(game_files);
    if (!lock.HeldByAnother()) SettleExchange(game_files);
}

// Afterwards `made` is what was in place before, or nothing. The old folder comes back if the new one can't
// take its place.
static bool ExchangeFolders(const std::string& made, const std::string& place) {
    if (renameat2(AT_FDCWD, made.c_str(), AT_FDCWD, place.c_str(), RENAME_EXCHANGE) == 0) return true;
    if (errno == ENOENT) return RenameFile(made, place);
    if (errno != EINVAL && errno != ENOSYS) return false;
    const std::string old = WaitingPlace(place);
    if (!RenameFile(place, old)) return false;
    if (!RenameFile(made, place)) {
        const int reason = errno;
        RenameFile(old, place);
        errno = reason;
        return false;
    }
    RenameFile(old, made); // else the next installation removes it
    return true;
}

std::string ReplaceGameFiles(const std::string& game_files,
                             const std::function<std::string(const std::string& folder)>& fill) {
    std::error_code error, ignored;
    const std::string made = game_files + ".part", parent = fs::path(game_files).parent_path();
    fs::create_directories(parent, error);
    if (error) return "The game folder could not be made: " + error.message();
    const InstallLock lock(game_files);
    if (lock.HeldByAnother()) return another_launcher_installs;
    SettleExchange(game_files);
    fs::remove_all(made, ignored); // of an attempt that was cut off
    fs::create_directories(made, error);
    if (error) return "The game folder could not be made: " + error.message();

    std::string failure = fill(made);
    if (failure.empty() && !ExchangeFolders(made, game_files))
        failure = "The files were copied, but the game folder could not be finished: " +
                  std::string(strerror(errno));
    if (failure.empty()) FlushFolder(parent);
    fs::remove_all(made, ignored); // the copy that failed, or what was there before
    return failure;
}

} // namespace cvf::hub
