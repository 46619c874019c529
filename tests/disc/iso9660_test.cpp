// Folders as they lie on a disc, honest and hostile ones; whole discs made by xorriso are read in
// the e2e test.
#include "disc/iso9660.h"

#include "support/iso_builder.h"
#include "support/temp_folder.h"

#include <gtest/gtest.h>

struct IsoFiles : testing::Test {
    TempFolder folder;
    DiscImage image;
    std::string bytes = std::string(30 * USER_DATA_BYTES, '\0');

    // Opens a disc of 30 sectors whose root folder lies in sector 18.
    void open_disc(const std::string& root, u32 root_size, u32 root_lba = 18) {
        iso_put_volume(&bytes, "MY GAME", root_lba, root_size);
        bytes.replace(18 * USER_DATA_BYTES, root.size(), root);
        ASSERT_TRUE(disc_image_open(&image, folder.write("disc.iso", bytes)));
    }
    std::string names(const std::vector<IsoDirEntry>& listing) {
        std::string text;
        for (const IsoDirEntry& entry : listing) text += entry.name + (entry.directory ? "/ " : " ");
        return text;
    }
};

TEST_F(IsoFiles, FindsFilesInTheRootAndOneFolderDown) {
    std::string root = iso_record(std::string(1, '\0'), 18, 4096, true) + iso_record("\1", 18, 4096, true) +
                       iso_record("SYSTEM.CNF;1", 25, 5) + iso_record("DATA", 21, 0, true) +
                       iso_record(";1", 0, 0);
    root.resize(USER_DATA_BYTES); // the next record starts a new sector
    root += iso_record("LAST;1", 26, 3000);
    bytes.replace(21 * USER_DATA_BYTES, 44, iso_record("CAR.BIN;1", 27, 2));
    bytes.replace(25 * USER_DATA_BYTES, 5, "hello");
    open_disc(root, 4096);
    EXPECT_EQ(image.volume_id, "MYGAME");
    EXPECT_EQ(names(iso9660_list_directory(&image, "")), "SYSTEM.CNF DATA/  LAST ");
    EXPECT_EQ(names(iso9660_list_directory(&image, "data")), "CAR.BIN ");

    const struct {
        const char* path;
        u32 lba;
    } cases[] = {{"system.cnf", 25}, {"/SYSTEM.CNF", 25}, {"DATA\\car.bin", 27}, {"Data/CAR.BIN", 27},
                 {"LAST", 26},       {"CAR.BIN", 0},      {"SYSTEM.CNF;1", 0},   {"DATA/DATA/CAR.BIN", 0},
                 {"NONE/CAR.BIN", 0}};
    for (const auto& c : cases) {
        IsoDirEntry entry{};
        EXPECT_EQ(iso9660_find(&image, c.path, &entry), c.lba != 0) << c.path;
        EXPECT_EQ(entry.lba, c.lba) << c.path;
    }
    char text[4000] = {};
    EXPECT_EQ(iso9660_read_file(&image, "SYSTEM.CNF", text, 100), 5u);
    EXPECT_STREQ(text, "hello");
    EXPECT_EQ(iso9660_read_file(&image, "SYSTEM.CNF", text, 0), 0u);
    EXPECT_EQ(iso9660_read_file(&image, "LAST", text, 4000), 3000u);
}

TEST_F(IsoFiles, NothingTheDiscSaysLeadsOutsideIt) {
    std::string long_name = iso_record("NAME.BIN;1", 25, 10);
    long_name[32] = (char)200; // runs past its record
    open_disc(long_name + iso_record("HUGE", 29, 0xFFFFFFFF) + iso_record("FAR", 0xFFFFFFFF, 5000), 2048);
    EXPECT_EQ(names(iso9660_list_directory(&image, "")), "NAME.BIN HUGE FAR ");
    std::string buffer(10000, '\0');
    EXPECT_EQ(iso9660_read_file(&image, "HUGE", buffer.data(), 10000), 2048u) << "one sector is left";
    EXPECT_EQ(iso9660_read_file(&image, "FAR", buffer.data(), 10000), 0u);

    for (u32 size : {0u, 13u * USER_DATA_BYTES, 0xFFFFF801u, 0xFFFFFFFFu}) {
        open_disc("", size);
        EXPECT_EQ(names(iso9660_list_directory(&image, "")), "") << size;
    }
    open_disc("", 2048, 0xFFFFFFFF);
    EXPECT_EQ(names(iso9660_list_directory(&image, "")), "");
}

TEST_F(IsoFiles, ACutImageIsKnownByTheFileThatItEndsIn) {
    const struct {
        const char* name;
        u32 volume_sectors; // as the disc says
        u32 lba, sectors;   // of the one file, a folder down
        int cut;
    } cases[] = {
        {"whole", 30, 25, 5, 0},
        {"cut", 40, 25, 15, 1},
        {"cut behind the file", 40, 25, 5, 0},
        {"music as a file, in its own track", 40, 30, 10, 0},
        {"a file that only takes up room", 30, 25, 90000, 0},
        {"a file far outside", 40, 90000, 10, 0},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.name);
        const std::string file = iso_record("CAR.BIN;1", c.lba, c.sectors * USER_DATA_BYTES);
        bytes.replace(21 * USER_DATA_BYTES, file.size(), file);
        bytes.replace(16 * USER_DATA_BYTES + 80, 8, iso_number(c.volume_sectors));
        open_disc(iso_record(std::string(1, '\0'), 18, 2048, true) + iso_record("DATA", 21, 2048, true) +
                      iso_record("DATA2", 18, 2048, true), // leads back to the root
                  2048);
        EXPECT_EQ(iso9660_is_cut(&image), c.cut);
    }
}
