// A removed game leaves nothing but what the player has saved.
#include "install/game_jobs.h"
#include "install/install_lock.h"
#include "install/remove_game.h"
#include "work/game_folders.h"

#include "support/sample_discs.h"
#include "support/temp_folder.h"

#include <gtest/gtest.h>

#include <chrono>
#include <thread>

using namespace cvf::hub;
namespace fs = std::filesystem;

static const char* const removed =
    "Pindle Dashmire is removed from this PC. Your saves and backups are kept.";

static std::string Remove(GameJobs& jobs) {
    const GameInfo& game = Catalog().at(0);
    StartRemoval(game, jobs);
    while (!PollGameJob(game, jobs)) std::this_thread::sleep_for(std::chrono::milliseconds(1));
    return jobs.message;
}

TEST(RemoveGame, KeepsSavesAndWaitsForOtherLaunchers) {
    const TempFolder home;
    setenv("XDG_DATA_HOME", home.path.c_str(), 1);
    SetHub(PindleDashmire(sample_discs));
    const GameInfo& game = Catalog().at(0);
    const std::string folder = "pindle_dashmire/games/pindle_dashmire/";
    const std::string saves[] = {"pindle_dashmire/saves/pindle_dashmire/card1.mcd",
                                 "pindle_dashmire/save-backups/pindle_dashmire/a.zip",
                                 folder + "usa/saves/slot1",
                                 folder + "usa/card1.mcd", // of a game started without the launcher
                                 folder + "usa/openbios/state_80010000_slot00.pst",
                                 folder + "usa/openbios/state_80010000_slot00.thumb",
                                 folder + "usa/PDMU-00001.options",
                                 folder + "jpn/card1.mcd", // of a launcher with other discs
                                 folder + "jpn/saves/slot1"};
    for (const std::string& save : saves) home.write(save, "kept");
    const std::string named_card = folder + "eur/mine/card", card(131072, 'c');
    home.write(named_card, card);
    for (const char* file :
         {"game/saves/track.bin", "game/a.cue", "usa/Pindle_Dashmire_Recompiled", "usa/mods/a/b",
          "usa/keybinds.ini", "eur/Pindle_Dashmire_Recompiled", "jpn/Pindle_Dashmire_Recompiled"})
        home.write(folder + file, "gone");
    home.write(folder + "game/disc.txt", "PDMU-00001\na.cue\n");
    home.write("elsewhere/file", "kept");
    fs::create_directory_symlink(home.path / "elsewhere", home.path / (folder + "usa/mods/link"));

    GameJobs jobs;
    {
        const InstallLock other(GameFilesDir(game));
        EXPECT_EQ(Remove(jobs), another_launcher_installs);
        EXPECT_TRUE(jobs.error);
        EXPECT_NE(ReadInstalledDisc(game).variant, nullptr);
    }
    EXPECT_TRUE(HasInstalledFiles(game));
    EXPECT_EQ(Remove(jobs), removed);
    EXPECT_FALSE(jobs.error);
    EXPECT_FALSE(HasInstalledFiles(game));
    for (const std::string& save : saves) EXPECT_EQ(home.read(save), "kept") << save;
    EXPECT_TRUE(home.read(named_card) == card);
    EXPECT_EQ(home.read("elsewhere/file"), "kept");
    int files = 0;
    for (const auto& entry : fs::recursive_directory_iterator(home.path / folder))
        files += entry.is_regular_file();
    EXPECT_EQ(files, 8);
    EXPECT_EQ(Remove(jobs), removed); // again
}
