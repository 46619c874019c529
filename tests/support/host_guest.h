// Guest code played by the test: a BIOS backend whose run entries call a function of the host with
// the guest pc.
#pragma once

#include "bios/bios_modules.h"
#include "board/guest_memory.h"
#include "board/interrupts.h"
#include "bus/cycle_clock.h"
#include "bus/memory_bus.h"
#include "processor/interrupt_poll.h"
#include "processor/power_on.h"
#include "processor/scheduler.h"
#include "support/files.h"

#include <gtest/gtest.h>

#include <filesystem>
#include <functional>

struct HostGuest : testing::Test {
    static inline std::function<void(CpuContext*, u32 pc)> guest;
    static constexpr u32 PROCESS = 0x80000400, TCB_BASE = 0x80000800, TCBS = 4;
    static constexpr u32 HANDLER = 0x8000ABCC;
    CpuContext ctx;

    HostGuest() {
        // Reports land in the working folder; tests run side by side.
        const auto* test = testing::UnitTest::GetInstance()->current_test_info();
        const auto folder =
            std::filesystem::path(OUT_FOLDER) / "core" / test->test_suite_name() / test->name();
        std::filesystem::create_directories(folder);
        std::filesystem::current_path(folder);

        static const BiosImageInfo info = {};
        static const auto run = [](CpuContext* c, u32 pc) { guest(c, pc); };
        static const auto run_until = [](CpuContext* c, u32 pc, u32) { guest(c, pc); };
        static const GeneratedBiosModule backend = {&info, run, run_until, nullptr, 0, nullptr, 0};
        guest_memory_reset();
        psx_clock_reset();
        irq_state_reset();
        cpu_context_init(&ctx);
        psx_bios_backend_activate(&backend);
        ctx.cop0[COP0_SR] = SR_IEC | SR_IM2;
        // lui k0, 0x8001; addiu k0, k0, -0x5434
        psx_write32(0x80000080, 0x3C1A8001);
        psx_write32(0x80000084, 0x275AABCC);
    }

    // The kernel's tables with `used` threads, the first one running.
    void make_threads(u32 used) {
        psx_write32(0x108, PROCESS);
        psx_write32(PROCESS, tcb(0));
        psx_write32(0x110, TCB_BASE);
        psx_write32(0x114, TCBS * TCB_SIZE);
        for (u32 i = 0; i < TCBS; i++) psx_write32(tcb(i), i < used ? TCB_USED : TCB_FREE);
    }
    static u32 tcb(u32 index) { return TCB_BASE + index * TCB_SIZE; }

    void raise(u32 line) {
        i_mask |= 1u << line;
        psx_raise_irq(line, 0);
    }

    // What a handler's last two instructions do: rfe, jr to `pc`.
    static void return_from_exception(CpuContext* c, u32 pc) {
        c->cop0[COP0_SR] = (c->cop0[COP0_SR] & ~0x0Fu) | (c->cop0[COP0_SR] >> 2 & 0x0F);
        psx_note_rfe();
        c->resume_pc = pc;
        psx_rfe_unwind(c);
    }

    static std::string crash_note() { return read_file("psx_crash.txt"); }
};
