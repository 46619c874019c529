// The system refuses a new thread, as loaded machines do: play goes on, and what was to be written is.
#include "base/host_services.h"
#include "overlays/capture.h"
#include "overlays/capture_store.h"
#include "overlays/compile_runner.h"
#include "overlays/overlays.h"
#include "processor/dispatch.h"
#include "processor/game_entry.h"
#include "processor/interpreter.h"
#include "support/bare_machine.h"
#include "support/temp_folder.h"

#include <cerrno>
#include <dlfcn.h>
#include <gtest/gtest.h>

static bool refuse;

// In place of the C library's for the whole program.
extern "C" int pthread_create(pthread_t* thread, const pthread_attr_t* attributes, void* (*body)(void*),
                              void* argument) {
    static const auto real = (decltype(&pthread_create))dlsym(RTLD_NEXT, "pthread_create");
    return refuse ? EAGAIN : real(thread, attributes, body, argument);
}

struct RefusedThreads : testing::Test {
    TempFolder folder;

    void SetUp() override {
        bare_machine_power_on();
        ASSERT_TRUE(overlay_capture_set_path(folder.path / "captures.json"));
        capture_store_armed = true;
        set_game_entry_reached(1);
        overlay_capture_note_dma_block(0xA0000, 4, nullptr);
        executed_word_bitmap[0xA0000 >> 7] = 1;
        executed_page_bitmap[0xA0000 >> 17] = 1u << (0xA0000 >> 12 & 31);
        refuse = true;
    }
    void TearDown() override { refuse = false; }
    bool written() const { return folder.read("captures.json").find("0x800A0000") != std::string::npos; }
};

TEST_F(RefusedThreads, CodeIsWrittenBeforeTheDriveReplacesIt) {
    overlay_capture_preserve_outgoing(0xA0000, 2048);
    EXPECT_TRUE(written());
}

TEST_F(RefusedThreads, TheCompilerStartsLater) {
    overlay_autocompile_configure("echo PSX_SHARD_RESULT ok=1 failed=0 skipped=0", folder.path);
    EXPECT_FALSE(overlay_autocompile_start());
    EXPECT_FALSE(overlay_autocompile_is_busy());
    refuse = false;
    while (!overlay_autocompile_start()) usleep(10000);
    overlay_autocompile_stop();
}

TEST_F(RefusedThreads, ASnapshotIsTakenLater) {
    autocompile_enabled = true;
    frame_number = 1000;
    dispatch_counters.interpreter_entries += 1000;
    overlay_capture_frame_tick();
    EXPECT_TRUE(executed_word_bitmap[0xA0000 >> 7]) << "nobody has it yet";
    refuse = false;
    frame_number = 2000;
    dispatch_counters.interpreter_entries += 1000;
    overlay_capture_frame_tick();
    EXPECT_FALSE(executed_word_bitmap[0xA0000 >> 7]);
    overlay_capture_join_writer();
    EXPECT_TRUE(written());
}
