// extract package|disc FILE FOLDER: unpacks it, and prints its title ID or why that can't be done.
#include "other_launchers/ported_games/game_source.h"
#include "other_launchers/ported_games/xbox360_disc.h"

#include <cstdio>
#include <string>

using namespace cvf;

int main(int count, char** words) {
    if (count != 4) return 2;
    const std::string kind = words[1], file = words[2], folder = words[3];
    Task task;
    const std::string failure = kind == "disc"
                                    ? ExtractXbox360Disc(task, file, folder)
                                    : hub::InstallGameSource(task, {file, hub::PackageFile, 0}, folder);
    if (failure.empty())
        printf("%08X\n", kind == "disc" ? Xbox360DiscTitleId(file) : hub::PackageTitleId(file));
    else
        puts(failure.c_str());
    return !failure.empty();
}
