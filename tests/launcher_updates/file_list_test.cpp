#include "updates/file_list.h"

#include "base/letter_case.h"
#include "support/temp_folder.h"

#include <algorithm>
#include <ctime>
#include <gtest/gtest.h>
#include <random>
#include <sys/stat.h>

using namespace cvf;

static const std::string digest(64, 'a');

TEST(FileList, TakesWhatIsWellFormedAndNamesTheFirstFault) {
    const std::string upper(64, 'A'), form = "not \"<sha256> <size> <path>\"";
    const std::string long_path(1025, 'p');
    const struct {
        std::string text, error, version, path;
        uint64_t size = 0;
    } cases[] = {
        {"", "", "", ""},
        {"\xEF\xBB\xBF# made by hand\r\n\r\n\nversion 1.0\r\n", "", "1.0", ""},
        {"version 1\nversion 1.1 beta\n", "", "1.1 beta", ""},
        {"version 1\nversion ", "", "", ""},
        {upper + " 000 Data/a file \r\n", "", "", "Data/a file ", 0},
        {digest + " 999999999999999 \xC3\xA9", "", "", "\xC3\xA9", 999999999999999},
        {"\n#\r\n\r\nversion", "line 4: " + form, "", ""},
        {"Version 1.0 beta", "line 1: not a sha256", "", ""},
        {"# 1\n\xEF\xBB\xBF#", "line 2: " + form, "", ""},
        {digest + " 1", "line 1: " + form, "", ""},
        {digest + " 1 ", "line 1: unsafe path ", "", ""},
        {digest.substr(1) + " x ..", "line 1: not a sha256", "", ""},
        {digest + "a 1 a", "line 1: not a sha256", "", ""},
        {digest.substr(1) + "g 1 a", "line 1: not a sha256", "", ""},
        {digest + "  1 a", "line 1: not a size", "", ""},
        {digest + " 1000000000000000 a", "line 1: not a size", "", ""},
        {digest + " -1 a", "line 1: not a size", "", ""},
        {digest + " 1 /a", "line 1: unsafe path /a", "", ""},
        {digest + " 1 a//b", "line 1: unsafe path a//b", "", ""},
        {digest + " 1 a/", "line 1: unsafe path a/", "", ""},
        {digest + " 1 ./a", "line 1: unsafe path ./a", "", ""},
        {digest + " 1 a/../../b", "line 1: unsafe path a/../../b", "", ""},
        {digest + " 1 c:a", "line 1: unsafe path c:a", "", ""},
        {digest + " 1 a\\b", "line 1: unsafe path a\\b", "", ""},
        {digest + " 1 a\tb", "line 1: unsafe path a\tb", "", ""},
        {digest + " 1 " + long_path, "line 1: unsafe path " + long_path, "", ""},
    };
    for (const auto& each : cases) {
        SCOPED_TRACE(each.text);
        std::string error;
        const auto list = ParseFileList(each.text, &error);
        EXPECT_EQ(error, each.error);
        ASSERT_EQ(list.has_value(), each.error.empty());
        if (!list) continue;
        EXPECT_EQ(list->version, each.version);
        ASSERT_EQ(list->Entries().size(), each.path.empty() ? 0u : 1u);
        if (each.path.empty()) continue;
        EXPECT_EQ(list->Entries()[0].path, each.path);
        EXPECT_EQ(list->Entries()[0].size, each.size);
        EXPECT_EQ(list->Entries()[0].sha256, digest);
    }
}

// Whatever bytes come: each accepted path stays in the folder.
TEST(FileList, SurvivesDamagedLists) {
    std::mt19937 random(1);
    const std::string good = "version 1.0\r\n" + digest + " 12 data/a b\n" + digest + " 3 ../x\n# end\n";
    const std::string bytes = std::string("\n\r #/.\\:0a\xEF\xBB\xBF", 13) + '\0';
    int accepted = 0;
    for (int round = 0; round < 50000; round++) {
        std::string text = good;
        for (int change = 0; change < 4; change++) {
            const size_t place = random() % text.size();
            if (random() % 3)
                text[place] = bytes[random() % bytes.size()];
            else
                text.erase(place, random() % 70);
            if (text.empty()) text = " ";
        }
        const auto list = ParseFileList(text);
        if (!list) continue;
        accepted += !list->Entries().empty();
        for (const FileListEntry& entry : list->Entries()) {
            const auto path = ("/folder" / std::filesystem::path(entry.path)).lexically_normal().string();
            ASSERT_TRUE(path.starts_with("/folder/") && path.size() > 8) << text;
            ASSERT_EQ(list->Find(ascii_lower(entry.path))->sha256.size(), 64u);
        }
    }
    EXPECT_GT(accepted, 100);
}

// Lists of 10,000 files together, so that all lie as far from the processor.
static double SecondsToFindAll(int files_of_a_list) {
    std::vector<FileList> lists((size_t)(10000 / files_of_a_list));
    for (FileList& list : lists)
        for (int i = 0; i < files_of_a_list; i++)
            list.Add({"Data/File" + std::to_string(i) + ".BIN", (uint64_t)i, digest});
    const clock_t begin = clock();
    for (int round = 0; round < 10; round++)
        for (const FileList& list : lists)
            for (int i = 0; i < files_of_a_list; i++)
                if (list.Find("data/file" + std::to_string(i) + ".bin")->size != (uint64_t)i) return -1;
    return (double)(clock() - begin) / CLOCKS_PER_SEC / (double)lists.size();
}

TEST(FileList, FindsAmongManyFilesAsFastAsAmongFew) {
    double few = 1e9, many = 1e9; // the best of some, as other programs run beside this one
    for (int i = 0; i < 7; i++) {
        few = std::min(few, SecondsToFindAll(1000));
        many = std::min(many, SecondsToFindAll(10000));
    }
    RecordProperty("ratio", std::to_string(many / few));
    EXPECT_GT(few, 0);
    // With ten times the files a search from the start would take a hundred times as long.
    EXPECT_LT(many, 40 * few);
}

TEST(FileList, KeepsThePlayersPaths) {
    TempFolder folder;
    const std::string root = folder.path.string();
    std::filesystem::create_directory(folder.path / "game");
    std::filesystem::create_directory_symlink("game", folder.path / "link");
    KeepList keep = MakeKeepList({".\\Saves\\", "./", "/", root + "/game", root + "/game/Cards",
                                  root + "/game/..mine", root + "/outside", root + "/game/../data"},
                                 folder.path / "link");
    const struct {
        const char* path;
        bool covered;
    } cases[] = {{"saves", true},
                 {"SAVES/card1.mcd", true},
                 {"saves2/card1.mcd", false},
                 {"cards/a", true},
                 {"..mine", true},
                 {"outside", false},
                 {"data", false},
                 {"a", false}};
    for (const auto& each : cases) EXPECT_EQ(keep.Covers(each.path), each.covered) << each.path;
}

TEST(FileList, ReportsWhatDiffersInTheFolder) {
    TempFolder folder;
    const std::string abc = "ba7816bf8f01cfea414140de5dae2223b00361a396177a9cb410ff61f20015ad"; // of "abc"
    for (const char* name : {"same", "long"}) folder.write(name, "abc");
    folder.write("other", "abd");
    folder.write("folder/x", "");
    FileList list;
    for (const char* name : {"same", "other", "folder", "missing", "Saves/missing"}) list.Add({name, 3, abc});
    list.Add({"long", 4, abc});
    KeepList keep;
    keep.Add("saves");
    using Names = std::vector<std::string>;
    EXPECT_EQ(ChangedFiles(folder.path, list, keep), (Names{"other", "folder", "missing", "long"}));
    EXPECT_EQ(ChangedFiles(folder.path, list, keep, 2), (Names{"folder", "missing", "long"}));
    std::string error;
    EXPECT_FALSE(ReadFileList(folder.path / "folder", &error));
    EXPECT_EQ(error, "cannot read");
    mkfifo((folder.path / "pipe").c_str(), 0600); // nobody writes into it
    EXPECT_FALSE(ReadFileList(folder.path / "pipe"));
}
