// A game that is started, ends in every way, and is known to other launchers.
#include "play/game_process.h"
#include "work/game_folders.h"

#include "launcher_updates/disk_faults.h"
#include "support/sample_discs.h"
#include "support/temp_folder.h"

#include <csignal>
#include <fcntl.h>
#include <gtest/gtest.h>
#include <sys/file.h>
#include <thread>
#include <unistd.h>

using namespace cvf;
using namespace cvf::hub;
using namespace std::chrono_literals;

// Runs shell scripts in the game's place and checks what GameProcess tells about them, from start
// to end. A Home points the data folder and the hub at a temporary place and has to exist before a
// GameProcess or a path is used. Launchers notice each other through the file PlayingLock(), so
// several tests lock it themselves to play another launcher. WaitForEnd polls until the end is
// known and returns the failure text, which is empty after a good end.
struct Home {
    TempFolder folder;
    Home() {
        setenv("XDG_DATA_HOME", folder.path.c_str(), 1);
        SetHub(PindleDashmire(sample_discs));
    }
    // The script runs inside the temporary folder, so files named without a path, such as end or
    // the report, lie where the test writes and looks for them.
    ProgramStart Program(const std::string& script) const {
        return {.arguments = {"/bin/sh", "-c", script}, .folder = folder.path};
    }
};

static std::string WaitForEnd(GameProcess& game) {
    // no
    std::string failure;
    while (!game.Poll(&failure)) std::this_thread::sleep_for(2ms);
    // By the time Poll reports the end, the game must no longer count as running.
    EXPECT_EQ(game.RunningGame(), -1);
    return failure;
}

TEST(GameProcess, TellsHowTheGameEnded) {
    const Home home;
    const std::string report = home.folder.path.string() + "/psx_last_run_report.json";
    const struct {
        const char *script, *failure;
    } cases[] = {
        {"exit 0", ""},
        {"exit 1", "Pindle Dashmire ended with an error."},
        {"kill -SEGV $$", "Pindle Dashmire ended with an error (signal 11)."},
        {"echo > psx_last_run_report.json; exit 1", "Pindle Dashmire ended with an error. Its report is "},
    };
    GameProcess game;
    for (const auto& each : cases) {
        ASSERT_EQ(game.Start(home.Program(each.script), 0), GameProcess::Started::Yes);
        EXPECT_EQ(game.RunningGame(), 0);
        const std::string wanted = each.failure;
        // The report's path is known only at run time, so a wanted text that ends with "is " gets
        // it appended.
        EXPECT_EQ(WaitForEnd(game), wanted.ends_with("is ") ? wanted + report : wanted);
    }
    // A program that can't be run is reported by Start itself, with nothing left to poll for.
    EXPECT_EQ(game.Start({.arguments = {"/missing"}}, 0), GameProcess::Started::Failed);
    EXPECT_EQ(game.RunningGame(), -1);

    // Somebody else has taken note of the end.
    ASSERT_EQ(game.Start(home.Program("while [ ! -e end ]; do sleep 0.01; done"), 0),
              GameProcess::Started::Yes);
    // While SIGCHLD is ignored the kernel clears away ended children, so waiting for the child
    // finds none. Polling must come to an end all the same; the text it gives isn't checked.
    std::signal(SIGCHLD, SIG_IGN);
    home.folder.write("end", "");
    WaitForEnd(game);
    std::signal(SIGCHLD, SIG_DFL);
}

TEST(GameProcess, IsKnownToLaunchersThatComeLater) {
    const Home home;
    auto first = std::make_unique<GameProcess>();
    ASSERT_EQ(first->Start(home.Program("while [ ! -e end ]; do sleep 0.01; done"), 0),
              GameProcess::Started::Yes);
    // Destroying the object leaves the script running, which loops until the file end appears. A
    // later object learns the game's number, 0, but doesn't count the game as its own.
    first.reset(); // closed while the game is played
    GameProcess second;
    EXPECT_EQ(second.RunningGame(), 0);
    EXPECT_FALSE(second.IsOurs());
    EXPECT_EQ(second.Start(home.Program("exit 0"), 0), GameProcess::Started::AlreadyRunning);
    home.folder.write("end", "");
    EXPECT_EQ(WaitForEnd(second), "");
    EXPECT_EQ(second.Start(home.Program("exit 0"), 0), GameProcess::Started::Yes);
    EXPECT_EQ(WaitForEnd(second), "");
}

TEST(GameProcess, IsNotWhatExchangesSaves) {
    const Home home;
    GameProcess game;
    // Without O_CREAT this opens an existing file only, so the lock file must be there by now.
    const int saves = open(PlayingLock().c_str(), O_RDWR);
    // flock belongs to the opened file, not to the process, so this lock stands in the way of
    // GameProcess although both are in one program. Start is refused, yet no game is reported as
    // running.
    ASSERT_EQ(flock(saves, LOCK_EX), 0);
    EXPECT_EQ(GameProcess().RunningGame(), -1);
    EXPECT_EQ(game.Start(home.Program("exit 0"), 0), GameProcess::Started::AlreadyRunning);
    EXPECT_EQ(game.RunningGame(), -1);
    close(saves);
}

TEST(GameProcess, WaitsForALauncherThatOnlyLooks) {
    const Home home;
    GameProcess game;
    const int other = open(PlayingLock().c_str(), O_RDWR);
    ASSERT_EQ(flock(other, LOCK_SH), 0);
    // Closing the descriptor gives up the shared lock after 100 ms. Start has to keep trying for
    // longer than that instead of answering AlreadyRunning at once.
    std::thread busy([&] {
        std::this_thread::sleep_for(100ms);
        close(other);
    });
    EXPECT_EQ(game.Start(home.Program("exit 0"), 0), GameProcess::Started::Yes);
    busy.join();
    EXPECT_EQ(WaitForEnd(game), "");
}

TEST(GameProcess, StartsOnADiskThatKnowsNoLocks) {
    const Home home;
    disk_faults = {.no_locks = true};
    GameProcess game;
    EXPECT_EQ(game.Start(home.Program("exit 0"), 0), GameProcess::Started::Yes);
    EXPECT_EQ(WaitForEnd(game), "");
    // The faults are global and would reach the following tests.
    disk_faults = {};
}

TEST(GameProcess, IsGivenItsDiscItsCardsAndNothingElse) {
    const Home home;
    const std::string root = DataRoot();
    const std::string here = root + "/games/pindle_dashmire";
    write_file(here + "/game/a disc.cue", "");
    write_file(here + "/game/disc.txt", "PDME-00001\na disc.cue\n");
    // The record names PDME-00001, so program and working folder are those under eur.
    ProgramStart start = GameStart(Catalog()[0], false);
    EXPECT_EQ(start.arguments,
              (std::vector<std::string>{here + "/eur/Pindle_Dashmire_Recompiled", "--no-launcher",
                                        "--from-launcher", "--disc", here + "/game/a disc.cue",
                                        "--memcard-dir", root + "/saves/pindle_dashmire"}));
    EXPECT_EQ(start.folder, here + "/eur");

    setenv("APPIMAGE", "/launcher.AppImage", 1);
    start.folder = home.folder.path;
    // $$ stays the outer shell's number inside the parentheses, so the list shows what the game
    // was given rather than what ls opened. Another file left open by the launcher would add a
    // number, and an inherited APPIMAGE would stand between the brackets.
    start.arguments = {"/bin/sh", "-c", "(pwd; echo \"[$APPIMAGE]\"; ls /proc/$$/fd) > seen"};
    GameProcess game;
    ASSERT_EQ(game.Start(start, 0), GameProcess::Started::Yes);
    WaitForEnd(game);
    EXPECT_EQ(home.folder.read("seen"), home.folder.path.string() + "\n[]\n0\n1\n2\n3\n"); // 3 is the lock
}
