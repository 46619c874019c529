// BIOS calls that the host answers in the place of the guest's kernel.
#include "bios/bios_call_hook.h"
#include "bios/bios_modules.h"
#include "bus/cycle_clock.h"
#include "bus/memory_bus.h"
#include "processor/game_entry.h"
#include "processor/interrupt_poll.h"
#include "support/bare_machine.h"

#include <gtest/gtest.h>

#include <algorithm>

// Numbers of the MIPS registers; A1 to A3 follow A0 as 5 to 7.
enum { V0 = 2, A0 = 4, A1, A2, A3, T1 = 9, RA = 31 };
enum { TABLE = 0xE000, EVENTS = 4, SHELL = 0x30000, ANCHOR = 0x80001720, HANDLER = 0x80020000 };

static u32 handler_calls;

// Stands in for running guest code. It counts a call only if the handler is to return to the
// anchor and to stop there, then spoils a0 as a real handler may, so that the hook can't rely on
// the register afterwards.
static void run_handler(CpuContext* ctx, u32 address, u32 stop) {
    handler_calls += address == HANDLER && stop == ANCHOR && ctx->gpr[RA] == ANCHOR;
    ctx->gpr[A0] = 0xDEAD; // free for any callee
}

struct BiosCallHook : testing::Test {
    // Not constant, because one test takes the anchor away and activates the backend again.
    BiosImageInfo info{0, 0, 0, SHELL, ANCHOR, 0, 0, 0, "", "TEST", 0};
    GeneratedBiosModule backend{&info, nullptr, run_handler, nullptr, 0, nullptr, 0};

    void SetUp() override {
        bare_machine_power_on();
        psx_bios_backend_activate(&backend);
        // The kernel keeps the address of its event blocks at 0x120 and their size in bytes at
        // 0x124, here 4 * 28 = 112. The address is an uncached one, while the test reads the same
        // blocks by their physical address.
        psx_write32(0x120, 0xA0000000 + TABLE);
        psx_write32(0x124, EVENTS * 28);
    }

    // The event function's result; 0xBAD when the guest's own function is to run.
    static u32 call(u32 function, u32 a0 = 0, u32 a1 = 0, u32 a2 = 0, u32 a3 = 0) {
        // Calls the way a game does: arguments in a0 to a3, the function's number in t1, a jump to
        // 0xB0.
        const u32 arguments[] = {a0, a1, a2, a3};
        std::copy_n(arguments, 4, bare_cpu.gpr + A0);
        bare_cpu.gpr[T1] = function;
        bare_cpu.gpr[RA] = 0x80012340;
        return bios_call_hook(&bare_cpu, 0xB0) ? bare_cpu.gpr[V0] : 0xBAD;
    }
    // The status is the second word of a block.
    static u32 status(u32 event) { return psx_read32(TABLE + 28 * event + 4); }
};

TEST_F(BiosCallHook, event_functions_work_on_the_guests_event_blocks) {
    ASSERT_TRUE(bios_call_hook_configure(1, 0));
    // Function 8 opens an event and returns 0xF1000000 plus the block's index. Mode 0x2000 only
    // marks the event as ready, 0x1000 calls its handler. A new event starts disabled, which is
    // status 0x1000.
    const u32 vblank = call(8, 0xF2000003, 2, 0x2000, 0);
    EXPECT_EQ(vblank, 0xF1000000u);
    EXPECT_EQ(call(8, 0xF2000003, 2, 0x1000, HANDLER), 0xF1000001u);
    EXPECT_EQ(status(0), 0x1000u);

    call(7, 0xF2000003, 2); // both are still disabled
    // Function 11 tests an event, 12 enables it. The delivery before enabling must have left no
    // mark.
    EXPECT_EQ(call(11, vblank), 0u);
    EXPECT_EQ(call(12, vblank), 1u);
    EXPECT_EQ(call(12, 0xF1000001), 1u);
    const u64 before = psx_current_cycle();
    EXPECT_EQ(call(7, 0xF2000003, 2), 0u);
    // The guest is charged for the walk over the whole table: 12 * 4 + 36 = 84 cycles.
    EXPECT_EQ(psx_current_cycle() - before, 12 * EVENTS + 36u);
    EXPECT_EQ(handler_calls, 1u);
    // Calling the handler put the anchor into ra; the game's own return address must be back.
    EXPECT_EQ(bare_cpu.gpr[RA], 0x80012340u);
    // Records 0 and 1 are the two openings. The arguments have to be noted before the handler
    // spoils a0, or the second delivery would not match the first.
    EXPECT_EQ(bios_call_log_record(2)->repeats, 2u); // both deliveries, as they were called
    // A test that finds the event ready also takes the mark away, so the next one finds nothing.
    EXPECT_EQ(call(11, vblank), 1u);
    EXPECT_EQ(call(11, vblank), 0u);
    EXPECT_EQ(call(13, vblank), 1u);
    EXPECT_EQ(status(0), 0x1000u);

    // These fill the last two of four blocks. The next opening searches them all in vain, returns
    // all ones and costs 6 * 4 + 40 = 64 cycles.
    call(8, 1), call(8, 2);
    const u64 full = psx_current_cycle();
    EXPECT_EQ(call(8, 3), 0xFFFFFFFFu);
    EXPECT_EQ(psx_current_cycle() - full, 6 * EVENTS + 40u);
    // Closing sets the status to 0. Enabling still answers 1 then, but must not bring the block
    // back to life.
    EXPECT_EQ(call(9, vblank), 1u);
    EXPECT_EQ(call(12, vblank), 1u); // a free block stays free
    EXPECT_EQ(status(0), 0u);
}

TEST_F(BiosCallHook, what_is_not_answered_goes_to_the_kernel) {
    EXPECT_EQ(call(11), 0xBADu); // the fallback is off
    bios_call_hook_configure(1, 0);
    EXPECT_EQ(call(10), 0xBADu); // WaitEvent
    EXPECT_EQ(call(0x17), 0xBADu);
    // Index 4 is the first one outside the table. The hook must leave the word alone and pass the
    // call on.
    psx_write32(TABLE + EVENTS * 28 + 4, 0x4000); // behind the table
    EXPECT_EQ(call(9, 0xF1000000 + EVENTS), 0xBADu);
    EXPECT_EQ(status(EVENTS), 0x4000u);
    // Less than one block of 28 bytes, so there is no table to work on.
    psx_write32(0x124, 27);
    EXPECT_EQ(call(11), 0xBADu);

    info.deliver_event_return = 0; // an image without the anchor can't call handlers
    psx_bios_backend_activate(&backend);
    EXPECT_FALSE(bios_call_hook_configure(1, 0));
    EXPECT_EQ(bios_call_hook_fn, nullptr);
    EXPECT_STREQ(bios_tier_name(), "LLE (recompiled BIOS)");
}

TEST_F(BiosCallHook, the_shell_is_skipped_once_and_never_in_a_game) {
    // Only the shell's exact entry address is skipped, and the first skip uses it up.
    bios_call_hook_configure(0, 1);
    EXPECT_FALSE(bios_call_hook(&bare_cpu, SHELL + 4));
    EXPECT_TRUE(bios_call_hook(&bare_cpu, SHELL));
    EXPECT_FALSE(bios_call_hook(&bare_cpu, SHELL));
    bios_call_hook_configure(0, 1);
    // Reaching the game cancels a skip that is still armed, since the game may have its own code
    // at that address.
    set_game_entry_reached(1);
    EXPECT_FALSE(bios_call_hook(&bare_cpu, SHELL));
    EXPECT_FALSE(bios_boot_skip_pending());
}

TEST_F(BiosCallHook, repeated_calls_share_a_record) {
    bios_call_hook_configure(1, 0);
    // Two calls take turns, yet each finds its own earlier record: 2 records of 100 instead of
    // 200.
    for (u32 i = 0; i < 100; i++) call(11, 0xF1000000), call(0x3D, 'x');
    ASSERT_EQ(bios_call_log_count(), 2u);
    EXPECT_EQ(bios_call_log_record(0)->repeats, 100u);
    EXPECT_GT(bios_call_log_record(0)->last_cycle, bios_call_log_record(0)->first_cycle);
    // Each argument is new, so each call makes a record. 2 + 16383 is one more than the 16384 that
    // are kept, and only record 0 drops out.
    for (u32 i = 0; i < 16383; i++) call(0x3D, i << 8);
    EXPECT_EQ(bios_call_log_record(0), nullptr);
    EXPECT_EQ(bios_call_log_record(1)->kind, BIOS_CALL_LOGGED);
    EXPECT_EQ(bios_call_log_record(bios_call_log_count()), nullptr);
}

TEST(BiosTiers, FollowWhatIsAskedAndWhatTheImageHas) {
    const struct {
        u32 calls, keep_intro, fast_boot, deliver, shell, game;
        u32 native, skipped, no_calls, no_skip;
    } cases[] = {
        {1, 0, 0, 1, 1, 1, 1, 1, 0, 0}, {1, 1, 0, 1, 1, 1, 1, 0, 0, 0}, {1, 1, 1, 1, 1, 1, 1, 1, 0, 0},
        {1, 0, 0, 0, 1, 1, 0, 1, 1, 0}, {0, 0, 1, 1, 0, 1, 0, 0, 0, 1}, {1, 0, 1, 1, 1, 0, 1, 0, 0, 0},
    };
    // Keeping the intro prevents the skip unless fast boot is asked for too (rows 2 and 3). An
    // image without the delivery anchor loses the native calls but not the skip (row 4). Without a
    // game nothing is skipped, and that doesn't count as unavailable (row 6).
    for (const auto& c : cases) {
        const BiosTierPlan plan =
            bios_tier_plan(c.calls, c.keep_intro, c.fast_boot, c.deliver, c.shell, c.game);
        EXPECT_EQ(plan.calls_native, c.native);
        EXPECT_EQ(plan.shell_skipped, c.skipped);
        EXPECT_EQ(plan.calls_unavailable, c.no_calls);
        EXPECT_EQ(plan.skip_unavailable, c.no_skip);
    }
}
