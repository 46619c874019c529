// How data files and cue sheets become one disc. Every stored sector says which file it is of and which one
// it is there, so a whole layout compares as one line of text.
#include "disc/disc_image.h"

#include "disc/cue_sheet.h"
#include "support/temp_folder.h"

#include <gtest/gtest.h>

#include <cstring>

struct DiscImages : testing::Test {
    TempFolder folder;
    DiscImage image;

    // `count` sectors marked NAME0, NAME1, ... where their user data starts.
    void write_sectors(const std::string& name, int count, bool raw = true) {
        std::string bytes;
        for (int i = 0; i < count; i++) {
            std::string sector(raw ? SECTOR_BYTES : USER_DATA_BYTES, '\0');
            sector.replace(raw ? 24 : 0, 4, (name.substr(0, 1) + std::to_string(i) + "    ").substr(0, 4));
            bytes += sector;
        }
        folder.write(name, bytes);
    }

    // "a0 a1 - - b0": the marks in LBA order, runs shortened to "a0..a9" and "-*150".
    std::string layout() {
        std::string text;
        u32 gap = 0;
        auto end_gap = [&] {
            if (gap) text += "-*" + std::to_string(gap) + " ";
            gap = 0;
        };
        for (u32 lba = 0; lba < disc_sector_count(&image); lba++) {
            u8 data[USER_DATA_BYTES], sector[SECTOR_BYTES];
            if (!disc_image_read_cooked(&image, lba, data)) return text + "unreadable";
            EXPECT_TRUE(!disc_image_read_raw(&image, lba, sector) || !memcmp(sector + 24, data, sizeof data));
            if (!data[0]) {
                gap++;
                continue;
            }
            end_gap();
            text += std::string((char*)data, 4).substr(0, std::string((char*)data, 4).find(' ')) + " ";
        }
        end_gap();
        return text;
    }

    std::string track_list() {
        std::string text;
        for (const DiscTrack& track : image.tracks)
            text += std::to_string(track.number) + (track.audio ? "a " : "d ") +
                    std::to_string(track.pregap_lba) + "/" + std::to_string(track.index1_lba) + " ";
        return text;
    }
};

TEST_F(DiscImages, CueSheetLayouts) {
    write_sectors("a", 4);
    write_sectors("b", 5);
    write_sectors("c", 3, false);
    write_sectors("d", 5);
    std::filesystem::resize_file(folder.path / "d", 5 * SECTOR_BYTES - 100);
    folder.write("nothing", "");
    const struct {
        const char *name, *sheet, *tracks, *layout;
    } cases[] = {
        {"two files, the second with its pregap inside",
         "FILE a BINARY\nTRACK 01 MODE2/2352\nINDEX 01 00:00:00\n"
         "FILE \"b\" BINARY\nTRACK 02 AUDIO\nINDEX 00 00:00:00\nINDEX 01 00:00:02\n",
         "1d 0/0 2a 4/6 ", "a0 a1 a2 a3 b0 b1 b2 b3 b4 "},
        {"a pregap that no file holds",
         "FILE a BINARY\r\nTRACK 01 MODE2/2352\r\nINDEX 01 00:00:00\r\n"
         "TRACK 02 AUDIO\r\nPREGAP 00:00:03\r\nINDEX 01 00:00:01\r\n",
         "1d 0/0 2a 1/4 ", "a0 -*3 a1 a2 a3 "},
        {"gaps after and before, in one file and over its end",
         "file b binary\n track 1 mode2/2352\n  index 1 0:0:0\n  postgap 0:0:2\n"
         " track 2 audio\n  pregap 0:0:1\n  index 0 0:0:2\n  index 1 0:0:3\n  postgap 0:0:4\nfile a binary\n",
         "1d 0/0 2a 4/6 ", "b0 b1 -*3 b2 b3 b4 -*4 a0 a1 a2 a3 "},
        {"2048-byte data beside whole audio sectors",
         "FILE c BINARY\nTRACK 01 MODE1/2048\nINDEX 01 00:00:00\nFILE a BINARY\nTRACK 02 AUDIO\nINDEX 01 00:00:00\n",
         "1d 0/0 2a 3/3 ", "c0 c1 c2 a0 a1 a2 a3 "},
        {"music that was cut in the middle of a sector",
         "FILE a BINARY\nTRACK 01 MODE2/2352\nINDEX 01 00:00:00\nFILE d BINARY\nTRACK 02 AUDIO\nINDEX 01 00:00:00\n"
         "FILE b BINARY\nTRACK 03 AUDIO\nINDEX 01 00:00:00\n",
         "1d 0/0 2a 4/4 3a 8/8 ", "a0 a1 a2 a3 d0 d1 d2 d3 b0 b1 b2 b3 b4 "},
        {"music of which nothing was copied",
         "FILE a BINARY\nTRACK 01 MODE2/2352\nINDEX 01 00:00:00\n"
         "FILE nothing BINARY\nTRACK 02 AUDIO\nINDEX 00 00:00:00\nINDEX 01 00:02:00\n"
         "FILE b BINARY\nTRACK 03 AUDIO\nINDEX 01 00:00:00\n",
         "1d 0/0 2a 4/154 3a 304/304 ", "a0 a1 a2 a3 -*300 b0 b1 b2 b3 b4 "},
        {"sectors before the first track, a title with FILE in it, a second INDEX 01",
         "\xEF\xBB\xBF"
         "FILE a BINARY\nTRACK 01 MODE2/2352\nTITLE \"Profile\"\nINDEX 01 00:00:01\nINDEX 01 00:00:02\n",
         "1d 1/1 ", "a0 a1 a2 a3 "},
        {"no track at all", "FILE a BINARY\n", "1d 0/0 ", "a0 a1 a2 a3 "},
    };
    for (const auto& c : cases) {
        ASSERT_TRUE(disc_image_open(&image, folder.write("disc.cue", c.sheet))) << c.name;
        EXPECT_EQ(track_list(), c.tracks) << c.name;
        EXPECT_EQ(layout(), c.layout) << c.name;
        u8 data[SECTOR_BYTES];
        EXPECT_FALSE(disc_image_read_cooked(&image, disc_sector_count(&image), data)) << c.name;
        EXPECT_FALSE(disc_image_read_raw(&image, disc_sector_count(&image), data)) << c.name;
    }
}

TEST_F(DiscImages, UnusableSheetsAreRefused) {
    write_sectors("a", 4);
    folder.write("empty", "");
    const std::string file = "FILE a BINARY\n", track = "TRACK 01 MODE2/2352\n";
    for (const std::string& sheet :
         {std::string(), "FILE a WAVE\n" + track + "INDEX 01 00:00:00\n", "FILE missing BINARY\n" + track,
          "FILE empty BINARY\n" + track + "INDEX 01 00:00:00\n", file + track + "INDEX 01 00:00:04\n",
          file + track + "INDEX 01 00:00:75\n", file + track + "INDEX 01 00:-1:00\n",
          file + track + "PREGAP 100:00:00\nINDEX 01 00:00:00\n",
          file + track + "INDEX 01 00:00:00\nPOSTGAP 99999999999:00:00\n",
          file + track + "INDEX 01 00:00:00\n" + std::string(1 << 20, '\n')}) {
        EXPECT_FALSE(disc_image_open(&image, folder.write("disc.cue", sheet))) << sheet.substr(0, 100);
        EXPECT_EQ(disc_sector_count(&image), 0u);
        EXPECT_TRUE(image.tracks.empty() && image.files.empty());
    }
    EXPECT_FALSE(disc_image_open(&image, folder.path / "nothing.cue"));
    EXPECT_FALSE(disc_image_open(&image, folder.path)) << "a folder";
    std::filesystem::create_directory(folder.path / "folder.cue");
    EXPECT_FALSE(disc_image_open(&image, folder.path / "folder.cue"));
}

// Without the mark at the start of a raw sector the length tells; that of one ISO in 147 fits both sizes.
TEST_F(DiscImages, SectorSizeOfASingleFile) {
    auto user_data_only = [](int sectors, const char* mark) {
        std::string bytes((size_t)sectors * USER_DATA_BYTES, 'x');
        return bytes.replace(16 * USER_DATA_BYTES + 1, 5, mark);
    };
    std::string with_sync = user_data_only(147, "CD001");
    with_sync.replace(0, 12, std::string("\0\xFF\xFF\xFF\xFF\xFF\xFF\xFF\xFF\xFF\xFF\0", 12));
    const struct {
        const char* name;
        std::string bytes;
        u32 sectors;
        int raw;
    } cases[] = {
        {"iso", user_data_only(146, "CD001"), 146, 0},
        {"iso whose length fits both", user_data_only(147, "CD001"), 147, 0},
        {"no volume there", user_data_only(147, "CD002"), 128, 1},
        {"a sync mark at the start", with_sync, 128, 1},
        {"the same, cut in the middle of its last sector", with_sync.substr(0, with_sync.size() - 1000), 127,
         1},
        {"the same, with a few bytes behind it", with_sync + "\r\n", 128, 1},
        {"neither", std::string(SECTOR_BYTES * 1000 + 100, 'x'), 1148, 0},
    };
    for (const auto& c : cases) {
        ASSERT_TRUE(disc_image_open(&image, folder.write("disc.img", c.bytes))) << c.name;
        u8 sector[SECTOR_BYTES];
        EXPECT_EQ(disc_sector_count(&image), c.sectors) << c.name;
        EXPECT_EQ(disc_image_read_raw(&image, 0, sector), c.raw) << c.name;
        EXPECT_TRUE(disc_image_read_cooked(&image, c.sectors - 1, sector)) << c.name;
        EXPECT_EQ(track_list(), "1d 0/0 ");
    }
}

TEST_F(DiscImages, Mode1SectorsHoldTheirDataEarlier) {
    std::string sector("\0\xFF\xFF\xFF\xFF\xFF\xFF\xFF\xFF\xFF\xFF\0\0\2\0\1", 16);
    sector += "user data";
    sector.resize(SECTOR_BYTES);
    ASSERT_TRUE(disc_image_open(&image, folder.write("disc.bin", sector)));
    u8 data[USER_DATA_BYTES];
    ASSERT_TRUE(disc_image_read_cooked(&image, 0, data));
    EXPECT_STREQ((char*)data, "user data");
}

TEST_F(DiscImages, SubchannelQ) {
    write_sectors("a", 200);
    ASSERT_TRUE(disc_image_open(
        &image, folder.write("disc.cue", "FILE a BINARY\nTRACK 01 MODE2/2352\nINDEX 01 00:00:00\n"
                                         "TRACK 02 AUDIO\nPREGAP 00:02:00\nINDEX 01 00:01:00\n")));
    const struct {
        u32 lba;
        u8 expected[10];
    } cases[] = {
        {0, {0x41, 1, 1, 0, 0, 0, 0, 2, 0, 0}},
        {224, {0x41, 1, 1, 0, 2, 0x74, 0, 4, 0x74, 0}}, // the pregap still counts as track 1
        {225, {0x01, 2, 1, 0, 0, 0, 0, 5, 0, 0}},
    };
    u8 q[SUBQ_BYTES];
    for (const auto& c : cases) {
        ASSERT_TRUE(disc_image_subq(&image, c.lba, q));
        EXPECT_EQ(std::string((char*)q, 10), std::string((char*)c.expected, 10)) << c.lba;
    }
    disc_image_subq(&image, 0, q);
    EXPECT_EQ(q[10] | q[11] << 8, 0x2030);
}
