// The launcher's package brings the game program, and leaves what is the player's.
#include "install/game_jobs.h"
#include "install/game_program.h"
#include "install/install_lock.h"
#include "work/game_folders.h"

#include "base/checksums.h"
#include "launcher_updates/disk_faults.h"
#include "support/sample_discs.h"
#include "support/temp_folder.h"

#include <chrono>
#include <gtest/gtest.h>
#include <optional>
#include <thread>

using namespace cvf::hub;
namespace fs = std::filesystem;

// Brings a game program from a package folder into the player's folder and checks what is
// replaced, kept or refused. A package is its files plus files.txt, whose lines ListLine builds
// from digest, size and path; a test rewrites both to play a new version. CompareGameProgram then
// tells whether there is work, and BringGameProgram does it and returns an empty text or a
// message. The later tests fail disk steps through the global disk_faults, and hold an InstallLock
// against a job in the background.
static std::string ListLine(const std::string& path, const std::string& content) {
    u8 digest[32];
    sha256((const u8*)content.data(), content.size(), digest);
    return sha256_text(digest) + " " + std::to_string(content.size()) + " " + path + "\n";
}

TEST(GameProgram, FollowsThePackageAndKeepsThePlayersFiles) {
    const TempFolder home;
    const std::string package = home.path / "package", folder = home.path / "usa";
    home.write("package/game", "first");
    fs::permissions(home.path / "package/game", fs::perms(0755));
    home.write("package/data/a b", "one");
    home.write("package/saves/card", "empty");
    home.write("out", "stays");
    // The package lists saves/card as well, but a save that already exists wins over it.
    // mods/state.toml is in no list and must be left alone.
    home.write("usa/saves/card", "the player's");
    home.write("usa/mods/state.toml", "the player's");
    home.write("package/files.txt",
               ListLine("game", "first") + ListLine("data/a b", "one") + ListLine("saves/card", "empty"));
    EXPECT_EQ(CompareGameProgram(package, folder), ProgramState::Differs);
    EXPECT_EQ(BringGameProgram(package, folder), "");
    EXPECT_EQ(CompareGameProgram(package, folder), ProgramState::Current);
    EXPECT_EQ(home.read("usa/game") + home.read("usa/data/a b"), "firstone");
    // The right to execute has to come along with the content, or the game couldn't be started.
    EXPECT_NE(fs::status(home.path / "usa/game").permissions() & fs::perms::owner_exec, fs::perms::none);

    home.write("package/game", "second");
    home.write("usa/data/a b", "one");
    // data/a b is no longer listed, so the copy installed earlier is removed with this update.
    home.write("package/files.txt", ListLine("game", "second"));
    EXPECT_EQ(BringGameProgram(package, folder), "");
    EXPECT_EQ(home.read("usa/game"), "second");
    EXPECT_FALSE(fs::exists(home.path / "usa/data/a b"));
    fs::remove(home.path / "usa/game");
    EXPECT_EQ(CompareGameProgram(package, folder), ProgramState::Missing);
    EXPECT_EQ(BringGameProgram(package, folder), "");
    EXPECT_EQ(home.read("usa/game"), "second");

    // Two names that differ in letter case, and what the player keeps beside the program's files.
    home.write("package/Read", "A");
    home.write("package/read", "aa");
    home.write("package/files.txt",
               ListLine("game", "second") + ListLine("Read", "A") + ListLine("read", "aa"));
    // Names close to those of the program's files but not in the list, so they are the player's.
    // They must survive a run that adds files and one that finds everything current.
    for (const char* own : {"usa/game.old", "usa/game.new", "usa/Read.old"}) home.write(own, "the player's");
    EXPECT_EQ(BringGameProgram(package, folder), "");
    EXPECT_EQ(CompareGameProgram(package, folder), ProgramState::Current);
    EXPECT_EQ(home.read("usa/Read") + home.read("usa/read"), "Aaa");
    EXPECT_EQ(BringGameProgram(package, folder), "");
    for (const char* own : {"usa/game.old", "usa/game.new", "usa/Read.old"})
        EXPECT_EQ(home.read(own), "the player's") << own;

    // A path that leads out of the folder makes the whole list count as damaged, and the file out
    // beside the folder keeps its text.
    home.write("package/files.txt", ListLine("../out", "bad"));
    EXPECT_EQ(BringGameProgram(package, folder).substr(0, 34), "The launcher's own files are damag");
    home.write("package/game", "third");
    home.write("package/files.txt", ListLine("game", "third"));
    EXPECT_EQ(BringGameProgram(package, folder), "");
    EXPECT_EQ(home.read("usa/game") + home.read("usa/game.old"), "thirdthe player's");
    home.write("package/game", "damaged"); // on the way to the player
    // The list has the digest and size of "fourth" while the file says "damaged". The mismatch is
    // reported and the installed "third" stays.
    home.write("package/files.txt", ListLine("game", "fourth"));
    EXPECT_EQ(BringGameProgram(package, folder).substr(0, 34), "The launcher's own files are damag");
    EXPECT_EQ(home.read("usa/game"), "third");
    EXPECT_EQ(home.read("usa/saves/card") + home.read("usa/mods/state.toml"), "the player'sthe player's");
    EXPECT_EQ(home.read("out"), "stays");
}

TEST(GameProgram, LeavesThePlayersTextsUntilAVersionBringsOthers) {
    const TempFolder home;
    const std::string package = home.path / "package", folder = home.path / "usa";
    const auto pack = [&](const std::string& text, const std::string& description) {
        home.write("package/translations/a.toml", text);
        home.write("package/game.toml", description);
        home.write("package/files.txt",
                   ListLine("translations/a.toml", text) + ListLine("game.toml", description));
    };
    // Brings the program only if the comparison asks for it, so a result that still shows the
    // player's text also proves that an edit alone isn't taken for a difference.
    const auto start = [&] {
        if (CompareGameProgram(package, folder) != ProgramState::Current) {
            EXPECT_EQ(BringGameProgram(package, folder), "");
        }
        return home.read("usa/translations/a.toml") + " " + home.read("usa/game.toml");
    };
    pack("one", "a = 1");
    EXPECT_EQ(start(), "one a = 1");
    home.write("usa/translations/a.toml", "one and mine");
    home.write("usa/translations/a.toml.old", "older");
    home.write("usa/game.toml", "a = 1 # mine");
    EXPECT_EQ(start(), "one and mine a = 1 # mine");

    // An edited text is replaced once the package has a new one for that same file. Here game.toml
    // changes from 1 to 2 and the edited version moves to .mine, while the translation is still
    // "one" in the package and keeps its edit.
    pack("one", "a = 2");
    EXPECT_EQ(start(), "one and mine a = 2") << "only the other text is new";
    EXPECT_EQ(home.read("usa/game.toml.mine"), "a = 1 # mine");
    pack("two", "a = 2");
    EXPECT_EQ(start(), "two a = 2");
    EXPECT_EQ(home.read("usa/translations/a.toml.mine"), "one and mine");
    home.write("usa/translations/a.toml", "two and mine");
    pack("three", "a = 2");
    EXPECT_EQ(start(), "three a = 2");
    // The name .mine is taken by the first edit, so this one gets .mine2 and neither is lost.
    EXPECT_EQ(home.read("usa/translations/a.toml.mine2"), "two and mine");
    pack("four", "a = 2");
    EXPECT_EQ(start(), "four a = 2");
    EXPECT_FALSE(fs::exists(home.path / "usa/translations/a.toml.mine3")) << "nobody had changed that one";

    // The package hasn't changed, but a game.toml that can't be parsed is replaced even so, and
    // kept as .mine2 because .mine exists.
    home.write("usa/game.toml", "a = [ 2"); // no game starts with this
    EXPECT_EQ(start(), "four a = 2");
    EXPECT_EQ(home.read("usa/game.toml.mine2"), "a = [ 2");

    fs::remove(home.path / "usa/translations/a.toml"); // put aside
    EXPECT_EQ(start(), "four a = 2");
    // Written by the player before all the updates, and not overwritten by any of them.
    EXPECT_EQ(home.read("usa/translations/a.toml.old"), "older");
}

TEST(GameProgram, OfANewerLauncherStaysWhileItIsWhole) {
    const TempFolder home;
    const std::string package = home.path / "package", folder = home.path / "usa";
    const auto pack = [&](const std::string& version, const std::string& game) {
        home.write("package/game", game);
        home.write("package/files.txt", "version " + version + "\n" + ListLine("game", game));
    };
    // 1.10.0 is newer than 1.9.0 when the parts are compared as numbers; compared as text it would
    // be older.
    pack("1.10.0", "newer");
    EXPECT_EQ(BringGameProgram(package, folder), "");
    pack("1.9.0", "older");
    EXPECT_EQ(CompareGameProgram(package, folder), ProgramState::Current);
    // With false as the third argument the newer installed version no longer counts as Current,
    // and the older package may replace it.
    EXPECT_EQ(CompareGameProgram(package, folder, false), ProgramState::Differs) << "gone back on purpose";
    // With a file gone the newer program isn't whole any more, so the older package may bring its
    // own. After that 1.10.0 is an update again.
    fs::remove(home.path / "usa/game");
    EXPECT_EQ(CompareGameProgram(package, folder), ProgramState::Missing);
    EXPECT_EQ(BringGameProgram(package, folder), "");
    EXPECT_EQ(home.read("usa/game"), "older");
    pack("1.10.0", "newer");
    EXPECT_EQ(CompareGameProgram(package, folder), ProgramState::Differs);
}

TEST(GameProgram, SaysThatTheDiskIsFullWheneverItIs) {
    const TempFolder home;
    const std::string package = home.path / "package", folder = home.path / "usa";
    // The first round installs into an empty folder, the second updates an installed "old"; the
    // message differs between them.
    for (const char* version : {"", "old"}) {
        const std::string expected =
            *version ? "The disk is full: the update doesn't fit."
                     : "Your disc is installed, but the disk is full: the game program doesn't fit.";
        int refused = 0;
        // Fails the first disk step, then the second, and so on. steps is taken anew from each
        // run's count, so the loop ends when step has passed the last one: with 12 steps counted,
        // after step 12.
        for (int step = 1, steps = 1; step <= steps; step++) {
            fs::remove_all(folder);
            for (const std::string content : {version, "new"}) {
                home.write("package/game", content);
                home.write("package/files.txt", ListLine("game", content));
                if (content == "old") BringGameProgram(package, folder);
            }
            // Set after the old program is in place, so that the steps of the tested run alone are
            // counted and failed.
            disk_faults = {.fails_at = step, .reason = ENOSPC};
            const std::string failure = BringGameProgram(package, folder);
            steps = disk_faults.steps;
            disk_faults = {};
            // A run may succeed although a step failed, but if it fails the message must be the
            // one about the full disk.
            EXPECT_EQ(failure, failure.empty() ? "" : expected) << step;
            refused += !failure.empty();
        }
        // Without this the test would also pass if no fault ever led to a failure.
        EXPECT_GT(refused, 3);
    }
}

TEST(GameProgram, SecondLauncherAfterAnUpdateWaitsForTheFirst) {
    using namespace std::chrono_literals;
    const TempFolder home;
    setenv("XDG_DATA_HOME", home.path.c_str(), 1);
    SetHub(PindleDashmire(sample_discs));
    const GameInfo& game = Catalog().at(0);
    home.write("pindle_dashmire/games/pindle_dashmire/game/disc.txt", "PDMU-00001\na.cue\n");
    GameJobs jobs;
    // Held in an optional so that the test can release it in the middle with reset().
    std::optional<InstallLock> first(GameFilesDir(game));
    StartProgramUpdate(game, game.variants.at(0), jobs);
    std::this_thread::sleep_for(200ms); // enough for one that doesn't wait
    EXPECT_EQ(jobs.task.state, cvf::Running);
    first.reset();
    while (!PollGameJob(game, jobs)) std::this_thread::sleep_for(1ms);
    // The job may end with another message; what matters is that it waited for the lock instead of
    // giving up because of it.
    EXPECT_NE(jobs.message, another_launcher_installs);

    // Nor does closing the second one wait for the first.
    first.emplace(GameFilesDir(game));
    StartProgramUpdate(game, game.variants.at(0), jobs);
    // The lock is still held by first, so the job can end only by noticing the cancellation, and
    // that must not count as an error.
    jobs.task.cancel = true;
    while (!PollGameJob(game, jobs)) std::this_thread::sleep_for(1ms);
    EXPECT_FALSE(jobs.error);
}
