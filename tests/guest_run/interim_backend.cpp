// Stands in for the interpreted BIOS backend until the real one has landed; then this file goes.
#include "core/bios_call_hook.h"
#include "core/bios_modules.h"
#include "core/dispatch.h"
#include "core/exception_entries.h"
#include "core/interrupt_poll.h"
#include "recompiled/generated_module.h"

// A weak definition gives way when another object file defines the same symbol strongly.
#define WEAK __attribute__((weak))

WEAK int (*bios_call_hook_fn)(CpuContext* ctx, u32 physical);

// Dispatches from pc on until the guest arrives at stop with the stack pointer it had on entry, or
// until the next address is 0. With stop 0 only the latter ends it.
static void run_until(CpuContext* ctx, u32 pc, u32 stop) {
    const u32 sp = ctx->gpr[29];
    dispatch_depth++;
    for (;;) {
        ctx->resume_pc = 0;
        if (bios_call_hook_fn && bios_call_hook_fn(ctx, pc & 0x1FFFFFFF)) {
            // A hook that returns nonzero has done the call's work, so the guest goes on at ra, as
            // after a return.
            ctx->resume_pc = ctx->gpr[31];
        } else if (!psx_dispatch(ctx, pc, stop)) {
            fail_fast_unknown_dispatch(ctx, pc, pc & 0x1FFFFFFF);
        }
        psx_rfe_unwind(ctx);
        pc = ctx->resume_pc;
        if (resume_latch) {
            if (stop && pc == stop && ctx->gpr[29] == sp) {
                resume_latch = 0;
                break;
            }
            // A nested run leaves resume_pc and the latch set for the run around it. Only the
            // outermost one clears the latch and goes on from pc.
            if (dispatch_depth > 1) {
                dispatch_depth--;
                return;
            }
            resume_latch = 0;
        }
        // The stack pointer tells the awaited return from a deeper call that passes the same
        // address.
        if (!pc || (pc == stop && ctx->gpr[29] == sp)) break;
    }
    dispatch_depth--;
    ctx->resume_pc = 0;
}

static void run(CpuContext* ctx, u32 pc) { run_until(ctx, pc, 0); }

WEAK const GeneratedBiosModule* current_bios_backend;
WEAK void psx_bios_call(CpuContext* ctx, u32 pc) { run(ctx, pc); }
WEAK void psx_bios_call_until(CpuContext* ctx, u32 pc, u32 stop) { run_until(ctx, pc, stop); }
WEAK int psx_bios_backend_activate(const GeneratedBiosModule* backend) {
    current_bios_backend = backend;
    return 1;
}
WEAK const GeneratedBiosModule* interpreted_bios_backend(const BiosImageInfo* info) {
    static GeneratedBiosModule backend;
    // There is one backend object, so a further call overwrites what an earlier caller was given.
    backend = {info, run, run_until, nullptr, 0, nullptr, 0};
    return &backend;
}
