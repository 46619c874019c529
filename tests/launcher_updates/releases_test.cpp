// Versions, lists of releases, and updates from servers that are good, broken or hostile.
#include "launcher_updates/disk_faults.h"
#include "support/temp_folder.h"
#include "support/web_server.h"
#include "updates/install_release.h"
#include "updates/release_download.h"
#include "updates/releases.h"
#include "updates/versions.h"

#include "base/replace_file.h"

#include <csignal>
#include <functional>
#include <gtest/gtest.h>
#include <sys/resource.h>
#include <sys/wait.h>
#include <tuple>
#include <unistd.h>

using namespace cvf;
namespace fs = std::filesystem;

// Runs the launcher's update code from its small parts up to whole updates. Version order, name
// patterns, release lists, channels and digests are checked on literal text first. After that a
// Player sets up a web server, a temporary folder and the environment of an AppImage, and its
// Update checks for a release and then installs it. The tests spoil server answers, disk
// operations or the updating process, then look at the sentence, the result and the bytes of the
// old file. Environment variables and disk_faults belong to the whole process, so a test restores
// them or the next Player sets them again.
TEST(Versions, HaveOneOrderFromBothSides) {
    const struct {
        const char *a, *b;
        int order;
    } cases[] = {{"1.2", "1.2.0", 0},
                 {"V1.2", "1.2", 0},
                 {"1.2.0+7", "1.2", 0},
                 {"1.10", "1.9", 1},
                 {"1.2.0-beta.1", "1.2.0", -1},
                 {"1.2.0-beta.2", "1.2.0-beta.10", -1},
                 {"1.2.0-alpha", "1.2.0-beta", -1},
                 {"1.2.0-beta", "1.2.0-beta.1", -1},
                 {"1.2.0-rc1", "1.2.0-RC.1", 0},
                 {"1.2.0-1", "1.2.0-a", -1},
                 {"1.2-", "1.2-0", 0},
                 {"", "0", 0},
                 {"1.99999999999999999999", "1.5", 1}};
    for (const auto& each : cases) {
        EXPECT_EQ(CompareVersions(each.a, each.b), each.order) << each.a << " and " << each.b;
        EXPECT_EQ(CompareVersions(each.b, each.a), -each.order) << each.b << " and " << each.a;
    }
}

// An empty pattern matches nothing, not even an empty name, while "*" matches that too. In "aXbXb"
// the star has to take the first "Xb" itself: stopping at the first fit for "Xb" would leave two
// letters over.
TEST(Releases, MatchNames) {
    EXPECT_TRUE(MatchGlob("Game-1.2-linux-x86_64.AppImage", "Game-*-linux-x86_64.AppImage"));
    EXPECT_TRUE(MatchGlob("aXbXb", "a*Xb"));
    EXPECT_TRUE(MatchGlob("", "*"));
    EXPECT_FALSE(MatchGlob("", ""));
    EXPECT_FALSE(MatchGlob("Game.AppImage.zsync", "*.AppImage"));
    EXPECT_FALSE(MatchGlob("game", "Game"));
}

// `more` goes between the tag and the assets, so it has to end with a comma. The first a.zip has
// neither size nor address; the "u" and the 5 that are expected later can come from the second one
// alone.
static std::string ReleaseText(const std::string& tag, const std::string& more = "") {
    return R"({"tag_name":")" + tag + R"(",)" + more +
           R"("assets":[{"name":"a.zip"},{"name":"a.zip","size":5,"browser_download_url":"u"}]})";
}

TEST(Releases, NewestUsableOneIsFound) {
    // Most entries are there to be passed over: a number in place of an object, a tag without the
    // prefix, a tag with a blank at its end, a draft. 1.11 is marked as a prerelease and 1.12-rc1
    // is one by its version alone, so the stable answer is 1.10.0, which also has to beat 1.4.0 as
    // a number.
    const std::string list =
        "[7," + ReleaseText("p-v1.4.0") + "," + ReleaseText("p-v1.10.0") + "," + ReleaseText("v2.0.0") + "," +
        ReleaseText("p-v2.0.0 ") + "," + ReleaseText("p-v3.0", R"("draft":true,)") + "," +
        ReleaseText("p-v1.11", R"("prerelease":true,)") + "," + ReleaseText("p-v1.12-rc1") + "]";
    const auto stable = ParseReleases(list, "*.zip", "p-v", false);
    ASSERT_TRUE(stable);
    EXPECT_EQ(stable->version, "1.10.0");
    EXPECT_EQ(stable->asset_url, "u");
    EXPECT_EQ(stable->asset_size, 5u);
    EXPECT_EQ(ParseReleases(list, "*.zip", "p-v", true)->version, "1.12-rc1");
    EXPECT_FALSE(ParseReleases(list, "", "p-v", true));
}

TEST(Releases, ChannelChoosesWhatIsOffered) {
    // Gives the version that would be offered, or "none". `changed` says that the player has just
    // switched channels, which permits a step back: from 1.3-beta to the stable 1.2, or from 1.4.0
    // to 1.4.0-beta.2. Without it an offer has to be newer than `current`, and the beta channel
    // takes the newer of both releases, so a finished 1.4.0 wins over its own beta.
    const auto pick = [](const char* channel, bool changed, const char* current, const char* stable,
                         const char* beta) {
        Release one, two;
        one.version = stable, two.version = beta;
        const auto found = PickChannelRelease(channel, changed, current, one, two);
        return found ? found->version : "none";
    };
    EXPECT_EQ(pick("stable", false, "1.2.0-beta.3", "1.2.0", "1.3-beta"), "1.2.0");
    EXPECT_EQ(pick("stable", false, "1.3", "1.2", "1.4"), "none");
    EXPECT_EQ(pick("stable", true, "1.3-beta", "1.2", "1.4"), "1.2");
    EXPECT_EQ(pick("beta", false, "1.3.0", "1.4.0", "1.4.0-beta.2"), "1.4.0");
    EXPECT_EQ(pick("beta", false, "1.3.0", "1.4.0", "1.5.0-beta.1"), "1.5.0-beta.1");
    EXPECT_EQ(pick("beta", true, "1.4.0", "1.4.0", "1.4.0-beta.2"), "1.4.0-beta.2");
}

TEST(Releases, DigestIsFoundByTheWholeName) {
    // The digest is expected in small letters although the list has it in capitals. The line for
    // "Game" comes first and must not be taken, as case counts in names, and of two lines for
    // "game" the earlier one wins.
    const std::string low(64, 'a'), high(64, 'A'), other(64, 'b');
    for (const char* between : {" ", "  ", " *"})
        EXPECT_EQ(FindSha256InSums("# sums\r\n\r\n" + other + "  Game\r\n" + high + between + "game\r\n" +
                                       other + "  game",
                                   "game"),
                  low);
    // A blank after the name makes it another name, an empty name finds nothing even where a line
    // has none, and 64 letters that are not hexadecimal are no digest.
    EXPECT_EQ(FindSha256InSums(low + "  game ", "game"), "");
    EXPECT_EQ(FindSha256InSums(low + " ", ""), "");
    EXPECT_EQ(FindSha256InSums(std::string(64, 'g') + "  game", "game"), "");
}

static const char list_path[] = "/repos/maker/game/releases";

// A launcher that believes to run from an AppImage, and the release of a newer one.
struct Player {
    WebServer server;
    // Has to stay above `image`: members are initialized in the order of their declaration, and
    // `image` is written into this folder.
    TempFolder temp;
    UpdaterConfig config;
    const std::string name = "game-1.1-linux-x86_64.AppImage";
    const fs::path image = temp.write("game.AppImage", "the old one");
    // Bytes after the end of an ELF program don't disturb its start, so this still runs and exits
    // with 0, yet it can be told from the old file and from /bin/true.
    const std::string program = read_file("/bin/true") + "of the new one";

    Player() {
        fs::permissions(image, fs::perms(0755));
        // Keeps a proxy of the machine that runs the tests from coming between curl and the local
        // server.
        setenv("no_proxy", "*", 1);
        setenv("APPIMAGE", image.c_str(), 1);
        // The launcher counts as running from the AppImage when its own program lies in APPDIR, so
        // this names the folder of the test program. With another folder the update is refused, as
        // ReplacesTheAppImageThatRuns shows.
        setenv("APPDIR", fs::read_symlink("/proc/self/exe").parent_path().c_str(), 1);
        config.repo = "maker/game";
        config.current_version = "1.0";
        config.api_base = server.address;
        Publish(program);
    }
    // Puts up a release whose digest fits its content, whatever the content is. A file that is no
    // working program therefore passes the digest and is stopped by a later check.
    void Publish(const std::string& content) {
        temp.write(name, content);
        // Changing into the folder first makes sha256sum write the bare file name, which is what
        // the whole-name search in the sums needs.
        EXPECT_EQ(system(("cd '" + temp.path.string() + "' && sha256sum " + name + " >sums").c_str()), 0);
        server.answers["/new"] = Page(content);
        server.answers["/sums"] = Page(temp.read("sums"));
        server.answers[list_path] = Page(List(true));
    }
    // Without sums the second asset keeps its address and loses the name by which it is known as
    // the list of digests.
    std::string List(bool with_sums) const {
        return R"([{"tag_name":"v1.1","assets":[{"name":")" + name + R"(","browser_download_url":")" +
               server.address + R"(/new"},{"name":")" + (with_sums ? "SHA256SUMS.txt" : "other") +
               R"(","browser_download_url":")" + server.address + R"(/sums"}]}])";
    }
    // Empty means installed. Otherwise it is the failure of the check, the message of a check that
    // found no release, or what InstallRelease returns. In the first two cases `result` is left as
    // the caller made it.
    std::string Update(InstallResult* result = nullptr) const {
        Task task;
        UpdateCheckResult check;
        const std::string failure = CheckForUpdates(task, config, "stable", false, &check);
        if (!failure.empty() || !check.release) return failure + check.message;
        return InstallRelease(task, config, *check.release, result);
    }
};

// What it needs of the C library has a name that none has yet.
static std::string ForNewerSystems(std::string program) {
    const std::string version = "GLIBC_2.34";
    // Both names have ten characters, so nothing else in the file moves and its offsets stay
    // right. The program has to contain GLIBC_2.34: if it is not found, replace throws.
    program.replace(program.find(version), version.size(), "GLIBC_2.99");
    return program;
}

// games.test, with a certificate that the launcher's downloads trust; its page /new leads to another address.
struct SafeHost {
    SafeHost(const TempFolder& temp, const std::string& leads_to) {
        const std::string folder = temp.path.string();
        // With -HTTP, openssl s_server sends a file as the complete response, so the file holds
        // the status line and the headers itself.
        temp.write("new", "HTTP/1.0 302 Found\r\nLocation: " + leads_to + "\r\n\r\n");
        // The shell prints its process number and then becomes the server through exec, so that
        // number is the server's. Port 0 lets the system choose a free port, which the server
        // tells in its ACCEPT line.
        const std::string command =
            "cd '" + folder +
            "' && openssl req -x509 -newkey rsa:2048 -nodes -days 2 -subj /CN=games.test -addext subjectAltName=DNS:games.test -keyout key.pem -out host.pem 2>/dev/null && echo $$ && exec openssl s_server -HTTP -accept 127.0.0.1:0 -cert host.pem -key key.pem 2>/dev/null";
        program = popen(command.c_str(), "r");
        char line[100] = "";
        process = atoi(fgets(line, sizeof line, program));
        while (!strstr(line, "ACCEPT ") && fgets(line, sizeof line, program)) continue;
        const std::string port = strtok(strrchr(line, ':') + 1, "\r\n");
        temp.write(".curlrc",
                   "cacert = \"" + folder + "/host.pem\"\nconnect-to = \":443:127.0.0.1:" + port + "\"\n");
        setenv("CURL_HOME", folder.c_str(), 1);
    }
    ~SafeHost() {
        unsetenv("CURL_HOME");
        // Has to come before pclose, which waits for the process to end; the server would go on
        // listening.
        kill(process, SIGTERM);
        pclose(program);
    }

    FILE* program;
    pid_t process;
};

TEST(ReleaseInstall, BadServersChangeNothing) {
    const std::string unchecked =
        "Could not check for updates. Check your internet connection and try again.";
    const std::string broken = "The download failed. Check your internet connection and try again.";
    const std::string refused = failed_check_text;
    Player player;
    // Declared after the player, whose folder and address it uses, and so destroyed before it.
    const SafeHost safe_host(player.temp, player.server.address + "/new");
    auto& answers = player.server.answers;
    // A copy, while `answers` is the server's own map. The cases below change that map, and the
    // loop puts the copy back before the next one.
    const auto good = answers;
    const struct {
        const char* what;
        std::function<void()> spoil;
        std::string sentence;
    } cases[] = {
        {"no list", [&] { answers.erase(list_path); }, unchecked},
        {"login page", [&] { answers[list_path] = Page("<html>Log in</html>"); }, unchecked},
        {"login as JSON", [&] { answers[list_path] = Page(R"({"login":"/"})"); }, unchecked},
        {"list cut off", [&] { answers[list_path] = Page(player.List(true), 9); }, unchecked},
        {"nothing published", [&] { answers[list_path] = Page("[]"); }, "You have the newest version (1.0)."},
        {"no file", [&] { answers.erase("/new"); }, broken},
        {"file cut off",
         [&] {
             // The text is in two pieces because a hexadecimal escape takes all the hexadecimal
             // digits that follow: in one piece the E would belong to the number.
             answers["/new"] = Page("\x7f"
                                    "ELF",
                                    9);
         },
         broken},
        {"wrong digest",
         [&] {
             answers["/new"] = Page("\x7f"
                                    "ELF, another");
         },
         refused},
        {"sums missing", [&] { answers.erase("/sums"); }, broken},
        {"sums of other files", [&] { answers["/sums"] = Page("<html>Log in</html>"); }, refused},
        {"no sums", [&] { answers[list_path] = Page(player.List(false)); }, refused},
        {"no program", [&] { player.Publish("#!/bin/sh"); }, refused},
        {"broken program",
         [&] {
             // Published with a fitting digest and the first bytes of a program, so it gets as far
             // as the trial start and fails there. The script above has a fitting digest too, but
             // is refused as no program.
             player.Publish("\x7f"
                            "ELF and no more");
         },
         "Version 1.1 could not be started here, so you stay on the version that you have."},
        {"for a newer C library", [&] { player.Publish(ForNewerSystems(player.program)); },
         "Version 1.1 needs a newer system than this one, so you stay on the version that you have."},
        {"silent", [&] { answers["/new"] = ""; }, broken},
        {"leads to where anybody can answer",
         [&] {
             std::string list = player.List(true);
             // Replaces the first address, that of the file; the sums stay where they were. The
             // redirect leads back to the good file on the plain server, so following it would end
             // in an installed update.
             list.replace(list.find(player.server.address), player.server.address.size(),
                          "https://games.test");
             answers[list_path] = Page(list);
         },
         broken},
    };
    for (const auto& each : cases) {
        answers = good;
        each.spoil();
        InstallResult result;
        EXPECT_EQ(player.Update(&result), each.sentence) << each.what;
        EXPECT_FALSE(result.ok) << each.what;
        EXPECT_EQ(result.needs_newer_system, each.sentence.find("newer system") != std::string::npos);
        EXPECT_EQ(read_file(player.image), "the old one") << each.what;
    }
}

TEST(ReleaseInstall, TellsAFullDiskFromAFolderThatIsReadOnly) {
    Player player;
    const std::string full = "The disk is full: the update doesn't fit.";
    const std::string read_only = "Could not save the update beside the AppImage. Is its folder read only?";
    // Counted once the Player has written its own files. The same number after a failure means
    // that no partial copy was left beside the AppImage.
    const auto files = [&] { return std::distance(fs::directory_iterator(player.temp.path), {}); };
    const auto before = files();
    // The first entry spells out the tuple, which gives the type for the ones in bare braces. A
    // used-up quota (EDQUOT) is told to the player as a full disk.
    for (const auto& [step, reason, sentence] :
         {std::tuple(1, ENOSPC, full), {1, EDQUOT, full}, {1, EROFS, read_only}, {3, EROFS, read_only}}) {
        disk_faults = {.fails_at = step, .reason = reason};
        EXPECT_EQ(player.Update(), sentence) << step;
        // Cleared before anything else is done, as the fault would also hit later tests.
        disk_faults = {};
        EXPECT_EQ(read_file(player.image), "the old one");
        EXPECT_EQ(files(), before) << "something is left";
    }
}

// What a program says that lacks nothing: Steam has libraries loaded into all that it starts.
TEST(ReleaseInstall, WarningsOfTheDynamicLinkerAreNoMissingLibrary) {
    Player player;
    // The dynamic linker warns on the error stream about libraries it cannot preload and starts
    // the program all the same. The variable is inherited by all programs started from here, hence
    // the unsetenv right after the update.
    setenv("LD_PRELOAD", "/of/steam/32/not found.so", 1);
    EXPECT_EQ(player.Update(), "");
    unsetenv("LD_PRELOAD");
    EXPECT_EQ(read_file(player.image), player.program);
}

TEST(ReleaseInstall, UnsafeAddressesOfASafeListAreNotAsked) {
    Player player;
    // With the list on https, plain http addresses for its files are refused, although this server
    // would answer with the right file and fitting sums.
    player.config.api_base = "https://games.test";
    Task task;
    std::string bytes;
    Release release;
    release.asset_name = player.name;
    release.asset_url = player.server.address + "/new";
    release.sums_url = player.server.address + "/sums";
    EXPECT_EQ(DownloadReleaseAsset(task, player.config, release, {}, &bytes), failed_check_text);
}

TEST(ReleaseInstall, ReplacesTheAppImageThatRuns) {
    Player player;
    InstallResult result;
    EXPECT_EQ(player.Update(&result), "");
    EXPECT_TRUE(result.ok);
    EXPECT_EQ(result.message, "Version 1.1 is installed. Restart to use it.");
    EXPECT_EQ(read_file(player.image), player.temp.read(player.name));
    EXPECT_EQ(fs::status(player.image).permissions(), fs::perms(0755));

    write_file(player.image, "of another program");
    setenv("APPDIR", "/elsewhere", 1); // inherited from the program that started this one
    EXPECT_TRUE(player.Update().starts_with("This copy is not running as an AppImage"));
    EXPECT_EQ(read_file(player.image), "of another program");
}

TEST(ReleaseInstall, ChecksThatNothingIsAskedWithoutARepository) {
    Player player;
    UpdatesState state;
    player.config.repo.clear();
    StartUpdateCheck(state, player.config, "stable", false);
    EXPECT_FALSE(state.checking);
    EXPECT_EQ(state.status, "Updates are off in this build.");
}

TEST(ReleaseInstall, UpdatesAFolderFromAnArchive) {
    Player player;
    player.config.asset_pattern = "new.zip";
    player.config.install_dir = (player.temp.path / "folder").string();
    player.config.work_dir = (player.temp.path / "work").string();
    player.config.program_name = "game";
    player.temp.write("folder/game", "old");
    // The archive has a folder "pack" at its top, yet the program is expected directly in the
    // install folder: the top folder is dropped on unpacking.
    player.temp.write("pack/game", "new");
    ASSERT_EQ(system(("cd '" + player.temp.path.string() +
                      "' && bsdtar --format zip -cf new.zip pack && sha256sum new.zip >sums")
                         .c_str()),
              0);
    std::string list = player.List(true);
    list.replace(list.find(player.name), player.name.size(), "new.zip");
    player.server.answers[list_path] = Page(list);
    player.server.answers["/new"] = Page(player.temp.read("new.zip"));
    player.server.answers["/sums"] = Page(player.temp.read("sums"));
    EXPECT_EQ(player.Update(), "");
    EXPECT_EQ(player.temp.read("folder/game"), "new");

    // What an earlier try has left is used again: the server has no file any more.
    player.temp.write("folder/game", "old");
    player.temp.write("work/update.zip", player.temp.read("new.zip"));
    player.server.answers.erase("/new");
    EXPECT_EQ(player.Update(), "");
    EXPECT_EQ(player.temp.read("folder/game"), "new");
}

TEST(ReleaseInstall, AppImageStartsAfterEveryKill) {
    const TempFolder temp;
    const std::string program = read_file("/bin/true");
    const fs::path image = temp.path / "game.AppImage";
    temp.write("game.AppImage", program);
    fs::permissions(image, fs::perms(0755));
    for (int i = 0; i < 200; i++) {
        const pid_t process = fork();
        if (process == 0)
            for (;;) replace_file(image, program);
        // The waits step through 0, 37, 74 and so on up to 2997 microseconds at i = 81, then go on
        // from 34, so the 200 kills fall at different points of the replacing.
        usleep((unsigned)(i * 37 % 3000));
        kill(process, SIGKILL);
        // The writer has to be gone before the image is started. A file that is half written would
        // not run and exit with 0 like /bin/true.
        waitpid(process, nullptr, 0);
        ASSERT_EQ(system(("'" + image.string() + "'").c_str()), 0) << i;
    }
    // Killed writers may have left copies beside the image; after this the image has to be the one
    // file in the folder.
    remove_unfinished_copies(image);
    EXPECT_EQ(std::distance(fs::directory_iterator(temp.path), {}), 1);
}

TEST(ReleaseInstall, TheNextStartClearsAwayAnUpdateThatWasKilled) {
    const Player player;
    const pid_t process = fork();
    if (process == 0) { // the system ends it in the middle of the new file
        // Writing past the file size limit raises SIGXFSZ, which ends the process at half of the
        // new file, with no chance to tidy up. The zero core limit keeps a core dump from being
        // written.
        const rlimit half = {player.program.size() / 2, player.program.size() / 2}, none = {};
        setrlimit(RLIMIT_CORE, &none);
        setrlimit(RLIMIT_FSIZE, &half);
        player.Update();
        // Leaves without running destructors, as the child's copy of the Player would otherwise
        // clear away the folder that the parent still uses.
        _exit(0);
    }
    int status = 0;
    waitpid(process, &status, 0);
    ASSERT_TRUE(WIFSIGNALED(status)) << status;
    remove_unfinished_copies(player.image);
    for (const auto& entry : fs::directory_iterator(player.temp.path))
        EXPECT_NE(entry.path().extension(), ".tmp") << entry.path();
    EXPECT_EQ(player.temp.read("game.AppImage"), "the old one");
}
