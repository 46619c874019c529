// One disc in every form that players have it in: all of them must show the same tracks, identity, files and
// sectors, and those that chdman takes apart again. What each form shows stands in report.txt.
#include "base/checksums.h"
#include "disc/disc_identity.h"
#include "disc/disc_image.h"
#include "disc/disc_selection.h"
#include "disc/iso9660.h"
#include "support/files.h"

#include <gtest/gtest.h>

#include <cstdlib>
#include <fstream>
#include <random>

namespace fs = std::filesystem;

// Builds two small test discs out of generated files, writes them in several formats and checks
// that the formats agree. The suite's setup makes the sources, sheets and images once in the
// folder out, and the tests share them and add more with chdman. examine boils an image down to a
// Form, and expect_equal holds a list of Forms against the first one and logs them. The tests
// depend on their order: the last one cuts up files.chd, which the one before it wrote.
static const fs::path out = OUT;

// The generator is static and starts from a fixed seed, so two calls give different bytes, but a
// run that makes the same calls in the same order gets the same files again. An added call changes
// the contents of all noise made after it.
static std::string noise(size_t length) {
    static std::mt19937 random(9);
    std::string bytes(length, '\0');
    for (char& byte : bytes) byte = (char)random();
    return bytes;
}

// The parentheses put a whole chain of commands under one redirection, so the output of all of
// them is appended to the file log in that folder. The result is the status from system, zero when
// the chain succeeded.
static int run(const std::string& command) {
    return system(("cd " + out.string() + " && (" + command + ") >>log 2>&1").c_str());
}

struct Form {
    std::string identity; // all forms of a disc agree in this
    std::string cooked;   // digest of the user data of all sectors
    std::string raw;      // digest of the whole sectors; empty when they are not stored
};

// Reads the disc twice over: disc_inspect gives the names and the fingerprint, then the opened
// image gives the tracks and sectors. When the image does not open, the Form goes back with empty
// digests, which cannot match those of a disc that was read.
static Form examine(const fs::path& path) {
    const DiscInspection disc = disc_inspect(path, "", 0, 0, 0, nullptr);
    EXPECT_TRUE(disc.toc_opened && disc.cd001_found) << path << disc.error;
    Form form{disc.volume_id + " " + disc.serial + " " + disc.region + " " +
                  disc.toc_fingerprint.substr(0, 16),
              {},
              {}};
    DiscImage image;
    // The path is resolved first because a form may be only a part of the disc: full.2.bin is one
    // file of several, yet it has to show the whole disc.
    if (!disc_image_open(&image, disc_resolve_image_path(path).mount_path)) return form;
    for (const DiscTrack& track : image.tracks)
        form.identity += "\n  track " + std::to_string(track.number) + (track.audio ? " audio " : " data ") +
                         std::to_string(track.pregap_lba) + " " + std::to_string(track.index1_lba);
    // The end is part of the identity, so a form whose last track is shorter or longer differs
    // even when all track starts agree.
    form.identity += "\n  end " + std::to_string(disc_sector_count(&image));

    Sha256Context cooked, raw;
    sha256_init(&cooked);
    sha256_init(&raw);
    bool all_raw = true;
    for (u32 lba = 0; lba < disc_sector_count(&image); lba++) {
        u8 sector[SECTOR_BYTES];
        EXPECT_TRUE(disc_image_read_cooked(&image, lba, sector)) << path << lba;
        sha256_update(&cooked, sector, USER_DATA_BYTES);
        // The read stands before all_raw, so it is still tried after an earlier sector has failed.
        // One failure is enough to leave raw empty, and whatever the stale buffer added to the
        // digest is then thrown away.
        all_raw = disc_image_read_raw(&image, lba, sector) && all_raw;
        sha256_update(&raw, sector, SECTOR_BYTES);
    }
    u8 digest[32];
    sha256_final(&cooked, digest);
    form.cooked = sha256_text(digest).substr(0, 16);
    sha256_final(&raw, digest);
    if (all_raw) form.raw = sha256_text(digest).substr(0, 16);
    return form;
}

struct Discs : testing::Test {
    // Runs once before the first test of the suite. Clearing the folder matters because report.txt
    // and log are only ever appended to and would otherwise keep the lines of earlier runs.
    static void SetUpTestSuite() {
        fs::remove_all(out);
        fs::create_directories(out);
        write_file(out / "system.cnf", "BOOT = cdrom:\\SLES_987.65;1\r\nTCB = 4\r\n");
        write_file(out / "main.exe", noise(100000));
        // The odd length leaves the last sector partly filled: 1464 sectors of 2048 bytes hold
        // 2998272, and 1729 bytes remain. A reader that rounds file sizes to sectors would be
        // noticed.
        write_file(out / "tracks.bin", noise(3000001));
        std::string stream = noise(2336 * 40);
        // Each 2336-byte sector gets the same four bytes twice at its start. The text has exactly
        // eight characters and no zero among them, so replace keeps the length and later sectors
        // stay in place.
        for (size_t at = 0; at < stream.size(); at += 2336)
            stream.replace(at, 8, "\1\1\x64\1\1\1\x64\1"); // XA sound
        write_file(out / "song.xa", stream);
        write_file(out / "noise.pcm", noise(1000000));
        ASSERT_EQ(run("ffmpeg -y -f lavfi -i sine=440:duration=3:sample_rate=44100 -ac 2 sine.wav"), 0);

        const std::string here = out.string() + "/";
        const std::string files = "volume RACE\nfile SYSTEM.CNF " + here + "system.cnf\nfile MAIN.EXE " +
                                  here + "main.exe\nfile DATA/TRACKS.BIN " + here + "tracks.bin\n";
        write_file(out / "data.txt", files);
        write_file(out / "full.txt", files + "stream MUSIC/SONG.XA " + here + "song.xa\naudio 150 " + here +
                                         "sine.wav\naudio 0 " + here + "noise.pcm\n");
        const std::string disc_maker = DISC_MAKER;
        ASSERT_EQ(run(disc_maker + " full.txt full.cue && " + disc_maker + " full.txt single.cue --one-file"),
                  0);
        ASSERT_EQ(run(disc_maker + " data.txt data.cue && " + disc_maker + " data.txt plain.iso"), 0);
    }

    // Every form must equal the first; whole sectors only where they are stored.
    static void expect_equal(const std::vector<std::string>& names) {
        const Form first = examine(out / names[0]);
        std::ofstream report(out / "report.txt", std::ios::app);
        report << first.identity << "\n";
        for (const std::string& name : names) {
            const Form form = examine(out / name);
            EXPECT_EQ(form.identity, first.identity) << name;
            EXPECT_EQ(form.cooked, first.cooked) << name;
            EXPECT_TRUE(form.raw.empty() || form.raw == first.raw) << name;
            report << "  " << name << ": user data " << form.cooked << ", whole sectors "
                   << (form.raw.empty() ? "not stored" : form.raw) << "\n";
        }
    }
};

TEST_F(Discs, FullDiscInAllForms) {
    std::vector<std::string> forms = {"full.cue", "full.2.bin", "single.cue", "single.bin"};
    for (const std::string codec : {"none", "cdlz", "cdzl", "cdfl", "cdzs", "cdlz,cdzl,cdfl"}) {
        // Seven characters keep the names apart: the list of three codecs gives full-cdlz,cd.chd,
        // next to full-cdlz.chd for the single one.
        const std::string chd = "full-" + codec.substr(0, 7) + ".chd";
        if (run("chdman createcd -c " + codec + " -i full.cue -o " + chd) == 0)
            forms.push_back(chd);
        else
            EXPECT_EQ(codec, "cdzs") << "only newer ones write Zstandard";
    }
    expect_equal(forms);

    // The last form is normally the image with three codecs, so this takes the mixed one apart
    // again.
    ASSERT_EQ(run("chdman extractcd -i " + forms.back() + " -o extracted.cue -ob extracted.bin"), 0);
    // Comparing to true keeps a failure from printing both images into the test output.
    EXPECT_EQ(read_file(out / "extracted.bin") == read_file(out / "single.bin"), true);
    expect_equal({"full.cue", "extracted.cue"});
}

TEST_F(Discs, DataDiscInAllForms) {
    ASSERT_EQ(run("chdman createcd -i data.cue -o data.chd && chdman createcd -i plain.iso -o plain.chd"), 0);
    expect_equal({"data.cue", "data.bin", "data.chd", "plain.iso", "plain.chd"});
    // chdman leaves out the error correction codes that it can compute itself, and noise cannot be packed.
    EXPECT_LT(fs::file_size(out / "data.chd"), fs::file_size(out / "data.bin") / 2352 * 2080);

    // Both gaps exist only in the sheet: 10 sectors after the data and 2 seconds, or 150 sectors,
    // before the audio. Neither file holds them, so the reader has to supply them just as chdman
    // does.
    write_file(out / "mixed.cue",
               "FILE plain.iso BINARY\nTRACK 01 MODE1/2048\nINDEX 01 00:00:00\nPOSTGAP 00:00:10\n"
               "FILE full.2.bin BINARY\nTRACK 02 AUDIO\nPREGAP 00:02:00\nINDEX 01 00:00:00\n");
    ASSERT_EQ(run("chdman createcd -i mixed.cue -o mixed.chd"), 0);
    expect_equal({"mixed.cue", "mixed.chd"});
}

TEST_F(Discs, FilesEqualTheirSources) {
    ASSERT_EQ(run("chdman createcd -f -i full.cue -o files.chd"), 0);
    for (const char* name : {"full.cue", "files.chd", "data.cue", "plain.iso"}) {
        DiscImage image;
        ASSERT_TRUE(disc_image_open(&image, out / name));
        for (const auto& [path, source] : {std::pair{"SYSTEM.CNF", "system.cnf"},
                                           {"MAIN.EXE", "main.exe"},
                                           {"DATA/TRACKS.BIN", "tracks.bin"}}) {
            // The buffer must be larger than the longest source, 3000001 bytes. The second resize
            // then cuts it to the count that was read, so a wrong length fails the comparison too.
            std::string bytes(4000000, '\0');
            bytes.resize(iso9660_read_file(&image, path, bytes.data(), (u32)bytes.size()));
            EXPECT_EQ(bytes == read_file(out / source), true) << name << " " << path;
        }
    }
}

// Covers a CHD cut short, one of pure noise, an empty file, a sheet whose file is absent, a disc
// with no data track, a sheet without tracks, a folder and a path where nothing exists. The error
// must have more than 20 characters, so a bare code or an empty text does not pass.
TEST_F(Discs, BrokenImagesAreRefusedWithAReason) {
    write_file(out / "cut.chd", read_file(out / "files.chd").substr(0, 5000));
    write_file(out / "noise.chd", noise(100000));
    write_file(out / "empty.bin", "");
    write_file(out / "lost.cue", "FILE lost.bin BINARY\nTRACK 01 MODE2/2352\nINDEX 01 00:00:00\n");
    write_file(out / "music.cue", "FILE sine.wav WAVE\nTRACK 01 AUDIO\nINDEX 01 00:00:00\n");
    write_file(out / "nothing.cue", "REM no files\n");
    fs::create_directory(out / "folder.iso");
    std::ofstream report(out / "report.txt", std::ios::app);
    report << "refused\n";
    for (const char* name : {"cut.chd", "noise.chd", "empty.bin", "lost.cue", "music.cue", "nothing.cue",
                             "folder.iso", "none.bin"}) {
        const DiscInspection disc = disc_inspect(out / name, "", 0, 0, 0, nullptr);
        EXPECT_FALSE(disc.toc_opened) << name;
        EXPECT_GT(disc.error.size(), 20u) << name;
        report << "  " << name << ": " << disc.error << "\n";
    }
}
