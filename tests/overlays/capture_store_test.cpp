// What is written of code that ran interpreted: always whole, whatever happens on the way.
#include "board/guest_memory.h"
#include "overlays/capture_store.h"
#include "processor/dispatch.h"
#include "processor/interpreter.h"
#include "processor/recompiled/code_guards.h"
#include "states/state_file.h"
#include "support/bare_machine.h"
#include "support/json.h"
#include "support/temp_folder.h"

#include <algorithm>
#include <csignal>
#include <cstring>
#include <gtest/gtest.h>
#include <random>
#include <sys/resource.h>
#include <sys/wait.h>
#include <unistd.h>

namespace fs = std::filesystem;

static void run_word(u32 physical, bool entered = false) {
    executed_word_bitmap[physical >> 7] |= 1u << (physical >> 2 & 31);
    executed_page_bitmap[physical >> 17] |= 1u << (physical >> 12 & 31);
    if (!entered) return;
    dispatch_entry_bitmap[physical >> 7] |= 1u << (physical >> 2 & 31);
    dispatch_entry_segment_bitmaps[1][physical >> 7] |= 1u << (physical >> 2 & 31);
}

struct CaptureStore : testing::Test {
    TempFolder folder;
    fs::path store = folder.path / "captures.json";

    void SetUp() override {
        bare_machine_power_on();
        overlay_region_floor = 0x98000;
        memset(executed_word_bitmap, 0, sizeof executed_word_bitmap);
        memset(dispatch_entry_bitmap, 0, sizeof dispatch_entry_bitmap);
        ASSERT_TRUE(overlay_capture_set_path(store));
    }
    static u64 write(u32 start = 0, u32 end = ~0u) {
        return overlay_capture_write_snapshot(overlay_capture_take_snapshot(start, end, false), "test");
    }
    size_t history() const {
        const fs::path place = store.string() + ".d";
        return fs::exists(place) ? (size_t)std::distance(fs::directory_iterator(place), {}) : 0;
    }
};

TEST_F(CaptureStore, RecordsOfPagesThatRan) {
    memcpy(guest_ram + 0x9F000, "\1\2\3\4", 4);
    run_word(0x9F000, true);
    run_word(0x9FFFC);
    run_word(0x97000); // the game's own text ends behind it
    run_word(0x98000);
    run_word(guest_ram_size - 4);
    ASSERT_NE(write(), 0u);
    EXPECT_TRUE(json_file_holds(
        store, "[r['load_addr'] for r in d] == ['0x80097000', '0x80098000', '0x8009F000', '0x801FF000']"));
    EXPECT_TRUE(json_file_holds(store, "[r['size'] for r in d] == [4100, 4100, 4100, 4096]"));
    EXPECT_TRUE(json_file_holds(
        store, "d[2]['executed_pcs'] == ['0x8009F000', '0x8009FFFC'] and d[2]['seeds'] == ['0x8009F000']"));
    EXPECT_TRUE(json_file_holds(
        store, "d[2]['dispatch_entry_segments'] == {'kuseg': [], 'kseg0': ['0x8009F000'], 'kseg1': []}"));
    EXPECT_TRUE(json_file_holds(
        store, "__import__('base64').b64decode(d[2]['bytes_b64'])[:4] == bytes([1, 2, 3, 4])"));
    EXPECT_EQ(history(), 1u);
    write();
    EXPECT_EQ(history(), 1u) << "the same content is kept once";

    const OverlaySnapshot old = overlay_capture_take_snapshot(0, ~0u, false);
    run_word(0xB0000);
    write();
    memset(executed_word_bitmap, 0, sizeof executed_word_bitmap);
    overlay_capture_write_snapshot(old, "late");
    EXPECT_TRUE(json_file_holds(store, "len(d) == 5")) << "an older one doesn't replace a newer one";
}

// A player may go back again and again, and what ran in between is compiled all the same.
TEST_F(CaptureStore, ASaveStateTakesOnlyTheEvidenceOfCodeThatItReplaces) {
    const auto ran = [](u32 physical) {
        return executed_word_bitmap[physical >> 7] >> (physical >> 2 & 31) & 1;
    };
    std::vector<u8> state;
    savestate_write(state, bare_cpu, 0, 0, false);
    run_word(0x9F000, true);
    guest_ram[0x9F100]++; // a variable
    run_word(0xA1000, true);
    guest_ram[0xA1000]++;
    ASSERT_TRUE(savestate_apply(state, 0, 0, &bare_cpu, true));
    EXPECT_TRUE(ran(0x9F000));
    EXPECT_FALSE(ran(0xA1000)) << "now another word stands there";
}

TEST_F(CaptureStore, DataBesideTheCodeIsNoNews) {
    run_word(0x9F000, true);
    const u64 first = write();
    guest_ram[0x9F100]++;
    run_word(0x100, true); // the kernel's code counts, its variables don't
    const u64 second = write();
    EXPECT_NE(second, first);
    for (int i = 0; i < 5; i++) {
        guest_ram[0x200]++;
        EXPECT_EQ(write(), second);
    }
    EXPECT_EQ(history(), 2u);
    guest_ram[0x9F000]++;
    EXPECT_NE(write(), second) << "other code at the same place";
    EXPECT_EQ(history(), 3u);
}

// Else the compiler would be busy with it for as long as the game is played.
TEST_F(CaptureStore, CodeThatGoesOnChangingIsNoNewsForEver) {
    const auto change = [](u32 words) {
        for (u32 at = 0x9F000; at < 0x9F000 + 4 * words; at += 4) guest_ram[at]++;
    };
    for (u32 at = 0x9F000; at < 0x9F100; at += 4) run_word(at, at == 0x9F000);
    u64 last = 0;
    for (int form = 0; form < 50; form++) change(1), last = write();
    EXPECT_LT(history(), 10u) << "a word of its own";
    change(64);
    EXPECT_NE(write(), last) << "other code at the same place";
    guest_ram[0x9F020]++;
    EXPECT_NE(write(), last) << "a word that hadn't changed until now";
    for (int form = 0; form < 150; form++) change(64), write();
    EXPECT_LT(history(), 80u) << "written anew by the game again and again";
}

TEST_F(CaptureStore, AFolderThatCantBeWrittenIsNamedOnce) {
    overlay_capture_set_path(folder.path / "nowhere" / "captures.json");
    run_word(0x9F000);
    testing::internal::CaptureStderr();
    for (int i = 0; i < 5; i++) EXPECT_EQ(write(), 0u);
    const std::string said = testing::internal::GetCapturedStderr();
    EXPECT_EQ(std::count(said.begin(), said.end(), '\n'), 2) << said; // the history and the newest
}

TEST_F(CaptureStore, EveryDistinctSnapshotIsAnnounced) {
    overlay_capture_history_init(true, folder.path / "kept", "A game/1");
    fs::create_directories(folder.path / "kept");
    run_word(0x9F000);
    write();
    write();
    run_word(0xA0000);
    write();
    const std::string lines = folder.read("overlay_captures.addendum.jsonl");
    EXPECT_EQ(std::count(lines.begin(), lines.end(), '\n'), 2);
    EXPECT_NE(lines.find("\"game\":\"A_game_1\""), lines.npos);
    EXPECT_EQ(std::distance(fs::directory_iterator(folder.path / "kept"), {}), 2);
    overlay_capture_history_init(false, "", "");
}

TEST_F(CaptureStore, IsNotWrittenThroughALink) {
    const fs::path other = folder.write("other", "of the player's");
    fs::create_symlink(other, folder.path / "overlay_captures.addendum.jsonl");
    overlay_capture_history_init(true, "", "game");
    run_word(0x9F000);
    EXPECT_NE(write(), 0u);
    EXPECT_EQ(folder.read("other"), "of the player's");
}

TEST_F(CaptureStore, SurvivesBeingKilledAtAnyMoment) {
    std::mt19937 random(5);
    for (u32 page = 0xA0; page < 0xC0; page++) run_word(page << 12);
    ASSERT_NE(write(), 0u);
    for (int round = 0; round < 200; round++) {
        const pid_t child = fork();
        if (child == 0) {
            for (u32 n = 0;; n++) {
                memcpy(guest_ram + 0xA0000, &n, 4);
                guest_ram[0xA0004] = (u8)round;
                write();
            }
        }
        usleep(random() % 5000);
        kill(child, SIGKILL);
        waitpid(child, nullptr, 0);
        if (round % 50) { // Python takes its time
            const std::string text = folder.read("captures.json");
            ASSERT_TRUE(text.starts_with("[\n  {") && text.ends_with("}\n]\n")) << round;
        } else {
            ASSERT_TRUE(json_file_holds(store, "len(d) == 1")) << round;
        }
    }
}

// No room for the file: nothing changes, and the caller learns of it.
TEST_F(CaptureStore, AFullDiskLeavesTheOldStore) {
    run_word(0xA0000);
    ASSERT_NE(write(), 0u);
    const std::string before = folder.read("captures.json");
    const rlimit none = {1000, RLIM_INFINITY};
    signal(SIGXFSZ, SIG_IGN);
    setrlimit(RLIMIT_FSIZE, &none);
    run_word(0xB0000);
    const u64 hash = write();
    const rlimit all = {RLIM_INFINITY, RLIM_INFINITY};
    setrlimit(RLIMIT_FSIZE, &all);
    EXPECT_EQ(hash, 0u);
    EXPECT_EQ(folder.read("captures.json"), before);
    EXPECT_EQ(history(), 1u) << "no half files";
    EXPECT_NE(write(), 0u);
}
