#include "base/diagnostics.h"

#include "board/cpu_context.h"
#include "bus/cycle_clock.h"
#include "processor/diagnostics_counters.h"
#include "processor/dispatch.h"
#include "processor/game_entry.h"
#include "processor/idle_skip.h"
#include "processor/interpreter.h"
#include "processor/interrupt_poll.h"
#include "processor/precise_slices.h"
#include "processor/recompiled/abi_table.h"
#include "processor/recompiled/code_guards.h"
#include "processor/recompiled/generated_module.h"
#include "processor/recompiled/native_overlays.h"
#include "processor/scheduler.h"

static void show_registers(Diagnostics& out) {
    const CpuContext& cpu = *current_ctx;
    out.add("pc", Hex{cpu.resume_pc}, "hi", Hex{cpu.hi}, "lo", Hex{cpu.lo}, "sr", Hex{cpu.cop0[COP0_SR]},
            "cause", Hex{cpu.cop0[COP0_CAUSE]}, "epc", Hex{cpu.cop0[COP0_EPC]});
    out.add("gpr", cpu.gpr, "gte_data", cpu.gte_data, "gte_control", cpu.gte_ctrl);
}

static void show_polls(Diagnostics& out) {
    u64 recheck, delivered, refused;
    u32 this_frame, in_exception;
    irq_poll_stats(nullptr, &this_frame, &in_exception, &recheck, &delivered, &refused);
    out.add("outside_handlers_this_frame", this_frame, "in_exception", in_exception, "recheck_cycles",
            recheck, "delivered", delivered, "refused_nested", refused);
    IrqPollPaths p;
    irq_poll_path_stats(&p);
    out.add("polls", p.polls, "slow", p.slow, "masked", p.masked, "nothing_pending", p.nothing_pending,
            "judged", p.judged, "vblanks_delivered", irq_poll_counters.vblanks);
    IrqDeliverableStats d;
    irq_deliverable_stats(&d);
    out.add("overlays_asked", d.asked, "for_a_switch", d.for_a_switch, "not_accepted", d.masked, "too_early",
            d.too_early, "nested", d.nested, "deliverable", d.deliverable);
    out.add("exceptions", get_exception_epoch(), "exception_state", get_exception_state(), "last_pc",
            Hex{get_irq_chk_pc()}, "last_cycle", (i64)get_irq_chk_cyc(), "target_pc",
            Hex{get_checkpoint_target_pc()}, "latched_pc", Hex{get_dirty_resume()}, "latched_site",
            get_dirty_resume_site(), "slow_since_load", get_tot_chk(), "quiet_since_load", get_fast_m());
    out.newest("deliveries", irqctx_ring_copy, [&](const IrqContextRecord& r) {
        out.add("seq", r.sequence, "cycle", r.cycle, "vblank", r.vblank, "epc", Hex{r.epc}, "exit_pc",
                Hex{r.exit_pc}, "result", r.result, "same_thread", r.same_thread, "restored", r.restored);
        out.add("v0_before", Hex{r.v0_saved}, "v0_after", Hex{r.v0_exit}, "v1_before", Hex{r.v1_saved},
                "v1_after", Hex{r.v1_exit});
    });
}

static void show_dispatch(Diagnostics& out) {
    const DispatchCounters& c = dispatch_counters;
    out.add("dispatches", dispatch_count, "redispatches", redispatch_count, "depth", dispatch_depth,
            "running", dispatch_in_progress(), "latch_sets", resume_latch_sets, "latch_clears",
            resume_latch_clears);
    out.add("interpreter_entries", c.interpreter_entries, "instructions", interp_instruction_count,
            "overlay_instructions", dispatch_instructions_from(overlay_region_floor), "poll_redirects",
            c.poll_redirects, "spaced_polls", c.spaced_polls, "largest_poll_gap", c.largest_poll_gap,
            "zero_resumes", c.zero_resumes, "faults", interp_run_fault.count);
    out.add("sentinel_dispatches", c.sentinel_dispatches, "sentinel_redirects", c.sentinel_redirects);
    out.object("first_zero_resume", [&] {
        out.add("target", Hex{c.zero_resume_target}, "ra", Hex{c.zero_resume_ra}, "in_exception",
                c.zero_resume_exception, "latched_pc", Hex{c.zero_resume_dirty});
    });
    out.newest("interpreted", dispatch_busiest_entries, [&](const DispatchEntryStat& s) {
        out.add("address", Hex{s.physical}, "instructions", s.instructions, "entries", s.entries,
                "fresh_entries", s.fresh_entries, "overlay_crc", Hex{s.overlay_crc}, "ra", Hex{s.ra});
    });
    out.ring("unknown", unknown_dispatch_count(), 65536, [&](u64 sequence) {
        UnknownDispatchRecord r;
        unknown_dispatch_record_get(&r, sequence);
        out.add("frame", r.frame, "target", Hex{r.target}, "ra", Hex{r.ra}, "a0", Hex{r.a0}, "a1", Hex{r.a1});
    });
}

// How often the game's own frame and display functions were entered.
static void show_calls_by_frame(Diagnostics& out) {
    const auto show = [&](const char* name, const PerFrameCounter& c) {
        out.object(name, [&] {
            out.add("most", c.max_per_frame, "frame", (i32)c.current_frame, "count", c.current_count);
            out.ring("frames", c.history_length, std::size(c.history), [&](u64 n) {
                const auto& r = c.history[n % std::size(c.history)];
                out.add("frame", r.frame, "count", r.count, "cycle", r.cycle);
            });
        });
    };
    show("reentry_interp_8001A954", reentry_interp_8001A954);
    show("dispatch_8001A954", dispatch_8001A954);
    show("dispatch_80046264", dispatch_80046264);
}

static void show_interpreted_calls(Diagnostics& out) {
    out.ring("interpreted_calls", interp_call_trace_count(), 64, [&](u64 sequence) {
        const InterpCallRecord* const held = interp_call_trace_record(sequence);
        if (!held) return; // the game goes on
        const InterpCallRecord r = *held;
        const auto state = [&](const char* name, const InterpCallState& s) {
            out.object(name, [&] {
                out.add("pc", Hex{s.resume_pc}, "ra", Hex{s.ra}, "sp", Hex{s.sp}, "s0", Hex{s.s0}, "s3",
                        Hex{s.s3});
            });
        };
        out.add("frame", r.frame, "cycle", r.cycle, "caller", Hex{r.caller}, "target", Hex{r.target},
                "outcome", r.outcome, "v0", Hex{r.v0}, "dispatches", r.dispatches, "interpreter_runs",
                r.interpreter_runs, "polls", r.polls, "function", Hex{r.dispatch_key});
        out.add("resume_latch", r.resume_latch, "rfe_seen", r.rfe_seen, "exception_result",
                r.exception_result, "exception_state", r.exception_state);
        state("before", r.before);
        state("after", r.after);
    });
}

static void show_code_guards(Diagnostics& out) {
    u32 written = 0, diverged = 0, rewritten = 0;
    for (u32 i = 0; i < code_page_words_in_use(); i++) {
        written += (u32)__builtin_popcount(text_written_word(i));
        diverged += (u32)__builtin_popcount(text_diverged_word(i));
        rewritten += (u32)__builtin_popcount(code_page_dirty_word(i));
    }
    u64 mismatches;
    NativeMismatch last;
    text_image_mismatch(&mismatches, &last);
    out.add("rewritten_pages", rewritten, "written_text_pages", written, "diverged_text_pages", diverged,
            "divergences", text_divergence_count_get(), "fallbacks", interp_fallback_count_get(),
            "mismatches", mismatches, "last_mismatch", Hex{last.address}, "changed_functions",
            text_functions_changed());
    KblessStats k;
    kbless_stats(&k);
    out.add("kernel_functions", k.functions, "kernel_blessed", k.blessed, "kernel_rejected", k.rejected,
            "kernel_answers", k.blessed_answers, "kernel_comparisons", k.computations, "kernel_resets",
            k.resets, "kernel_patch_ranges", k.patch_ranges, "kernel_patch_ranges_skipped",
            k.patch_ranges_skipped);
}

static void show_segment_misses(Diagnostics& out) {
    out.add("unique", segment_miss_unique(), "last_frame", segment_miss_frame());
    out.ring("records", segment_miss_total(), 4096, [&](u64 sequence) {
        if (const SegmentMissRecord* r = segment_miss_get(sequence))
            out.add("from", Hex{r->from}, "to", Hex{r->to}, "ra", Hex{r->ra}, "sp", Hex{r->sp}, "frame",
                    r->frame, "kind", segment_miss_kind_name(r->kind));
    });
}

static void show_traced_functions(Diagnostics& out) {
    out.list("filter", [&] {
        for (u32 index = 0; index < fntrace_filter_count(); index++)
            out.add(nullptr, Hex{fntrace_filter_get(index)});
    });
    out.ring("entries", fntrace_seq(), 4096, [&](u64 sequence) {
        if (const FunctionEntryTraceRecord* r = fntrace_record(sequence))
            out.add("frame", r->frame, "pc", Hex{r->pc}, "ra", Hex{r->ra}, "sp", Hex{r->sp}, "a0", Hex{r->a0},
                    "a1", Hex{r->a1}, "a2", Hex{r->a2}, "a3", Hex{r->a3}, "s3", Hex{r->s3});
    });
}

static void show_precise_slices(Diagnostics& out) {
    const PreciseSliceStats& s = precise_slice_stats;
    out.add("enabled", precise_slice_enabled, "slices", s.slices, "interrupts", s.interrupts, "entry_pc",
            Hex{s.entry_pc}, "entry_word", Hex{s.entry_word}, "exit_pc", Hex{s.exit_pc}, "exit_reason",
            s.exit_reason, "exit_dispatchable", s.exit_dispatchable, "exit_rewritten", s.exit_rewritten,
            "exit_in_game", s.exit_in_game, "iterations", s.iterations);
    out.object("last_poll", [&] {
        out.add("pc", Hex{s.last_poll.pc}, "i_stat", Hex{s.last_poll.i_stat}, "i_mask",
                Hex{s.last_poll.i_mask}, "sr", Hex{s.last_poll.sr});
    });
}

void processor_diagnostics(Diagnostics& out) {
    out.add("time", psx_guest_time_now(), "game_reached", game_entry_reached(),
            "host_threads_per_guest_thread", !hle_scheduler_enabled(), "idle_skip", idle_skip_enabled());
    if (current_ctx) out.object("registers", [&] { show_registers(out); });
    const IdleSkipStats& idle = idle_skip_stats;
    out.object("skipped_waits",
               [&] { out.add("jumps", idle.jumps, "cycles", idle.cycles, "pc", Hex{idle.pc}); });
    out.object("interrupt_polls", [&] { show_polls(out); });
    out.object("dispatch", [&] { show_dispatch(out); });
    out.object("calls_by_frame", [&] { show_calls_by_frame(out); });
    out.object("code", [&] { show_code_guards(out); });
    out.object("segment_misses", [&] { show_segment_misses(out); });
    out.object("function_trace", [&] { show_traced_functions(out); });
    out.newest("stack_switches", stack_switch_copy, [&](const StackSwitchRecord& r) {
        out.add("cycle", r.cycle, "frame", r.frame, "old_sp", Hex{r.old_sp}, "new_sp", Hex{r.new_sp}, "pc",
                Hex{r.pc}, "ra", Hex{r.ra}, "thread", Hex{r.thread});
    });
    out.ring("function_entries", entry_trace.sequence, std::size(entry_trace.records), [&](u64 sequence) {
        const EntryTraceRecord& r = entry_trace.records[sequence % std::size(entry_trace.records)];
        out.add("cycle", r.cycle, "pc", Hex{r.pc}, "ra", Hex{r.ra}, "sp", Hex{r.sp});
    });
    out.object("precise_slices", [&] { show_precise_slices(out); });
    show_interpreted_calls(out);
    out.list("watched_crossings", [&] {
        for (int index = 0; index < xprobe_watch_count(); index++)
            if (u32 address; xprobe_watch_get(index, &address)) out.add(nullptr, Hex{address});
    });
    out.json("crossings", xprobe_json);
}
