// Where things lie, and what counts as installed.
#include "work/game_folders.h"

#include "support/sample_discs.h"
#include "support/temp_folder.h"

#include <gtest/gtest.h>

using namespace cvf::hub;

// Checks how the launcher's paths follow from HOME, XDG_DATA_HOME and the chosen hub, and how the
// files found there decide the install state. The tests lay out a temporary data folder, then ask
// for paths, the installed disc or the folder's rights. Environment, current folder and hub hold
// for the whole process, so they must be set before a path is asked for.
TEST(GameFolders, FollowTheEnvironmentAndTheInstalledDisc) {
    TempFolder home;
    unsetenv("XDG_DATA_HOME");
    unsetenv("HOME");
    EXPECT_EQ(UserDataHome(), "./.local/share");
    setenv("HOME", home.path.c_str(), 1);
    // An empty XDG_DATA_HOME counts as one that isn't set, so the path is built from HOME.
    setenv("XDG_DATA_HOME", "", 1);
    EXPECT_EQ(UserDataHome(), home.path.string() + "/.local/share");
    std::filesystem::current_path(home.path);
    setenv("XDG_DATA_HOME", "data", 1);
    SetHub(PindleDashmire(sample_discs));
    const std::string root = home.path.string() + "/data/pindle_dashmire";
    EXPECT_EQ(DataRoot(), root); // absolute, whatever folder a game is started in
    const GameInfo& game = Catalog().at(0);
    EXPECT_EQ(GameSettingsPath(game), root + "/saves/pindle_dashmire/pindle_dashmire.toml");

    const std::string files = "data/pindle_dashmire/games/pindle_dashmire/";
    const std::string usa = root + "/games/pindle_dashmire/usa/Pindle_Dashmire_Recompiled";
    EXPECT_EQ(GameExePath(game), usa);
    // Program and disc are both missing here, and the program is named first; DataMissing shows
    // once the program exists.
    EXPECT_EQ(InstallState(game), ProgramMissing);
    home.write(files + "usa/Pindle_Dashmire_Recompiled", "");
    EXPECT_EQ(InstallState(game), DataMissing);
    home.write(files + "game/my disc.cue", "");
    // A record is the serial and then the name of the cue file beside it, with blanks and \r at
    // the line ends ignored. Both must hold: a known serial without a cue line, or with a cue that
    // doesn't exist, gives no variant and an empty path.
    const struct {
        const char *record, *serial;
    } cases[] = {
        {"PDMU-00001\nmy disc.cue\n", "PDMU-00001"},
        {"PDME-00001 \r\nmy disc.cue \r\n", "PDME-00001"},
        {"PDMU-00001\n", ""},
        {"PDMU-00001\nother.cue\n", ""},
        {"XXXX-00001\nmy disc.cue\n", ""},
        {"", ""},
    };
    for (const auto& each : cases) {
        home.write(files + "game/disc.txt", each.record);
        const InstalledDisc disc = ReadInstalledDisc(game);
        EXPECT_EQ(disc.variant ? disc.variant->serial : "", std::string(each.serial)) << each.record;
        EXPECT_EQ(disc.cue_path, *each.serial ? root + "/games/pindle_dashmire/game/my disc.cue" : "");
    }
    home.write(files + "game/disc.txt", cases[0].record);
    EXPECT_EQ(InstallState(game), ReadyToPlay);
    home.write(files + "game/disc.txt", cases[1].record); // the program for that disc isn't there
    EXPECT_EQ(InstallState(game), ProgramMissing);
    // Leaves the temporary folder before its object goes, as the current folder stays in force for
    // later tests.
    std::filesystem::current_path("/");
}

// Who has installed a disc whose program is called PSX.EXE keeps it when the launcher learns to tell these
// apart.
TEST(GameFolders, AnEarlierRecordOfADiscWithoutASerialStillCounts) {
    const TempFolder home;
    setenv("XDG_DATA_HOME", home.path.c_str(), 1);
    SetHub(PindleDashmire({{"PSXEXE-89ABCDEF", "", "psxexe", "", "", "", "", ""}}));
    const std::string files = "pindle_dashmire/games/pindle_dashmire/game/";
    home.write(files + "my disc.cue", "");
    for (const char* serial : {"PSXEXE", "PSXEXE-89ABCDEF", "PSXEXE-00000000", "PSX", ""}) {
        home.write(files + "disc.txt", std::string(serial) + "\nmy disc.cue\n");
        // The serial counts in full or without its suffix. A different suffix, or a mere beginning
        // such as PSX, matches nothing.
        const bool known = std::string(serial) == "PSXEXE" || std::string(serial) == "PSXEXE-89ABCDEF";
        EXPECT_EQ(ReadInstalledDisc(Catalog().at(0)).variant != nullptr, known) << serial;
    }
}

// In a folder that others can enter they could read saves, and lock cards and installations.
TEST(GameFolders, AreClosedToOtherUsers) {
    const TempFolder home;
    setenv("XDG_DATA_HOME", (home.path / "share").c_str(), 1);
    SetHub(PindleDashmire(sample_discs));
    const auto rights = [] { return (unsigned)std::filesystem::status(DataRoot()).permissions(); };
    MakeDataRoot();
    EXPECT_EQ(rights(), 0700u);
    // The rights are narrowed when others have any, and then the group loses its own too: 0775
    // becomes 0700. Without rights for others the folder stays as it is, so 0750 and a shared
    // 02770 survive.
    const struct {
        unsigned before, after;
    } cases[] = {{0755, 0700}, {0775, 0700}, {0750, 0750}, {02770, 02770}};
    for (const auto& each : cases) {
        std::filesystem::permissions(DataRoot(), std::filesystem::perms(each.before));
        MakeDataRoot();
        EXPECT_EQ(rights(), each.after);
    }
}
