#include "updates/restart.h"

#include "work/programs.h"

#include <cstdlib>
#include <filesystem>

namespace cvf {

static std::vector<std::string> remembered; // the program's path and its arguments

static std::string ProgramFile() {
    std::error_code error;
    return std::filesystem::read_symlink("/proc/self/exe", error).string();
}

// An AppImage runs from a mounted folder. The variables are inherited, so they count only when the program
// really lies in that folder.
std::string RunningAppImage() {
    const char *image = std::getenv("APPIMAGE"), *mounted = std::getenv("APPDIR");
    const bool is_image =
        image && mounted && *mounted && ProgramFile().starts_with(mounted + std::string("/"));
    return is_image ? image : "";
}

void RememberLauncher(int count, char** words) {
    const std::string image = RunningAppImage();
    remembered = {image.empty() ? ProgramFile() : image};
    for (int i = 1; i < count; i++) remembered.push_back(words[i]);
}

bool RestartSelf() {
    return !remembered.empty() && !remembered[0].empty() && StartAndForget({.arguments = remembered});
}

} // namespace cvf
