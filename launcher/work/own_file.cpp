#include "work/own_file.h"

#include <cstdlib>

namespace cvf {

namespace fs = std::filesystem;

static fs::path ProgramFile() {
    std::error_code error;
    return fs::read_symlink("/proc/self/exe", error);
}

// An AppImage's files lie in a folder of their own while it runs. The variables are inherited, so they count
// only when this program really lies in that folder.
fs::path RunningAppImage() {
    const char *image = std::getenv("APPIMAGE"), *folder = std::getenv("APPDIR");
    const bool is_image =
        image && folder && *folder && ProgramFile().string().starts_with(folder + std::string("/"));
    return is_image ? image : "";
}

fs::path hub::LauncherFilePath() {
    const fs::path image = RunningAppImage();
    return image.empty() ? ProgramFile() : image;
}

} // namespace cvf
