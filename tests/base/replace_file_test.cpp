/*
 * Tests that a file is replaced as a whole or not at all, and that reading gives the full content
 * or nothing. The new content first goes to a neighbour named after the process, such as
 * card.mcd.123.tmp, so the tests lay out such neighbours beforehand and look at what is left of
 * them.
 */
#include "base/file_content.h"
#include "base/replace_file.h"
#include "support/files.h"
#include "support/temp_folder.h"

#include <gtest/gtest.h>

#include <unistd.h>

namespace fs = std::filesystem;

TEST(ReplaceFile, LeavesTheNewOrTheOldFileAndNothingElse) {
    const TempFolder folder;
    const fs::path path = folder.path / "card.mcd";
    // Left by a process that has gone, being written by one that is there, and somebody else's.
    const std::string torn = "card.mcd.2000000000.tmp",
                      alive = "card.mcd." + std::to_string(getppid()) + ".tmp";
    // Only the first is removed. The parent process is alive, so its file stays, and the third has
    // more than a process number in its name.
    for (const std::string& name : {torn, alive, std::string("card.mcd.2000000000-05-01.tmp")})
        folder.write(name, "half");
    EXPECT_EQ(replace_file(path, "first"), "");
    EXPECT_FALSE(fs::exists(folder.path / torn));
    EXPECT_TRUE(fs::exists(folder.path / alive));

    EXPECT_EQ(replace_file(path, "second"), "");
    EXPECT_EQ(file_content(path), "second");
    // A folder with something in it can't be replaced by a file, and the failure must not leave a
    // temporary file either.
    fs::create_directories(folder.path / "taken/by a folder");
    EXPECT_NE(replace_file(folder.path / "taken", "third"), "");
    EXPECT_NE(replace_file(folder.path / "nowhere/card.mcd", "third"), "");
    EXPECT_EQ(std::distance(fs::directory_iterator(folder.path), {}), 4)
        << "the card, the folder and two that stay";
}

TEST(ReplaceFile, WritesNothingThroughALinkThatLiesInItsWay) {
    const TempFolder folder;
    folder.write("other", "of the player's");
    // The link has the very name this process uses for its temporary file; writing through it
    // would overwrite the other file.
    fs::create_symlink("other", folder.path / ("card.mcd." + std::to_string(getpid()) + ".tmp"));
    EXPECT_EQ(replace_file(folder.path / "card.mcd", "saved"), "");
    EXPECT_EQ(folder.read("card.mcd") + folder.read("other"), "savedof the player's");
}

TEST(FileContent, IsEmptyForWhatCannotBeReadToItsEnd) {
    const TempFolder folder;
    // The length is given because the first byte is 0, at which a plain literal would end.
    const std::string bytes("\0\r\n\xFF", 4);
    folder.write("whole", bytes);
    folder.write("empty", "");
    EXPECT_EQ(file_content(folder.path / "whole"), bytes);
    for (const fs::path& path : {folder.path / "empty", folder.path / "missing", folder.path,
                                 fs::path("/proc/self/mem")}) // which has no first byte
        EXPECT_EQ(file_content(path), "") << path;
}
