#include "base/replace_file.h"
#include "support/files.h"
#include "support/temp_folder.h"

#include <gtest/gtest.h>

namespace fs = std::filesystem;

TEST(ReplaceFile, LeavesTheNewOrTheOldFileAndNothingElse) {
    const TempFolder folder;
    const fs::path path = folder.path / "card.mcd";
    const struct {
        const char* name;
        int hours_old;
        bool stays;
    } others[] = {{"card.mcd.123.tmp", 2, false},
                  {"other.77.tmp", 2, false},
                  {"card.mcd.124.tmp", 0, true},
                  {"notes.tmp", 2, true}};
    for (const auto& other : others) {
        const fs::path file = folder.write(other.name, "torn");
        fs::last_write_time(file, fs::file_time_type::clock::now() - std::chrono::hours(other.hours_old));
    }
    EXPECT_EQ(replace_file(path, "first"), "");
    for (const auto& other : others)
        EXPECT_EQ(fs::exists(folder.path / other.name), other.stays) << other.name;

    EXPECT_EQ(replace_file(path, "second"), "");
    EXPECT_EQ(read_file(path), "second");
    fs::create_directories(folder.path / "taken/by a folder");
    EXPECT_NE(replace_file(folder.path / "taken", "third"), "");
    EXPECT_NE(replace_file(folder.path / "nowhere/card.mcd", "third"), "");
    EXPECT_EQ(std::distance(fs::directory_iterator(folder.path), {}), 4)
        << "the card, the folder and two that stay";
}
