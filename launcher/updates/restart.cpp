#include "updates/restart.h"

#include "work/programs.h"

#include <cstdlib>
#include <filesystem>

namespace cvf {

static std::vector<std::string> remembered; // the program's path and its arguments

// An AppImage runs from a mounted folder; what starts anew is its file. The variables are inherited, so they
// count only when the program really lies in that folder.
static std::string LauncherFile() {
    std::error_code error;
    const std::string program = std::filesystem::read_symlink("/proc/self/exe", error).string();
    const char *image = std::getenv("APPIMAGE"), *mounted = std::getenv("APPDIR");
    const bool is_image =
        image && *image && mounted && *mounted && program.starts_with(mounted + std::string("/"));
    return is_image ? image : program;
}

void RememberLauncher(int count, char** words) {
    remembered = {LauncherFile()};
    for (int i = 1; i < count; i++) remembered.push_back(words[i]);
}

bool RestartSelf() {
    return !remembered.empty() && !remembered[0].empty() && StartAndForget({.arguments = remembered});
}

} // namespace cvf
