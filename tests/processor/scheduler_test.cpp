// The guest's threads.
#include "support/host_guest.h"

#include "processor/exception_entries.h"
#include "processor/power_on.h"

#include <algorithm>
#include <cstdlib>

struct Scheduler : HostGuest {};

TEST_F(Scheduler, ThreadRecordKeepsTheCpuState) {
    make_threads(1);
    for (u32 r = 1; r < 32; r++) ctx.gpr[r] = 0x1000 + r;
    ctx.hi = 1;
    ctx.lo = 2;
    ctx.cop0[COP0_SR] = 0x4040043F;
    save_context_to_tcb(&ctx, tcb(0), 0x80011118);
    EXPECT_EQ(psx_read32(tcb(0) + 0x84), 0x101Fu);
    EXPECT_EQ(psx_read32(tcb(0) + 0x88), 0x80011118u);
    EXPECT_EQ(psx_read32(tcb(0) + 0x94), 0x4040043Cu);
    EXPECT_EQ(psx_read32(tcb(0) + 0x70), 0u) << "k0 belongs to the exception handler";

    raise(IRQ_GPU); // after the save: the loaded Cause has to show it
    CpuContext loaded = ctx;
    cpu_context_init(&ctx);
    EXPECT_EQ(restore_context_from_tcb(&ctx, tcb(0)), 0x80011118u);
    loaded.gpr[26] = 0x80011118;
    loaded.cop0[COP0_SR] = 0x4040040F;
    EXPECT_TRUE(std::equal(loaded.gpr, loaded.gpr + 32, ctx.gpr));
    EXPECT_EQ(ctx.cop0[COP0_SR], loaded.cop0[COP0_SR]);
    EXPECT_EQ(ctx.hi + ctx.lo, 3u);
    EXPECT_TRUE(ctx.cop0[COP0_CAUSE] & CAUSE_IP2);
}

TEST_F(Scheduler, RunsTheCurrentThreadOrTheResetPc) {
    std::vector<u32> pcs;
    guest = [&](CpuContext*, u32 pc) { pcs.push_back(pc); };
    psx_scheduler_run(&ctx); // no thread table yet
    make_threads(2);
    psx_write32(tcb(0) + TCB_RESUME_PC, 0x80010000);
    psx_scheduler_run(&ctx);
    psx_write32(PROCESS, tcb(0) + 4); // not the start of a record
    ctx.resume_pc = 0x80010004;
    psx_scheduler_run(&ctx);
    EXPECT_EQ(pcs, (std::vector<u32>{0xBFC00000, 0x80010000, 0x80010004}));
}

TEST_F(Scheduler, StopsAtThreadsThatCantGoOn) {
    make_threads(1);
    const struct {
        std::function<void()> act;
        const char* note;
    } cases[] = {
        {[&] { psx_scheduler_run(&ctx); },
         "scheduler: TCB 0x80000800 has non-dispatchable resume PC 0x00000000\n"},
        {[&] { save_context_to_tcb(&ctx, tcb(0), psx_exception_sentinel); },
         "fatal: exception sentinel 0x80000048 persisted in TCB 0x80000800 resume PC (save_context_to_tcb)\n"},
        {[&] { resume_after_state_restore(0); },
         "savestate restore: non-dispatchable resume PC 0x00000000\n"},
        {[&] {
             for (int i = 0; i <= 32; i++) bios_thread_fiber_alloc();
         },
         "BIOS thread fiber table full\n"},
    };
    for (const auto& c : cases) {
        EXPECT_EXIT(c.act(), testing::ExitedWithCode(1), "");
        EXPECT_EQ(crash_note(), c.note);
    }
}

// A handler that has put another pc, or another task's registers, into the thread's record.
TEST_F(Scheduler, GoesOnWhereAHandlerReturnsTo) {
    constexpr u32 START = 0x80010000, INTERRUPTED = 0x80010010, NEXT = 0x80010020;
    const struct { u32 pc, sp; } cases[] = {{0x80030000, 0x80100000}, {INTERRUPTED, 0x80180000}};
    for (const auto& other : cases) {
        make_threads(1);
        psx_write32(tcb(0) + TCB_RESUME_PC, START);
        psx_write32(tcb(0) + TCB_GPR + 4 * 29, 0x80100000);
        psx_write32(tcb(0) + TCB_SR, sr_push(SR_IEC | SR_IM2));
        std::vector<u32> pcs, interrupted;
        const auto interrupt = [&](CpuContext* c, u32 pc) {
            irq_recheck_deadline = 0;
            raise(IRQ_VBLANK);
            psx_checkpoint_at(c, pc);
        };
        guest = [&](CpuContext* c, u32 pc) {
            pcs.push_back(pc);
            if (pc == START) {
                dirty_resume = INTERRUPTED; // interpreted code polls like this
                interrupt(c, INTERRUPTED);
                FAIL() << "the interrupted code must not go on";
            }
            if (pc != HANDLER) {
                EXPECT_EQ(c->gpr[29], other.sp);
                EXPECT_EQ(c->gpr[16], 5u);
                return interrupt(c, NEXT);
            }
            interrupted.push_back(c->cop0[COP0_EPC]);
            i_stat = 0;
            if (interrupted.size() > 1) return_from_exception(c, c->cop0[COP0_EPC]);
            c->gpr[16] = 5;
            c->gpr[29] = other.sp;
            return_from_exception(c, other.pc);
        };
        psx_scheduler_run(&ctx);
        EXPECT_EQ(pcs, (std::vector<u32>{START, HANDLER, other.pc, HANDLER}));
        EXPECT_EQ(interrupted, (std::vector<u32>{INTERRUPTED, NEXT}));
    }
}

// Three threads hand over to each other; each goes on at its own place with its own registers.
struct BothSchedulers : HostGuest, testing::WithParamInterface<const char*> {};

TEST_P(BothSchedulers, ThreadsTakeTurns) {
    setenv("PSX_HLE_SCHEDULER", GetParam(), 1);
    make_threads(3);
    for (u32 i = 0; i < 3; i++) {
        psx_write32(tcb(i) + TCB_RESUME_PC, 0x80010000 + i * 0x1000);
        psx_write32(tcb(i) + TCB_GPR + 4 * 16, 10 * i); // s0
    }
    std::vector<u32> order;
    guest = [&](CpuContext* c, u32 pc) {
        while (c->gpr[16] % 10 < 3) {
            const u32 thread = c->gpr[16] / 10;
            EXPECT_EQ(pc, 0x80010000 + thread * 0x1000);
            EXPECT_EQ(current_tcb(c), tcb(thread));
            order.push_back(c->gpr[16]++);
            c->gpr[4] = 3;
            c->gpr[5] = tcb((thread + 1) % 3);
            c->gpr[31] = pc;
            ASSERT_EQ(psx_syscall(c, 0), 1);
            pc = c->resume_pc;
        }
    };
    psx_scheduler_run(&ctx);
    EXPECT_EQ(order, (std::vector<u32>{0, 10, 20, 1, 11, 21, 2, 12, 22}));
}

// A handler that returns into another thread; the first one later goes on where it was interrupted.
TEST_P(BothSchedulers, HandlerSwitchesThreads) {
    setenv("PSX_HLE_SCHEDULER", GetParam(), 1);
    make_threads(2);
    psx_write32(tcb(0) + TCB_RESUME_PC, 0x80010000);
    psx_write32(tcb(1) + TCB_RESUME_PC, 0x80020000);
    psx_write32(tcb(0) + TCB_SR, sr_push(SR_IEC | SR_IM2));
    std::string order;
    guest = [&](CpuContext* c, u32 pc) {
        if (pc == HANDLER) { // save the thread, make the other one current, return into it
            const u32 from = current_tcb(c), to = from == tcb(0) ? tcb(1) : tcb(0);
            const u32 sr = c->cop0[COP0_SR];
            c->cop0[COP0_SR] = sr_pop(sr);
            save_context_to_tcb(c, from, c->cop0[COP0_EPC]);
            set_current_tcb(c, to);
            const u32 pc_there = restore_context_from_tcb(c, to);
            c->cop0[COP0_SR] = sr_push(c->cop0[COP0_SR]);
            i_stat = 0;
            return_from_exception(c, pc_there);
        }
        if (pc == 0x80010000) {
            order += "a";
            c->gpr[16] = 0xAAAA;
            raise(IRQ_VBLANK);
            dirty_resume = 0x80010010; // this thread is interpreted, the other one compiled
            psx_checkpoint(c);
            psx_checkpoint(c); // where a postponed switch is made
            dirty_resume = 0;
            pc = 0x80010010;
        }
        if (pc == 0x80020000) {
            order += "b";
            EXPECT_EQ(c->gpr[16], 0u);
            EXPECT_EQ(dirty_resume, 0u);
            c->gpr[4] = 3;
            c->gpr[5] = tcb(0);
            c->gpr[31] = 0x80020008;
            psx_syscall(c, 0);
        }
        if (pc == 0x80010010) {
            order += "c";
            EXPECT_EQ(c->gpr[16], 0xAAAAu);
            EXPECT_EQ(current_tcb(c), tcb(0));
        }
    };
    psx_scheduler_run(&ctx);
    EXPECT_EQ(order.substr(0, 3), "abc");
}

INSTANTIATE_TEST_SUITE_P(Modes, BothSchedulers, testing::Values("1", "0"));
