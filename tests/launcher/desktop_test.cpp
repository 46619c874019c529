// The desktop's own windows, as the launcher asks for them.
#include "work/desktop.h"

#include "support/temp_folder.h"

#include <gtest/gtest.h>

// Like zenity, this one takes the letters of a pattern as they stand.
static const std::string zenity = R"(#!/bin/sh
set -f
case $* in *--filename=*) ;; *) exit ;; esac
for option; do
  case $option in
    --filename=*/) [ "${option#*=}" -ef "$HOME" ] || exit ;; # else it begins with what was used last
    "--file-filter=All files "*) ;;
    --file-filter=*) for pattern in ${option#*|}; do case $PLAYERS_FILE in $pattern) echo "$PLAYERS_FILE" ;; esac; done ;;
  esac
done
)";

TEST(Desktop, ShowsFilesNamedInCapitals) {
    const TempFolder folder;
    std::filesystem::permissions(folder.write("zenity", zenity), std::filesystem::perms(0755));
    const std::string path = getenv("PATH");
    setenv("PATH", (folder.path.string() + ":" + path).c_str(), 1);
    for (const std::string file : {"game.cue", "GAME.CUE", "GAME.BIN", "notes.txt"}) {
        setenv("PLAYERS_FILE", file.c_str(), 1);
        EXPECT_EQ(cvf::OpenFileDialog("Choose", {{"Disc images", "*.cue;*.bin"}}),
                  file == "notes.txt" ? "" : file);
    }
    setenv("PATH", path.c_str(), 1);
    unsetenv("PLAYERS_FILE");
}

TEST(Desktop, TellsWhereItCanShowNoFolders) {
    const TempFolder folder;
    const std::string path = getenv("PATH");
    setenv("PATH", folder.path.c_str(), 1);
    EXPECT_FALSE(cvf::OpenFolder(folder.path));
    std::filesystem::permissions(folder.write("xdg-open", "#!/bin/sh\n"), std::filesystem::perms(0755));
    EXPECT_TRUE(cvf::OpenFolder(folder.path));
    setenv("PATH", path.c_str(), 1);
}
