// A frame in which the game sends the GPU nothing is a stall; where the processor stood then is collected.
#include "frontend/frames/post_load_probe.h"

#include "base/environment.h"
#include "base/host_services.h"
#include "bios/bios_modules.h"
#include "board/interrupts.h"
#include "bus/cycle_clock.h"
#include "bus/memory_bus.h"
#include "drive/cdrom.h"
#include "drive/cdrom_trace.h"
#include "gpu/display.h"
#include "gpu/gpu.h"
#include "gpu/opengl/presentation.h"
#include "gpu/opengl/vram_copies.h"
#include "processor/dispatch.h"
#include "processor/idle_skip.h"
#include "processor/interpreter.h"
#include "processor/interrupt_poll.h"
#include "processor/recompiled/abi_table.h"
#include "processor/recompiled/generated_module.h"
#include "processor/scheduler.h"

#include <SDL3/SDL_timer.h>

#include <cstdio>

typedef unsigned long long ull;
constexpr i32 PROBED_FRAMES = 300;

// Everything that is shown as what one frame added to it.
struct Counters {
    u64 gp0, shown, skipped, dirty_marks, frames, cycles, ticks;
    u64 interrupts, vblanks;
    u64 interpreter_entries, instructions, spaced_polls, stores;
    u64 vblanks_acknowledged;
    IrqPollPaths paths;
    u64 overlay_checks[6];
    IdleSkipStats idle;
    EventClockStats clock;
};

struct PcTable {
    const char* name;
    struct {
        u32 pc, count;
    } entries[8];
    u32 used;

    void add(u32 pc) {
        if (!pc) return;
        for (u32 i = 0; i < used; i++)
            if (entries[i].pc == pc) return (void)entries[i].count++;
        if (used < 8) entries[used++] = {pc, 1};
    }
    void print(const char* when) const {
        if (!used) return;
        fprintf(stderr, "post_load_probe %s (%s):", name, when);
        for (u32 i = 0; i < used; i++) fprintf(stderr, " 0x%08X×%u", entries[i].pc, entries[i].count);
        fputc('\n', stderr);
    }
};

static struct {
    i32 calls, left;
    Counters before;
    u64 shown, skipped, dirty_marks, gp0; // totals
    i32 stalled_frames;
    PcTable stall_pcs, live_pcs;
} probe;

static Counters count_now() {
    Counters now = {.gp0 = gpu_gp0_word_count(),
                    .shown = gl_present_count,
                    .skipped = gl_skipped_presents,
                    .dirty_marks = gl_stats.dirty_marks,
                    .frames = frame_number,
                    .cycles = cycle_counter,
                    .ticks = SDL_GetPerformanceCounter(),
                    .interrupts = irq_poll_counters.delivered,
                    .vblanks = irq_poll_counters.vblanks,
                    .interpreter_entries = dispatch_counters.interpreter_entries,
                    .instructions = interp_instruction_count,
                    .spaced_polls = dispatch_counters.spaced_polls,
                    .stores = guest_store_count,
                    .vblanks_acknowledged = vblank_acknowledge_count(),
                    .paths = {},
                    .overlay_checks = {},
                    .idle = idle_skip_stats,
                    .clock = event_clock_stats};
    event_clock_stats.longest = 0;
    irq_poll_path_stats(&now.paths);
    native_irq_counters(now.overlay_checks);
    return now;
}

void post_load_probe_arm() {
    static const char* const text = env_text("PSX_POST_LOAD_PROBE");
    if (!text || *text != '1') return;
    probe = {};
    probe.left = PROBED_FRAMES;
    probe.before = count_now();
    probe.stall_pcs.name = "stall_pcs";
    probe.live_pcs.name = "live_pcs";
    fprintf(
        stderr,
        "savestate: post_load_probe armed (300 vblanks; PSX_POST_LOAD_PROBE=1; live_pc/ci/adv diag on)\n");
}

static void print_detail(const Counters& now, bool boosted, bool presented) {
    const Counters& before = probe.before;
    const CpuContext* ctx = current_ctx;
    const u32 sr = ctx ? ctx->cop0[COP0_SR] : 0;
    DisplayGeometry display;
    get_display_geometry(&display);
    CdromDebugSnapshot cd;
    cdrom_get_debug_snapshot(&cd);
    const auto checks = [&](int kind) {
        return (ull)(now.overlay_checks[kind] - before.overlay_checks[kind]);
    };
    fprintf(
        stderr,
        "post_load_probe #%d: live=0x%08X ra=0x%08X irq_pc=0x%08X resume=0x%08X func=0x%08X store=0x%08X idle=0x%08X unit=%d disp=%d turbo=%d reached=%d swap=%llu skip=%llu dirty_marks=%llu force=%d rect_dirty=%d fb=%ux%u@(%u,%u) dis=%d d24=%d gp0=%llu ",
        probe.calls, dispatch_key, ctx ? ctx->gpr[31] : 0, irq_chk_pc, ctx ? ctx->resume_pc : 0,
        current_function_pc, store_pc, now.idle.pc, (int)exec_context_tag, dispatch_depth, boosted, presented,
        (ull)(now.shown - before.shown), (ull)(now.skipped - before.skipped),
        (ull)(now.dirty_marks - before.dirty_marks), gl_present_forced(),
        gl_vram_rect_dirty(display.x, display.y, display.width, display.height), (u32)display.width,
        (u32)display.height, (u32)display.x, (u32)display.y, display.display_off, display.colour24,
        (ull)(now.gp0 - before.gp0));
    fprintf(
        stderr,
        "cd(pend=%d cmd=0x%02X dly=%d read=%d rdly=%d xa=%d wait=%d boost=%d) exc=%d cool=%d istat=0x%X imask=0x%X vb(r=%llu d=%llu a=%llu) tcb=0x%08X gp9f8=%d gpA48=%d ",
        cd.second_pending, cd.second_command, cd.second_delay, cd.reading, cd.sector_countdown,
        (int)cdrom_xa_streaming(), (int)cdrom_playing_audio(), cdrom_post_load_boost_left(), exception_state,
        cd.irq_due_delay, i_stat, i_mask, (ull)(now.frames - before.frames),
        (ull)(now.vblanks - before.vblanks), (ull)(now.vblanks_acknowledged - before.vblanks_acknowledged),
        current_ctx ? current_tcb(current_ctx) : 0, 0, 0);
    fprintf(
        stderr,
        "dirty_blks=%llu dins=%llu dpump=%llu stores=%llu sr=0x%08X iec=%d im2=%d cause=0x%08X cyc=%llu host_ms=%.2f chk(e=%llu fsr=%llu fn=%llu mid=%llu eval=%llu irq=%llu) ci(unit=%llu supp=%llu none=%llu sr=%llu deliv=%llu enter=%llu) adv(n=%llu sum=%llu max=%u svc=%llu) idle_skip(n=%llu cyc=%llu) hz(n=%llu cyc=%llu)\n",
        (ull)(now.interpreter_entries - before.interpreter_entries),
        (ull)(now.instructions - before.instructions), (ull)(now.spaced_polls - before.spaced_polls),
        (ull)(now.stores - before.stores), sr, sr & 1, sr >> 10 & 1, ctx ? ctx->cop0[COP0_CAUSE] : 0,
        (ull)(now.cycles - before.cycles),
        (double)(now.ticks - before.ticks) * 1000 / (double)SDL_GetPerformanceFrequency(),
        (ull)(now.paths.polls - before.paths.polls), (ull)(now.paths.masked - before.paths.masked),
        (ull)(now.paths.nothing_pending - before.paths.nothing_pending),
        (ull)(now.paths.slow - before.paths.slow), (ull)(now.paths.judged - before.paths.judged),
        (ull)(now.interrupts - before.interrupts), checks(0), checks(1), checks(2), checks(3), checks(4),
        checks(5), (ull)(now.clock.catch_ups - before.clock.catch_ups),
        (ull)(now.clock.cycles - before.clock.cycles), now.clock.longest,
        (ull)(now.clock.steps - before.clock.steps), (ull)(now.idle.jumps - before.idle.jumps),
        (ull)(now.idle.cycles - before.idle.cycles), (ull)(now.clock.deadlines - before.clock.deadlines),
        (ull)(now.clock.cycles_ahead - before.clock.cycles_ahead));
}

static void end_stall() {
    fprintf(
        stderr,
        "post_load_probe STALL_END at #%d after %d vblanks (irq_pc=0x%08X resume=0x%08X func=0x%08X live=0x%08X ra=0x%08X unit=%d disp=%d)\n",
        probe.calls, probe.stalled_frames, irq_chk_pc, current_ctx ? current_ctx->resume_pc : 0,
        current_function_pc, dispatch_key, current_ctx ? current_ctx->gpr[31] : 0, (int)exec_context_tag,
        dispatch_depth);
    probe.stall_pcs.print("end");
    probe.live_pcs.print("end");
    probe.stall_pcs.used = probe.live_pcs.used = 0;
    probe.stalled_frames = 0;
}

void post_load_probe(bool boosted, bool presented) {
    if (!probe.left) return;
    probe.calls++;
    probe.left--;
    const Counters now = count_now();
    const bool draws = now.gp0 != probe.before.gp0;
    probe.shown += now.shown - probe.before.shown;
    probe.skipped += now.skipped - probe.before.skipped;
    probe.dirty_marks += now.dirty_marks - probe.before.dirty_marks;
    probe.gp0 += now.gp0 - probe.before.gp0;
    if (!draws) {
        probe.stalled_frames++;
        probe.stall_pcs.add(irq_chk_pc ? irq_chk_pc : current_ctx ? current_ctx->resume_pc : 0);
        probe.stall_pcs.add(store_pc);
        probe.live_pcs.add(dispatch_key);
    } else if (probe.stalled_frames) {
        end_stall();
    }
    if (!draws || probe.calls <= 32 || probe.calls % 15 == 0 || !probe.left)
        print_detail(now, boosted, presented);
    probe.before = now;
    if (probe.left) return;
    if (probe.stalled_frames) {
        probe.stall_pcs.print("done-still-stalled");
        probe.live_pcs.print("done-still-stalled");
    }
    fprintf(stderr, "post_load_probe DONE: n=%d swap_tot=%llu skip_tot=%llu dirty_tot=%llu gp0_tot=%llu\n",
            probe.calls, (ull)probe.shown, (ull)probe.skipped, (ull)probe.dirty_marks, (ull)probe.gp0);
}
