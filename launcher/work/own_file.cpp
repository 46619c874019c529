/*
 * Finds the launcher's own file; a running AppImage goes first, since /proc/self/exe would name
 * the program inside it.
 */
#include "work/own_file.h"

#include "base/data_files.h"

namespace cvf {

namespace fs = std::filesystem;

fs::path RunningAppImage() { return running_appimage(); }

fs::path hub::LauncherFilePath() {
    const fs::path image = RunningAppImage();
    std::error_code error;
    return image.empty() ? fs::read_symlink("/proc/self/exe", error) : image;
}

} // namespace cvf
