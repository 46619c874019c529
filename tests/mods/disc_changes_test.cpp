// Sectors as the game reads them with mods, against an image that a script has patched.
#include "base/checksums.h"
#include "mods/disc_changes.h"
#include "support/small_disc.h"
#include "support/temp_folder.h"

#include <fmt/format.h>
#include <gtest/gtest.h>

#include <cstring>
#include <random>

static const char PATCH[] = R"(
import sys
image, changes = sys.argv[1:]
disc = bytearray(open(image, 'rb').read())
for line in open(changes):
    target, offset, data = line.split()
    for at, byte in enumerate(bytes.fromhex(data), int(offset)):
        disc[at if target == 'raw' else at // 2048 * 2352 + 24 + at % 2048] = byte
open(image, 'wb').write(disc)
)";

struct Disc : testing::Test {
    static constexpr u32 SECTORS = 40, MOVIE = 30, MUSIC = 31;
    TempFolder folder;
    std::string track;
    std::filesystem::path path;
    ModPlan plan;

    void SetUp() override {
        std::mt19937 random(5);
        track = small_disc_track("GAME.EXE", SECTORS);
        for (u32 lba = 20; lba < SECTORS; lba++)
            for (u32 at = lba == MUSIC ? 0 : 24; at < SECTOR_BYTES; at++)
                track[lba * SECTOR_BYTES + at] = (char)random();
        for (const u32 submode : {18, 22}) track[MOVIE * SECTOR_BYTES + submode] = 0x24;
        path = folder.write("disc.bin", track);
        plan.digest = "PLAN";
    }
    void TearDown() override { take_disc_changes({}); }

    std::vector<u8> stock(ModPatchTarget target, u64 offset, size_t size) const {
        std::vector<u8> bytes;
        for (u64 at = offset; at < offset + size; at++)
            bytes.push_back(
                (u8)track[target == ModPatchTarget::disc_raw ? at
                                                             : at / 2048 * SECTOR_BYTES + 24 + at % 2048]);
        return bytes;
    }
    ModPlanWrite& write(ModPatchTarget target, u64 offset, size_t size, u8 change = 0xFF) {
        ModPlanWrite write{target, (i64)offset, stock(target, offset, size), {}, {}, "p", "f"};
        write.replacement = write.expected;
        for (u8& byte : write.replacement) byte ^= change;
        return plan.writes.emplace_back(std::move(write));
    }
    std::string rejection() {
        testing::internal::CaptureStderr();
        const bool fits = disc_guards_hold(plan, sort_disc_changes(plan, path));
        const std::string line = testing::internal::GetCapturedStderr();
        EXPECT_EQ(fits, line.empty());
        return line;
    }
};

TEST_F(Disc, reads_like_an_image_that_was_patched) {
    std::mt19937 random(7);
    const auto raw = ModPatchTarget::disc_raw, user = ModPatchTarget::disc_user;
    for (u32 i = 0; i < 12; i++) {
        write(raw, (20 + i / 3) * SECTOR_BYTES + random() % 2000, 1 + random() % 340, (u8)(random() | 1));
        write(user, (25 + i / 3) * 2048 + random() % 1700, 1 + random() % 340, (u8)(random() | 1));
    }
    write(raw, MOVIE * SECTOR_BYTES + 2000, 1000); // on into the music
    write(user, 33 * 2048 - 5, 2060); // the end of one sector, all of the next, the start of a third
    ModPlanWrite& sparse = write(user, 36 * 2048 - 8, 16);
    sparse.replacement.clear();
    sparse.fields = {{1, {1, 2, 3}}, {6, {4, 5, 6, 7}}};
    plan.disc_overlays = {{raw, 37 * SECTOR_BYTES + 100, std::vector<u8>(3000, 0x5A), "", "", "p", "f"},
                          {user, 35 * 2048 + 9, std::vector<u8>(20, 0xA5), "", "", "p", "f"}};

    std::string changes;
    const auto note = [&](ModPatchTarget target, u64 offset, const std::vector<u8>& bytes) {
        changes += fmt::format("{} {} ", target == raw ? "raw" : "user", offset);
        for (const u8 byte : bytes) changes += fmt::format("{:02x}", byte);
        changes += "\n";
    };
    for (const ModPlanWrite& write : plan.writes) {
        if (write.fields.empty()) note(write.target, (u64)write.address, write.replacement);
        for (const ModPlanField& field : write.fields)
            note(write.target, (u64)write.address + field.offset, field.bytes);
    }
    for (const ModPlanDiscOverlay& overlay : plan.disc_overlays)
        note(overlay.target, overlay.offset, overlay.payload);
    folder.write("patched.bin", track);
    folder.write("patch.py", PATCH);
    folder.write("changes", changes);
    ASSERT_EQ(
        system(fmt::format("cd {} && python3 patch.py patched.bin changes", folder.path.string()).c_str()),
        0);

    EXPECT_EQ(rejection(), "");
    EXPECT_EQ(find_clash(sort_disc_changes(plan, path)), "");
    take_disc_changes(sort_disc_changes(plan, path));
    DiscImage disc, patched;
    ASSERT_TRUE(disc_image_open(&disc, path) && disc_image_open(&patched, folder.path / "patched.bin"));
    for (u32 lba = 0; lba < SECTORS; lba++) {
        u8 got[SECTOR_BYTES], expected[SECTOR_BYTES];
        ASSERT_TRUE(disc_read_sector_raw(&disc, lba, got, sizeof got) &&
                    disc_image_read_raw(&patched, lba, expected));
        EXPECT_EQ(memcmp(got, expected, SECTOR_BYTES), 0) << lba;
        ASSERT_TRUE(disc_read_sector(&disc, lba, got) && disc_image_read_cooked(&patched, lba, expected));
        EXPECT_EQ(memcmp(got, expected, USER_DATA_BYTES), 0) << lba;
        ASSERT_TRUE(disc_read_sector_raw(&patched, lba, got, sizeof got) &&
                    disc_image_read_raw(&patched, lba, expected));
        EXPECT_EQ(memcmp(got, expected, SECTOR_BYTES), 0) << "another disc changes too";
    }
    EXPECT_EQ(read_file(path), track);
}

TEST_F(Disc, is_compared_before_anything_changes) {
    const auto raw = ModPatchTarget::disc_raw, user = ModPatchTarget::disc_user;
    write(user, 25 * 2048, 8);
    EXPECT_EQ(rejection(), "");
    const struct {
        ModPatchTarget target;
        u64 offset;
        u32 size, wrong;
        const char* place;
    } cases[] = {{raw, 21 * SECTOR_BYTES + 7, 9, 3, "21+10"},
                 {user, 27 * 2048 - 4, 8, 3, "26+2047"},
                 {user, 27 * 2048 - 4, 8, 4, "27+0"},
                 {user, MOVIE * 2048, 4, 0, "30+0"}, // has no such data
                 {raw, SECTORS * SECTOR_BYTES, 0, 0, "40+0"}};
    for (const auto& c : cases) {
        ModPlanWrite& last = write(c.target, c.offset, c.size);
        if (c.size)
            last.expected[c.wrong] ^= 1;
        else
            last.expected = last.replacement = {1}; // past the end
        const std::string place = c.place;
        EXPECT_EQ(
            rejection(),
            fmt::format(
                "vantrel: disc mod plan PLAN rejected at LBA {} (expected-byte guard failed; booting unmodified)\n"
                "vantrel: all mods are off: p/f expects other bytes at sector {} of the disc than this game has\n",
                place, place.substr(0, 2)));
        plan.writes.pop_back();
    }
}

TEST_F(Disc, cannot_become_two_things_at_one_place) {
    write(ModPatchTarget::disc_user, 25 * 2048 + 10, 4, 1);
    ModPlanWrite& other = write(ModPatchTarget::disc_raw, 25 * SECTOR_BYTES + 24 + 12, 4, 1);
    other.package_id = "q";
    EXPECT_EQ(find_clash(sort_disc_changes(plan, path)), "");
    other.replacement[1] ^= 1;
    EXPECT_EQ(find_clash(sort_disc_changes(plan, path)),
              fmt::format("p/f collides at disc_raw:0x{:x} with q/f", 25 * SECTOR_BYTES + 24 + 13));
}

TEST_F(Disc, overlays_say_what_they_may_cover) {
    const std::string expected =
        track.substr(25 * SECTOR_BYTES + 24 + 2040, 8) + track.substr(26 * SECTOR_BYTES + 24, 8);
    u8 digest[32];
    sha256((const u8*)expected.data(), expected.size(), digest);
    const auto fits = [&](ModPatchTarget target, u64 offset, const std::string& wanted,
                          const std::filesystem::path& disc) {
        plan.disc_overlays = {{target, offset, std::vector<u8>(16), "", wanted, "p", "f"}};
        std::string error;
        const bool fitting = stock_overlays_fit(plan, disc, error);
        EXPECT_EQ(fitting, error.empty());
        return error;
    };
    const auto user = ModPatchTarget::disc_user;
    EXPECT_EQ(fits(user, 26 * 2048 - 8, sha256_text(digest), path), "");
    EXPECT_EQ(fits(user, 26 * 2048 - 9, sha256_text(digest), path),
              "p/f: stock overlay range checksum failed");
    EXPECT_EQ(fits(user, SECTORS * 2048 - 15, "x", path), "overlay expected range exceeds stock image");
    EXPECT_EQ(fits(user, MOVIE * 2048, "x", path), "cannot read stock image overlay range");
    EXPECT_EQ(fits(user, 0, "x", folder.path / "no.bin"),
              "cannot open stock image range: " + (folder.path / "no.bin").string());
    const auto iso = folder.write("disc.iso", small_disc_data("GAME.EXE"));
    EXPECT_EQ(fits(ModPatchTarget::disc_raw, 0, "x", iso), "cannot read stock image overlay range");
}
