// Interrupts at their exact instruction in compiled code, and the tape with which guest code runs twice.
#include "bios/bios_modules.h"
#include "board/guest_memory.h"
#include "board/interrupts.h"
#include "board/video_standard.h"
#include "bus/cycle_clock.h"
#include "bus/frame_clock.h"
#include "bus/memory_bus.h"
#include "bus/shadow_tape.h"
#include "processor/interpreter.h"
#include "processor/interrupt_poll.h"
#include "processor/precise_slices.h"
#include "processor/recompiled/generated_module.h"
#include "support/bare_machine.h"

#include <gtest/gtest.h>

#include <cstdlib>
#include <vector>

enum { BLOCK = 0x80010000, INSTRUCTIONS = 12, BEHIND = 0x80010800 };
enum : u32 { JR_RA = 0x03E00008 };

// `addiu t0, t0, 1`: t0 tells how many ran.
static const u32 COUNT = 0x25080001;

static std::vector<u32> interrupted_at;

// A BIOS whose exception handler notes the return address and acknowledges everything.
static void note_interrupt(CpuContext* ctx, u32) {
    interrupted_at.push_back(ctx->cop0[COP0_EPC]);
    i_stat = 0;
}

struct PreciseSlices : testing::Test {
    void SetUp() override {
        setenv("PSX_ICACHE", "0", 1);
        bare_machine_power_on();
        static const BiosImageInfo info{};
        static const GeneratedBiosModule backend{&info, note_interrupt, nullptr, nullptr, 0, nullptr, 0};
        psx_bios_backend_activate(&backend);
        static const GameEntryRecord entry{BEHIND, 0, 0, 1, nullptr};
        static u32 index[0x1000];
        index[(BEHIND - BLOCK) / 4] = 1;
        static const GameModule module{&entry,  1,       nullptr, 0,       index,  0x1000,
                                       0x10000, 0x10000, 0x14000, nullptr, nullptr};
        game_module = &module;
        overlay_region_floor = 0x14000;
        text_image_lo = 0x10000;

        for (u32 i = 0; i < INSTRUCTIONS - 2; i++) psx_write32(BLOCK + 4 * i, COUNT);
        psx_write32(BLOCK + 4 * (INSTRUCTIONS - 2), JR_RA);
        psx_write32(BLOCK + 4 * (INSTRUCTIONS - 1), COUNT);
        bare_cpu.gpr[31] = BEHIND;
        bare_cpu.cop0[COP0_SR] = SR_IEC | SR_IM2;
        i_mask = 1 << IRQ_VBLANK;
        precise_slice_enabled = 1;
    }

    // The frame ends that many cycles from now.
    static void vblank_in(u32 cycles) {
        schedule_next_event(); // the devices come up to now
        set_frame_cycles(cycles_per_frame - cycles);
        schedule_next_event();
    }
};

TEST_F(PreciseSlices, an_interrupt_lands_at_the_instruction_where_it_is_due) {
    for (u32 due = 1; due < INSTRUCTIONS - 1; due++) {
        interrupted_at.clear();
        bare_cpu.gpr[8] = 0;
        psx_advance_cycles(10000); // past the pause behind the last interrupt
        vblank_in(due);
        ASSERT_EQ(psx_precise_slice(&bare_cpu, BLOCK, INSTRUCTIONS, 0), 1) << due;
        EXPECT_EQ(interrupted_at, std::vector<u32>{BLOCK + 4 * due}) << due;
        EXPECT_EQ(bare_cpu.resume_pc, (u32)BEHIND);
        EXPECT_EQ(bare_cpu.gpr[8], (u32)INSTRUCTIONS - 1);
    }
}

TEST_F(PreciseSlices, a_block_without_an_interrupt_stays_compiled) {
    vblank_in(INSTRUCTIONS + 1);
    EXPECT_EQ(psx_precise_slice(&bare_cpu, BLOCK, INSTRUCTIONS, 0), 0);
    EXPECT_EQ(bare_cpu.gpr[8], 0u);
    EXPECT_EQ(psx_precise_slice(&bare_cpu, BLOCK, INSTRUCTIONS, 1), 1); // unless it is marked
    vblank_in(INSTRUCTIONS + 5);
    psx_advance_cycles(5); // the devices have not been looked at since
    EXPECT_EQ(psx_precise_slice(&bare_cpu, BLOCK, INSTRUCTIONS, 0), 1);

    vblank_in(1);
    exception_state = 1;
    EXPECT_EQ(psx_precise_slice(&bare_cpu, BLOCK, INSTRUCTIONS, 1), 0);
    exception_state = 0;
    precise_slice_enabled = 0;
    EXPECT_EQ(psx_precise_slice(&bare_cpu, BLOCK, INSTRUCTIONS, 1), 0);
}

// The kernel's way back takes its time: an interrupt right behind another one waits.
TEST_F(PreciseSlices, an_interrupt_right_behind_another_is_taken_when_its_pause_ends) {
    vblank_in(1);
    ASSERT_EQ(psx_precise_slice(&bare_cpu, BLOCK, INSTRUCTIONS, 0), 1);
    const u64 pause_ends = irq_recheck_deadline;
    ASSERT_GT(pause_ends, cycle_counter + INSTRUCTIONS);
    interrupted_at.clear();
    psx_raise_irq(IRQ_VBLANK, 0);
    EXPECT_EQ(psx_precise_slice(&bare_cpu, BLOCK, INSTRUCTIONS, 0), 0) << "the compiled block can run";
    psx_advance_cycles((u32)(pause_ends - cycle_counter) - 3);
    ASSERT_EQ(psx_precise_slice(&bare_cpu, BLOCK, INSTRUCTIONS, 0), 1);
    EXPECT_EQ(interrupted_at, std::vector<u32>{BLOCK + 4 * 3});
}

// Reads two timers, writes a target, reads it back.
static u32 touch_devices(u32 target_address = 0x1F801108) {
    const u32 before = psx_read32(0x1F801100) + psx_read16(0x1F801110);
    psx_write32(target_address, before & 0xFFFF);
    return psx_read32(0x1F801108);
}

struct ShadowTape : testing::Test {
    u32 recorded;
    void SetUp() override {
        bare_machine_power_on();
        psx_advance_cycles(12345);
        ASSERT_TRUE(shadow_record_begin());
        recorded = touch_devices();
        u32 count;
        ASSERT_TRUE(shadow_record_end(&count, nullptr));
        ASSERT_EQ(count, 4u);
        psx_advance_cycles(777); // a replay sees the devices as they were
        psx_write32(0x1F801108, 1);
    }
};

TEST_F(ShadowTape, a_replay_answers_for_the_devices_and_leaves_them_alone) {
    ASSERT_TRUE(shadow_replay_begin());
    EXPECT_FALSE(shadow_record_begin());
    EXPECT_EQ(touch_devices(), recorded);
    ShadowMismatch mismatch;
    EXPECT_TRUE(shadow_replay_end(nullptr, &mismatch));
    EXPECT_EQ(mismatch.kind, 0u);
    EXPECT_EQ(psx_read32(0x1F801108), 1u);
}

TEST_F(ShadowTape, one_changed_access_is_caught) {
    ShadowMismatch mismatch;
    ASSERT_TRUE(shadow_replay_begin());
    touch_devices(0x1F801118);
    EXPECT_FALSE(shadow_replay_end(nullptr, &mismatch));
    EXPECT_EQ(mismatch.kind, 2u);
    EXPECT_EQ(mismatch.seen, 0x1F801118u);
    EXPECT_EQ(mismatch.expected, 0x1F801108u);

    ASSERT_TRUE(shadow_replay_begin());
    EXPECT_EQ(psx_read32(0x1F801104), 0u);
    touch_devices();
    EXPECT_FALSE(shadow_replay_end(nullptr, &mismatch));
    EXPECT_EQ(mismatch.kind, 1u);

    ASSERT_TRUE(shadow_replay_begin()); // one access short
    psx_read32(0x1F801100);
    EXPECT_FALSE(shadow_replay_end(nullptr, &mismatch));
}

TEST_F(ShadowTape, a_full_tape_can_not_be_replayed) {
    ASSERT_TRUE(shadow_record_begin());
    for (u32 i = 0; i < 65537; i++) psx_read8(0x1F801070);
    EXPECT_FALSE(shadow_record_end(nullptr, nullptr));
    EXPECT_FALSE(shadow_replay_begin());
}
