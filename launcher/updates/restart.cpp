#include "updates/restart.h"

#include "work/own_file.h"
#include "work/programs.h"

namespace cvf {

static std::vector<std::string> remembered; // the program's path and its arguments

void RememberLauncher(int count, char** words) {
    remembered = {hub::LauncherFilePath().string()};
    for (int i = 1; i < count; i++) remembered.push_back(words[i]);
}

bool RestartSelf() {
    return !remembered.empty() && !remembered[0].empty() && StartAndForget({.arguments = remembered});
}

} // namespace cvf
