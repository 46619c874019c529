/*
 * Tests who can write to the program's folders, on real files in a temporary folder. claim_folder
 * creates a folder or takes over an existing one and withdraws the others' right to write; it
 * refuses one that is_somebody_elses finds to be in foreign hands.
 */
#include "base/own_files.h"
#include "support/temp_folder.h"

#include <gtest/gtest.h>

#include <unistd.h>

namespace fs = std::filesystem;

static unsigned rights(const fs::path& path) { return (unsigned)fs::status(path).permissions(); }

TEST(OwnFiles, AFolderForThemIsClosedToOthers) {
    const TempFolder folder;
    const fs::path cache = folder.path / "cache";
    ASSERT_TRUE(claim_folder(cache));
    // Octal 022 is the right to write of the group and of all others.
    EXPECT_EQ(rights(cache) & 022, 0u);
    fs::permissions(cache, fs::perms::all); // as a folder may be that several play in
    ASSERT_TRUE(claim_folder(cache));
    EXPECT_EQ(rights(cache) & 022, 0u);
}

TEST(OwnFiles, AreThePlayersAndTheSystems) {
    if (geteuid() != 0) GTEST_SKIP() << "only root can give files away";
    const TempFolder folder;
    const fs::path cache = folder.path / "cache", link = folder.path / "link";
    fs::create_directory(cache);
    fs::create_directory_symlink(cache, link);
    EXPECT_FALSE(is_somebody_elses(cache) || is_somebody_elses(link) || is_somebody_elses("/nowhere"));
    // lchown changes the link itself, chown what it leads to; the link must count as foreign in
    // either case.
    ASSERT_EQ(lchown(link.c_str(), 1234, 1234), 0);
    EXPECT_TRUE(is_somebody_elses(link)) << "it could lead elsewhere in a moment";
    ASSERT_EQ(lchown(link.c_str(), 0, 0) + chown(cache.c_str(), 1234, 1234), 0);
    EXPECT_TRUE(is_somebody_elses(cache) && is_somebody_elses(link));
    EXPECT_FALSE(claim_folder(cache));
}
