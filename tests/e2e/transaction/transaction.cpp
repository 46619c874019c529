// The player has changed a file that 1.1 no longer ships and one that it still has, and keeps saves in the
// folder. What every step led to stands in steps.txt.
#include "updates/files_check.h"
#include "updates/install_archive.h"

#include "launcher_updates/disk_faults.h"
#include "support/temp_folder.h"
#include "support/web_server.h"

#include <algorithm>
#include <functional>
#include <gtest/gtest.h>
#include <map>
#include <sys/wait.h>
#include <unistd.h>

using namespace cvf;
namespace fs = std::filesystem;
using Tree = std::map<std::string, std::string>;

static const Tree version_1_0 = {{"game", "#!/bin/sh\necho 1.0\n"}, {"data/cars", "cars"},
                                 {"data/tracks", "tracks"},         {"data/old/intro", "intro"},
                                 {"data/old/colours", "red"},       {"keys.txt", "up down"}};
static const Tree version_1_1 = {{"game", "#!/bin/sh\necho 1.1\n"}, {"data/cars", "more cars"},
                                 {"data/tracks", "tracks"},         {"data/music/new/song", "la"},
                                 {"keys.txt", "up down left"},      {"saves/card.mcd", "empty"}};

static int Shell(const std::string& command) { return system(command.c_str()); }

// The list is written by sha256sum.
static void MakeVersion(const fs::path& folder, const Tree& files, const std::string& version) {
    std::string paths;
    for (const auto& [path, content] : files) {
        write_file(folder / path, content);
        paths += " " + path;
    }
    fs::permissions(folder / "game", fs::perms(0755));
    ASSERT_EQ(
        Shell(
            "cd '" + folder.string() + "' && { echo version " + version + "; for f in" + paths +
            "; do echo $(sha256sum < $f | cut -c1-64) $(stat -c %s $f) $f; done; } > list && mv list update-files.txt"),
        0);
}

static Tree ReadTree(const fs::path& folder) {
    Tree tree;
    for (const auto& entry : fs::recursive_directory_iterator(folder))
        if (!entry.is_directory())
            tree[entry.path().lexically_relative(folder).string()] = read_file(entry.path());
    return tree;
}

struct Player {
    TempFolder temp;
    fs::path original = temp.path / "original", folder = temp.path / "folder",
             archive = temp.path / "1.1.zip";
    UpdaterConfig config;
    std::string log;
    Tree before, after;

    Player() {
        MakeVersion(original, version_1_0, "1.0");
        write_file(original / "saves/card.mcd", "a season");
        write_file(original / "data/old/colours", "my blue");
        write_file(original / "keys.txt", "my keys");
        write_file(original / "keys.txt.old", "my first keys");
        MakeVersion(temp.path / "game-1.1", version_1_1, "1.1");
        fs::create_symlink("/etc/passwd", temp.path / "game-1.1/data/link");
        EXPECT_EQ(Shell("cd '" + temp.path.string() + "' && bsdtar --format zip -cf 1.1.zip game-1.1"), 0);
        config.install_dir = folder.string();
        config.program_name = "game";
        config.keep = {"saves"};
        config.work_dir = (temp.path / "work").string();
        config.log_hook = [this](const std::string& line) { log += line + "\n"; };
        before = ReadTree(original);
        after = version_1_1;
        after["saves/card.mcd"] = "a season";
        after["data/old/colours"] = "my blue";
        after["keys.txt.old"] = "my first keys";
        after["update-files.txt"] = read_file(temp.path / "game-1.1/update-files.txt");
    }
    void Restore() {
        disk_faults = {};
        fs::remove_all(folder);
        fs::copy(original, folder, fs::copy_options::recursive);
    }
    std::string Install(InstallResult* result = nullptr) {
        Task task;
        return InstallUpdateArchive(task, config, "1.1", archive, result);
    }
    // In a process of its own; true when that was killed.
    bool IsKilled(int step, const std::function<void()>& work) {
        const pid_t process = fork();
        if (process == 0) {
            disk_faults = {.killed_at = step};
            work();
            _exit(0);
        }
        int status = 0;
        EXPECT_EQ(waitpid(process, &status, 0), process);
        EXPECT_TRUE(WIFEXITED(status));
        return WEXITSTATUS(status) == killed_status;
    }
};

// All of the wanted files; new ones of an update that was killed may stand beside them.
static bool Holds(const Tree& tree, const Tree& wanted) {
    return std::ranges::all_of(wanted, [&](const auto& file) {
        auto found = tree.find(file.first);
        // The player's own copy may still wait under the name that it had during the update.
        if (found == tree.end() && file.first.ends_with(".old")) found = tree.find(file.first + ".1");
        return found != tree.end() && found->second == file.second;
    });
}

static void Report(const std::string& line) {
    fs::create_directories(OUT_FOLDER);
    static std::ofstream report(OUT_FOLDER "/steps.txt");
    report << line << std::endl;
}

TEST(Transaction, BringsTheFolderToTheNewVersion) {
    Player player;
    player.Restore();
    disk_faults.no_links = true;
    ASSERT_EQ(player.Install(), "");
    EXPECT_EQ(ReadTree(player.folder), player.after);
    player.Restore();
    InstallResult result;
    ASSERT_EQ(player.Install(&result), "");
    EXPECT_TRUE(result.ok);
    EXPECT_EQ(result.installed, 5u); // game, cars, song, keys and the list
    EXPECT_EQ(result.retired, 1u);
    EXPECT_EQ(result.message, "Version 1.1 is installed. Restart to use it.");
    EXPECT_EQ(ReadTree(player.folder), player.after);
    EXPECT_EQ(Shell("test $('" + (player.folder / "game").string() + "') = 1.1"), 0);
    EXPECT_FALSE(fs::exists(player.config.work_dir));
    Report(player.log);
}

TEST(Transaction, RefusesWhatDoesNotFitItsListAndForeignWorkFolders) {
    Player player;
    player.Restore();
    const std::string changed =
        "cd '" + player.temp.path.string() +
        "' && echo x >> game-1.1/data/cars && bsdtar --format zip -cf bad.zip game-1.1";
    ASSERT_EQ(Shell(changed), 0);
    player.archive = player.temp.path / "bad.zip";
    EXPECT_EQ(player.Install(), "The update's file list is damaged, so nothing was changed.");
    EXPECT_EQ(fs::status(player.config.work_dir).permissions(), fs::perms(0700));
    player.archive = player.temp.path / "missing.zip";
    EXPECT_EQ(player.Install(), "Could not unpack the update: install unzip with your package manager.");
    fs::remove_all(player.config.work_dir);
    fs::create_directory_symlink(player.temp.path / "foreign", player.config.work_dir);
    write_file(player.temp.path / "foreign/files/x", "not ours");
    EXPECT_NE(player.Install(), "");
    EXPECT_TRUE(fs::exists(player.temp.path / "foreign/files/x"));
    EXPECT_EQ(ReadTree(player.folder), player.before);
}

TEST(Transaction, UndoesAllWhenAStepFails) {
    Player player;
    int undone = 0, installed = 0;
    for (int step = 1;; step++) {
        SCOPED_TRACE(step);
        player.Restore();
        disk_faults = {.fails_at = step};
        const std::string failure = player.Install();
        const bool reached = disk_faults.steps >= step;
        disk_faults = {};
        Report("step " + std::to_string(step) + " fails: " + (failure.empty() ? "1.1" : "1.0, " + failure));
        if (failure.empty()) { // the fault was one that doesn't matter; what it left goes at the next start
            RemoveUpdateLeftovers(player.config);
            EXPECT_TRUE(Holds(ReadTree(player.folder), player.after));
        } else {
            EXPECT_EQ(ReadTree(player.folder), player.before);
        }
        failure.empty() ? installed++ : undone++;
        if (!reached) break;
    }
    EXPECT_GT(undone, 10);
    EXPECT_GT(installed, 5);
}

TEST(Transaction, LosesNothingWhenTheLauncherIsKilled) {
    Player player;
    int old = 0, updated = 0;
    for (int step = 1;; step++) {
        SCOPED_TRACE(step);
        player.Restore();
        if (!player.IsKilled(step, [&] { player.Install(); })) break;
        const Tree killed = ReadTree(player.folder);
        for (const auto& [path, content] : version_1_0) // at no moment is a file gone that both versions have
            EXPECT_TRUE(!version_1_1.contains(path) || killed.contains(path)) << path;
        player.IsKilled(step % 9 + 1, [&] { RemoveUpdateLeftovers(player.config); }); // and killed again
        RemoveUpdateLeftovers(player.config);
        const Tree tree = ReadTree(player.folder);
        const bool is_old = tree.at("update-files.txt") == player.before.at("update-files.txt");
        EXPECT_TRUE(Holds(tree, is_old ? player.before : player.after));
        for (const auto& [path, content] : tree)
            EXPECT_TRUE(!path.ends_with(".old") || path == "keys.txt.old") << path;
        Report("killed before step " + std::to_string(step) + ": " + (is_old ? "1.0" : "1.1"));
        is_old ? old++ : updated++;
        EXPECT_EQ(player.Install(), "");
        EXPECT_TRUE(Holds(ReadTree(player.folder), player.after));
    }
    EXPECT_GT(old, 15);
    EXPECT_GT(updated, 5);
}

// The server has the release of version 1.1 with that archive.
static void Publish(WebServer& server, const fs::path& archive) {
    const std::string sums = archive.string() + ".sums", start = R"({"tag_name":"v1.1","assets":[{"name":")";
    ASSERT_EQ(Shell("cd '" + archive.parent_path().string() + "' && sha256sum " +
                    archive.filename().string() + " >" + sums),
              0);
    const std::string between = R"(","browser_download_url":")" + server.address;
    server.answers = {{"/repos/maker/game/releases/tags/v1.1",
                       Page(start + archive.filename().string() + between +
                            R"(/zip"},{"name":"SHA256SUMS.txt)" + between + R"(/sums"}]})")},
                      {"/zip", Page(read_file(archive))},
                      {"/sums", Page(read_file(sums))}};
}

TEST(Transaction, PutsBackWhatIsMissing) {
    Player player;
    player.Restore();
    ASSERT_EQ(player.Install(), "");
    setenv("no_proxy", "*", 1);
    WebServer server;
    player.config.repo = "maker/game";
    player.config.api_base = server.address;
    player.config.asset_pattern = "*.zip";
    player.config.current_version = "1.1";
    player.config.tag_prefix = "v";
    player.config.state_file = (player.temp.path / "state/checked").string();
    UpdatesState state;
    const FilesCheckResult& result = state.files_check;
    const auto check = [&] {
        std::string failure;
        StartProgramFilesCheck(state, player.config);
        while (state.files_task.TakeResult(&failure) == 0) usleep(1000);
        return failure;
    };
    fs::remove(player.folder / "data/tracks");
    write_file(player.folder / "game", "damaged");
    EXPECT_EQ(check(), "The download failed. Check your internet connection and try again.");
    Publish(server, player.archive);
    EXPECT_EQ(check(), "");
    EXPECT_TRUE(result.repaired);
    EXPECT_EQ(result.installed, 2u);
    EXPECT_EQ(result.message, "Every file of version 1.1 is in place again.");
    EXPECT_EQ(ReadTree(player.folder), player.after);

    server.answers.clear();
    fs::remove(player.folder / "data/tracks"); // known to be whole until the list changes
    EXPECT_EQ(check(), "");
    fs::remove(player.config.state_file);
    ASSERT_EQ(Shell("cd '" + player.temp.path.string() +
                    "' && rm -f game-1.1/data/tracks && bsdtar --format zip -cf less.zip game-1.1"),
              0);
    Publish(server, player.temp.path / "less.zip");
    fs::remove(player.folder / "data/cars");
    EXPECT_EQ(check(), "");
    EXPECT_EQ(result.installed, 1u);
    EXPECT_EQ(result.message,
              "1 file of version 1.1 is missing or damaged, and its release does not have it.");

    server.answers.clear();
    fs::remove(player.config.state_file);
    player.config.current_version = "1.2";
    EXPECT_EQ(check(), "");
}

TEST(Transaction, StartsTheNewVersionOfTheRunningProgram) {
    TempFolder temp;
    const std::string program = read_file(RESTARTING), report = (temp.path / "report").string();
    for (const char* version : {"1", "2"}) {
        const fs::path file = temp.path / version / "program";
        write_file(file, program + version);
        fs::permissions(file, fs::perms(0755));
    }
    ASSERT_EQ(Shell((temp.path / "1/program").string() + " " + report + " " + (temp.path / "2").string()), 0);
    for (int i = 0; i < 6000 && read_file(report).size() < 2; i++) usleep(20000);
    EXPECT_EQ(read_file(report), "12");
}
