#include "base/own_files.h"

#include <sys/stat.h>
#include <unistd.h>

static bool is_foreign(const struct stat& file) { return file.st_uid != geteuid() && file.st_uid != 0; }

// Whoever owns a link can let it lead elsewhere at any time.
bool is_somebody_elses(const std::filesystem::path& path) {
    struct stat named, real;
    return (lstat(path.c_str(), &named) == 0 && is_foreign(named)) ||
           (stat(path.c_str(), &real) == 0 && is_foreign(real));
}

bool claim_folder(const std::filesystem::path& folder) {
    const mode_t rights = geteuid() == 0 ? 0755 : 0700; // what the administrator makes is for everybody
    struct stat status;
    if (mkdir(folder.c_str(), rights) == 0) return true;
    if (is_somebody_elses(folder)) return false;
    const bool open = lstat(folder.c_str(), &status) == 0 && S_ISDIR(status.st_mode) &&
                      status.st_uid == geteuid() && status.st_mode & (S_IWGRP | S_IWOTH);
    if (open) chmod(folder.c_str(), rights); // some disks know no rights
    return true;
}
