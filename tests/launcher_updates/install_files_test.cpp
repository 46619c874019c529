// Random folders, updates and obstacles: the folder is the new version or the old one, never a mixture.
#include "updates/install_files.h"

#include "base/checksums.h"
#include "launcher_updates/disk_faults.h"
#include "support/temp_folder.h"

#include <algorithm>
#include <gtest/gtest.h>
#include <map>
#include <random>

using namespace cvf;
namespace fs = std::filesystem;
using Names = std::vector<std::string>;
using Tree = std::map<std::string, std::string>;

// Without the names that an update uses for itself.
static Tree ReadTree(const fs::path& folder) {
    Tree tree;
    for (const auto& entry : fs::recursive_directory_iterator(folder)) {
        const std::string path = entry.path().lexically_relative(folder).string();
        if (path.find(".old") == path.npos && path.find(".new") == path.npos)
            tree[path] = entry.is_directory() ? "(folder)" : read_file(entry.path());
    }
    return tree;
}

static FileList ListOf(const Tree& files) {
    FileList list;
    for (const auto& [path, content] : files) {
        uint8_t sum[32];
        sha256((const uint8_t*)content.data(), content.size(), sum);
        list.Add({path, content.size(), sha256_text(sum)});
    }
    return list;
}

static bool SumsHold(const fs::path& folder, const FileList& list) {
    std::string sums;
    for (const FileListEntry& entry : list.Entries()) sums += entry.sha256 + "  " + entry.path + "\n";
    write_file(folder.string() + ".sums", sums);
    return system(
               ("cd '" + folder.string() + "' && sha256sum --strict --status -c ../folder.sums").c_str()) ==
           0;
}

static const char* const names[] = {"game",      "data/a",      "data/b", "data/deep/er/c", "with space",
                                    "new/one/d", "new/one/two", "new/e",  "README",         "data/deep/f"};

static Tree RandomFiles(std::mt19937& random, int version) {
    Tree files;
    for (const char* name : names)
        if (random() % 3) files[name] = std::string(random() % 3000, (char)('a' + version)) + name;
    if (files.empty()) files["game"] = "x";
    return files;
}

TEST(InstallFiles, LeavesTheNewVersionOrTheOld) {
    int installed = 0, undone = 0;
    for (int seed = 0; seed < 100; seed++) {
        SCOPED_TRACE(seed);
        std::mt19937 random(seed);
        TempFolder temp;
        const fs::path folder = temp.path / "folder", source = temp.path / "source";
        const Tree before = RandomFiles(random, 0), after = RandomFiles(random, 1);
        for (const auto& [path, content] : before) write_file(folder / path, content);
        for (const auto& [path, content] : after) write_file(source / path, content);
        Names paths;
        for (const auto& [path, content] : after) paths.push_back(path);
        std::shuffle(paths.begin(), paths.end(), random);
        paths.push_back(paths[random() % paths.size()]); // named twice

        const std::string obstacle = paths[random() % paths.size()];
        const int kind = (int)(random() % 8);
        if (kind == 0) write_file(folder / (obstacle + ".old/in the way"), "");
        if (kind == 1) write_file(folder / (obstacle + ".new/in the way"), "");
        if (kind == 2) write_file(folder / (obstacle + ".old"), "left over");
        if (kind == 3) fs::remove(source / obstacle);
        if (kind == 4) paths.push_back("../outside");
        const Tree all_before = ReadTree(folder);
        disk_faults = {.fails_at = kind > 4 ? (int)(random() % 90) : 0};
        const InstallFilesResult result = InstallFiles(source, folder, paths, {});
        disk_faults = {};

        const bool ok = result.status == InstallFilesStatus::Ok;
        EXPECT_EQ(ok, result.path.empty());
        ok ? installed++ : undone++;
        EXPECT_TRUE(SumsHold(folder, ListOf(ok ? after : before)));
        if (!ok) {
            EXPECT_EQ(ReadTree(folder), all_before);
        }
        EXPECT_FALSE(fs::exists(temp.path / "outside"));
    }
    EXPECT_GT(installed, 20);
    EXPECT_GT(undone, 20);
}

TEST(InstallFiles, KeepsModesAndRefusesNamesThatItNeedsItself) {
    TempFolder temp;
    const fs::path source = temp.path / "source", folder = temp.path / "folder";
    write_file(source / "game", "1.1");
    write_file(source / "game.old", "x");
    fs::permissions(source / "game", fs::perms(0750));
    write_file(folder / "game/mine", "a folder in the way");
    Names lines;
    const LogLine log = [&](const std::string& line) { lines.push_back(line); };
    EXPECT_EQ(InstallFiles(source, folder, {"game", "game.old"}, log).status, InstallFilesStatus::BadUpdate);
    EXPECT_EQ(InstallFiles(source, folder, {}, log).status, InstallFilesStatus::Ok);
    EXPECT_EQ(InstallFiles(source, folder, {"game"}, log).status, InstallFilesStatus::Ok);
    EXPECT_EQ(fs::status(folder / "game").permissions(), fs::perms(0750));
    EXPECT_EQ(read_file(folder / "game.old/mine"), "a folder in the way");
    EXPECT_EQ(lines, (Names{"install: 0 files installed", "install: 1 files installed"}));
    write_file(source / "game", "1.2");
    disk_faults = {.no_links = true, .no_rights = true}; // as on exFAT
    EXPECT_EQ(InstallFiles(source, folder, {"game"}, {}).status, InstallFilesStatus::Ok);
    disk_faults = {};
    EXPECT_EQ(read_file(folder / "game"), "1.2");
}

TEST(InstallFiles, RetiresOnlyWhatThePlayerLeftAsItWas) {
    TempFolder folder;
    const Tree shipped = {
        {"Gone/deep/a", "a"}, {"changed", "c"}, {"listed", "l"}, {"saves/s", "s"}, {"missing", "m"}};
    for (const auto& [path, content] : shipped)
        if (path != "missing") folder.write(path, content);
    folder.write("changed", "C");
    FileList retired = ListOf(shipped);
    retired.Add({"gone/DEEP/a", 1, std::string(64, '0')}); // as an earlier version had it
    KeepList keep;
    keep.Add("Saves");
    Names lines;
    const Names removed = RetireFiles(folder.path, retired, ListOf({{"LISTED", ""}}), keep,
                                      [&](const std::string& line) { lines.push_back(line); });
    EXPECT_EQ(removed, Names{"Gone/deep/a"});
    EXPECT_EQ(lines, (Names{"retire: kept changed (changed)", "retire: removed Gone/deep/a"}));
    EXPECT_EQ(ReadTree(folder.path),
              (Tree{{"changed", "C"}, {"listed", "l"}, {"saves", "(folder)"}, {"saves/s", "s"}}));
}

TEST(InstallFiles, RepairsFromMatchingCopiesOnly) {
    TempFolder temp;
    const fs::path source = temp.path / "source", folder = temp.path / "folder";
    const FileList list = ListOf({{"Good", "good"}, {"bad", "bad"}});
    write_file(source / "Good", "good");
    write_file(source / "bad", "BAD");
    write_file(folder / "bad", "mine");
    const RepairResult result = RepairFiles(source, folder, list, {"good", "bad", "unknown"}, {});
    EXPECT_EQ(result.repaired, Names{"Good"});
    EXPECT_EQ(result.missing, (Names{"bad", "unknown"}));
    EXPECT_EQ(ReadTree(folder), (Tree{{"Good", "good"}, {"bad", "mine"}}));
    disk_faults = {.fails_at = 2}; // the copy's way to the disk
    const RepairResult failed = RepairFiles(source, folder, list, {"Good"}, {});
    disk_faults = {};
    EXPECT_EQ(failed.install.status, InstallFilesStatus::CannotWrite);
    EXPECT_TRUE(failed.repaired.empty());
}
