// The functions that compiled overlays call the runtime by.
#include "bios/bios_modules.h"
#include "board/interrupts.h"
#include "overlays/native_runtime.h"
#include "processor/interrupt_poll.h"
#include "processor/recompiled/abi_table.h"
#include "support/bare_machine.h"

#include <gtest/gtest.h>

#include <cstdlib>

static u32 seen_by_handler, handled;

struct NativeEntries : testing::Test {
    void SetUp() override {
        bare_machine_power_on();
        static const BiosImageInfo info{};
        static const auto handler = [](CpuContext*, u32) {
            handled++;
            seen_by_handler = i_stat;
            i_stat = 0;
        };
        static const GeneratedBiosModule backend{&info, handler, nullptr, nullptr, 0, nullptr, 0};
        psx_bios_backend_activate(&backend);
        bare_cpu.cop0[COP0_SR] = SR_IEC | SR_IM2;
        i_mask = 0x7FF;
    }
    static u32 polls_until_handled(u32 limit = 20) {
        irq_recheck_deadline = handled = 0;
        for (u32 polls = 1; polls <= limit; polls++) {
            i_stat = 1 << IRQ_VBLANK | 1 << IRQ_CDROM;
            psx_native_irq_poll_at(&bare_cpu, 0x80010000);
            if (handled) return polls;
        }
        return 0;
    }
};

TEST_F(NativeEntries, every_slot_is_filled_but_the_unused_ones) {
    const RuntimeAbiTable* table = psx_runtime_abi_table();
    void* const* slots = (void* const*)table;
    for (u32 i = 0; i < 52; i++) EXPECT_EQ(slots[i] == nullptr, i == 7 || i == 49 || i == 50) << i;
}

TEST_F(NativeEntries, a_check_delivers_the_interrupt_at_its_pc) {
    EXPECT_EQ(polls_until_handled(), 1u);
    EXPECT_EQ(bare_cpu.cop0[COP0_EPC], 0x80010000u);
    bare_cpu.cop0[COP0_SR] = SR_IM2;
    EXPECT_EQ(polls_until_handled(), 0u);
}

TEST_F(NativeEntries, checks_can_be_thinned_out) {
    setenv("PSX_OVERLAY_IRQ_RATELIMIT", "4", 1);
    native_runtime_init("cache", "game", 0);
    EXPECT_EQ(polls_until_handled(), 4u);
    EXPECT_EQ(native_layer.irq_rate_suppressed, 3u);
    setenv("PSX_OVERLAY_IRQ_SUPPRESS", "1", 1);
    native_runtime_init("cache", "game", 0);
    EXPECT_EQ(polls_until_handled(), 0u);
    EXPECT_STREQ(native_layer.datashard_folder, "cache/game/datashards");
}

TEST_F(NativeEntries, the_drives_interrupt_can_wait) {
    setenv("PSX_OVERLAY_IRQ_DEFER_CDROM", "1", 1);
    native_runtime_init("cache", "game", 0);
    EXPECT_EQ(polls_until_handled(), 1u);
    EXPECT_EQ(seen_by_handler, 1u << IRQ_VBLANK);
    EXPECT_EQ(i_stat, 1u << IRQ_CDROM);
}

TEST_F(NativeEntries, blocked_addresses_are_read_once_each) {
    setenv("PSX_NATIVE_BLOCK", "0x80010000, 0xA0010000\t0 nonsense", 1);
    native_runtime_init("cache", "game", 0);
    EXPECT_EQ(native_layer.blocked_count, 1u);
    EXPECT_STREQ(native_layer.last_note,
                 "PSX_NATIVE_BLOCK seeded 1 native-block entry from '0x80010000, 0xA0010000\t0 nonsense'");
    for (u32 i = 1; i < 64; i++) EXPECT_EQ(native_block_add(0x80010000 + 4 * i), (int)i + 1);
    EXPECT_EQ(native_block_add(0x80020000), -1);
    EXPECT_EQ(native_block_add(0x00010000), 64);
}
