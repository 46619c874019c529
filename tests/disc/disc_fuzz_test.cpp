// Damaged images of every kind for a second each: whatever opens must hold together, and nothing may crash or
// read outside its files. A failure names its seed, which repeats it.
#include "disc/chd_image.h"
#include "disc/disc_image.h"
#include "disc/disc_selection.h"
#include "disc/iso9660.h"

#include "support/iso_builder.h"
#include "support/temp_folder.h"

#include <gtest/gtest.h>

#include <chrono>
#include <cstring>
#include <random>

static std::string damage(std::string text, const std::vector<std::string>& words, std::mt19937& random) {
    for (u32 changes = random() % 6 + 1; changes && !text.empty(); changes--) {
        const size_t at = random() % text.size(), length = random() % 12;
        switch (random() % 4) {
        case 0: text[at] = (char)random(); break;
        case 1: text.replace(at, length, words[random() % words.size()]); break;
        case 2: text.insert(random() % text.size(), text.substr(at, length * 8)); break;
        case 3: text.erase(at, length); break;
        }
    }
    return text;
}

static void expect_sound(DiscImage* image) {
    u32 next = 0;
    for (const DiscSegment& segment : image->segments) {
        ASSERT_EQ(segment.first_lba, next);
        next += segment.count;
        if (segment.file_index >= 0) {
            ASSERT_LE((u64)segment.file_sector + segment.count,
                      image->files[segment.file_index].sector_count);
        }
    }
    const u32 sectors = disc_sector_count(image);
    ASSERT_TRUE(image->chd || next == sectors);
    ASSERT_FALSE(image->tracks.empty());
    u8 sector[SECTOR_BYTES];
    for (const DiscTrack& track : image->tracks) {
        ASSERT_LE(track.pregap_lba, track.index1_lba);
        ASSERT_LE(track.index1_lba, sectors);
    }
    for (u32 lba : {0u, sectors / 2, sectors - 1}) {
        ASSERT_TRUE(disc_image_read_cooked(image, lba, sector)) << lba;
        disc_image_read_raw(image, lba, sector);
        disc_image_subq(image, lba, sector);
    }
    ASSERT_FALSE(disc_image_read_cooked(image, sectors, sector));
    for (const IsoDirEntry& entry : iso9660_list_directory(image, "")) {
        iso9660_list_directory(image, entry.name);
        iso9660_read_file(image, entry.name, sector, sizeof sector);
    }
}

// Opens one damaged image after another for a second; `make` writes the image of a seed.
template <typename Make> static void open_damaged(Make&& make) {
    u32 seed = 0, opened = 0;
    const auto end = std::chrono::steady_clock::now() + std::chrono::seconds(1);
    for (; (std::chrono::steady_clock::now() < end || opened < 10) && seed < 50000; seed++) {
        SCOPED_TRACE(seed);
        std::mt19937 random(seed);
        DiscImage image;
        const std::filesystem::path path = make(random);
        disc_resolve_image_path(path);
        if (!disc_image_open(&image, path)) continue;
        opened++;
        expect_sound(&image);
        if (testing::Test::HasFailure()) return;
    }
    EXPECT_GE(opened, 10u) << "of " << seed;
}

TEST(DamagedDiscs, CueSheets) {
    TempFolder folder;
    folder.write("a.bin", std::string(300 * SECTOR_BYTES, 'a'));
    folder.write("b.bin", std::string(200 * SECTOR_BYTES, 'b'));
    const std::string sheet =
        "FILE \"a.bin\" BINARY\r\n  TRACK 01 MODE2/2352\r\n    INDEX 01 00:00:00\r\n"
        "  TRACK 02 AUDIO\r\n    PREGAP 00:02:00\r\n    INDEX 01 00:02:00\r\n    POSTGAP 00:01:00\r\n"
        "FILE b.bin BINARY\n  TRACK 03 AUDIO\n    INDEX 00 00:00:00\n    INDEX 01 00:01:50\n";
    const std::vector<std::string> words = {"FILE",
                                            "TRACK",
                                            "INDEX 00",
                                            "INDEX 01",
                                            "POSTGAP",
                                            "PREGAP",
                                            "\"",
                                            "\n",
                                            ":",
                                            "99",
                                            "-1",
                                            "4294967297",
                                            "99999999999999999999",
                                            "00:00:00",
                                            "AUDIO",
                                            "BINARY",
                                            "../",
                                            "/"};
    open_damaged(
        [&](std::mt19937& random) { return folder.write("disc.cue", damage(sheet, words, random)); });
}

TEST(DamagedDiscs, Folders) {
    TempFolder folder;
    const std::string root = iso_record(std::string(1, '\0'), 18, 2048, true) +
                             iso_record("DATA", 19, 2048, true) + iso_record("SYSTEM.CNF;1", 20, 3000);
    const std::vector<std::string> words = {
        "\xFF\xFF\xFF\xFF", std::string(4, '\0'), "\x22", "\x01", "\xFF", ";", std::string(1, '\0')};
    open_damaged([&](std::mt19937& random) {
        std::string bytes(24 * USER_DATA_BYTES, '\0');
        iso_put_volume(&bytes, "DISC", 18 + random() % 8,
                       random() % 4 ? 2048 * (random() % 5) : (u32)random());
        for (u32 lba : {18u, 19u}) {
            const std::string damaged = damage(root, words, random).substr(0, USER_DATA_BYTES);
            bytes.replace(lba * USER_DATA_BYTES, damaged.size(), damaged);
        }
        return folder.write("disc.iso", bytes);
    });
}

TEST(DamagedDiscs, ChdTrackLists) {
    TempFolder folder;
    folder.write("a.bin", std::string(30 * SECTOR_BYTES, 'a'));
    folder.write(
        "a.cue",
        "FILE a.bin BINARY\nTRACK 01 MODE2/2352\nINDEX 01 00:00:00\nPOSTGAP 00:00:03\n"
        "TRACK 02 AUDIO\nINDEX 00 00:00:10\nINDEX 01 00:00:15\nTRACK 03 AUDIO\nPREGAP 00:00:02\nINDEX 01 00:00:20\n");
    const std::string path = folder.path;
    ASSERT_EQ(
        system(("chdman createcd -c none -i " + path + "/a.cue -o " + path + "/a.chd >" + path + "/log 2>&1")
                   .c_str()),
        0);
    const std::string chd = folder.read("a.chd");
    const std::vector<std::string> words = {":0", ":1",    ":2",    ":-1",       ":99999999", ":4294967295",
                                            "V",  "AUDIO", "MODE1", "MODE2_RAW", " "};
    open_damaged([&](std::mt19937& random) {
        std::string bytes = chd;
        for (size_t at = chd.find("TRACK:"); at != chd.npos; at = chd.find("TRACK:", at + 1)) {
            const size_t length = strlen(&chd[at]);
            if (random() % 2)
                bytes.replace(at, length,
                              (damage(chd.substr(at, length), words, random) + std::string(length, ' '))
                                  .substr(0, length));
        }
        return folder.write("disc.chd", bytes);
    });
}
