// Compiled functions lead on to each other with nobody in between, until somebody wants to look: whatever is
// switched on in the middle of a run sees every function from there on.
#include "board/execution.h"
#include "board/trace_rings.h"
#include "board/video_standard.h"
#include "bus/cycle_clock.h"
#include "bus/frame_clock.h"
#include "bus/memory_bus.h"
#include "game/sample_code.h"
#include "gpu/gpu.h"
#include "processor/game_entry.h"
#include "processor/hooks.h"
#include "processor/interpreter.h"
#include "processor/interrupt_poll.h"
#include "processor/recompiled/generated_module.h"
#include "support/bare_machine.h"

#include <gtest/gtest.h>

#include <functional>
#include <vector>

using namespace sample_code;

static std::function<void()> at_frame_end;
static std::vector<u32> seen;
static void note_function(CpuContext*, u32 pc) { seen.push_back(pc); }

// Makes the packets of a picture, in some hundred calls. A frame ends on the way.
struct DirectCalls : testing::Test {
    std::vector<u32> expected; // functions entered after the frame's end
    u64 cycles = 0;
    u32 polls = 0;

    void run(std::function<void()> change) {
        load();
        seen.clear();
        at_frame_end = std::move(change);
        frame_callback = [] { at_frame_end(); };
        schedule_next_event();
        set_frame_cycles(cycles_per_frame - 20000);
        schedule_next_event();
        const u64 start = psx_current_cycle();
        const u32 polls_before = fast_m;
        call(function("draw_music"), 3, 5);
        cycles = psx_current_cycle() - start;
        polls = fast_m - polls_before;
    }
    void SetUp() override {
        size_t before = 0;
        function_entry_watcher = note_function;
        run([&] { before = seen.size(); });
        expected.assign(seen.begin() + (long)before, seen.end());
        function_entry_watcher = nullptr;
        ASSERT_GT(before, 10u);
        ASSERT_GT(expected.size(), 200u);
    }
    void TearDown() override { frame_callback = nullptr; }
};

TEST_F(DirectCalls, take_the_same_time_and_polls) {
    const u64 watched = cycles;
    const u32 polls_watched = polls;
    u64 direct = 0;
    run([&] { direct = direct_limit; });
    EXPECT_EQ(cycles, watched);
    EXPECT_EQ(polls, polls_watched);
    EXPECT_EQ(direct, 0u); // while the host runs
    EXPECT_GT(direct_limit, 0u);
}

TEST_F(DirectCalls, end_for_a_watcher) {
    run([] { function_entry_watcher = note_function; });
    function_entry_watcher = nullptr;
    EXPECT_EQ(seen, expected);
}

TEST_F(DirectCalls, end_for_traces) {
    u64 first = 0;
    run([&] {
        first = fntrace_seq();
        fntrace_filter_set(-1);
    });
    fntrace_filter_clear();
    ASSERT_EQ(fntrace_seq() - first, expected.size());
    for (u32 i = 0; i < expected.size(); i++) ASSERT_EQ(fntrace_record(first + i)->pc, expected[i]) << i;

    thread_trace_arm(0, 0, 0, 0, nullptr, 0);
    run([&] {
        first = thread_trace_sequence();
        thread_trace_enable(1);
    });
    thread_trace_enable(0);
    EXPECT_EQ(thread_trace_sequence() - first, expected.size());
}

TEST_F(DirectCalls, end_for_code_that_is_written) {
    const u32 later = expected[expected.size() - 100];
    u32 place = game_module->code_ranges[game_entry_find(later)->first_range].start | 0x80000000;
    while (psx_read32(place)) place += 4;
    u64 interpreted = 0;
    run([&] {
        interpreted = interp_instruction_count;
        psx_write32(place, 0x40); // nothing too, but not what was compiled
    });
    EXPECT_GT(interp_instruction_count, interpreted + 100);
}
