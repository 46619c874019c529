#include "base/diagnostics.h"

#include "overlays/capture.h"
#include "overlays/compile_runner.h"
#include "overlays/library_cache.h"
#include "overlays/native_diagnostics.h"
#include "processor/overlay_fingerprints.h"
#include "processor/recompiled/abi_table.h"

static void show_counters(Diagnostics& out) {
    const NativeStats& s = native_stats;
    out.add("valid", s.valid_count, "regions_checked", s.regions_checked, "last_crc", Hex{s.last_crc},
            "loads", s.loads, "invalidations", s.invalidations, "revalidations", s.revalidations, "native",
            s.native_dispatches, "interpreted", s.interpreted_dispatches, "stale", s.stale_blocked);
    out.add("fast_validations", s.fast_validations, "crc_validations", s.crc_validations,
            "failed_validations", s.failed_validations, "outside_kseg0_native", s.outside_kseg0_native,
            "outside_kseg0_interpreted", s.outside_kseg0_interpreted, "dropped", s.dropped_candidates,
            "duplicates", s.duplicate_pairs, "page_nodes", s.page_nodes, "page_overflow", s.page_overflow,
            "indexed_functions", indexed_functions.size(), "index_overflow", function_index_overflow);
    out.add("self_modifications", s.self_modifications, "self_modification_pc", Hex{s.self_modification_pc},
            "self_modification_address", Hex{s.self_modification_address});
}

static void show_switches(Diagnostics& out) {
    const NativeLayer& n = native_layer;
    u32 every, blocked[NATIVE_BLOCKS_MAX];
    u64 skipped, checks[6];
    const int rate_limit = native_irq_ratelimit_get(&every, &skipped);
    native_irq_counters(checks);
    const int blocks = native_block_list(blocked, NATIVE_BLOCKS_MAX);
    out.add("active", n.active, "frozen", n.freeze, "last_note", n.last_note, "bailouts", n.bailouts,
            "blocked", std::vector(blocked, blocked + blocks), "block_refusals", native_block_refusals());
    out.add("interrupt_checks", checks, "rate_limit", rate_limit, "check_every", every, "skipped", skipped,
            "defer_depth", native_irq_defer_depth());
    NativeWatch w;
    native_watch_read(&w);
    if (w.address)
        out.object("watched", [&] {
            out.add("address", Hex{w.address}, "hits", w.hits, "outcome", w.outcome, "candidate", w.candidate,
                    "ranges", w.ranges, "containing", w.containing, "valid", w.valid, "entry", Hex{w.entry});
        });
}

static void show_captures(Diagnostics& out) {
    const OverlayCaptureStats& s = overlay_capture_stats;
    out.add("blocks", overlay_capture_noted_blocks(), "triggers", s.triggers, "compilations", s.compilations,
            "repeats", s.repeats, "last_dispatch_delta", s.last_dispatch_delta, "last_decision",
            overlay_capture_last_decision(), "compiler_runs", overlay_autocompile_runs());
    out.json("compiler", overlay_autocompile_status_json());
}

void overlays_diagnostics(Diagnostics& out) {
    out.object("counters", [&] { show_counters(out); });
    out.object("switches", [&] { show_switches(out); });
    out.object("captures", [&] { show_captures(out); });
    out.json("calls", native_overlay_status_json, 1 << 16);
    out.json("functions", native_overlay_candidates_json);
    const u32 here = current_ctx ? current_ctx->resume_pc : 0;
    out.json("functions_here",
             [&](char* buffer, int size) { return native_overlay_candidates_at_json(here, buffer, size); });
    out.json("library_functions_here",
             [&](char* buffer, int size) { return native_overlay_index_json(here, buffer, size); });
    out.json("comparison", native_overlay_shadow_json);
    out.json("first_divergence", native_overlay_divergence_regs_json);
    out.add("register_snapshots", overlay_fingerprint_count());
}
