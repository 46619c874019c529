#include "base/diagnostics.h"

#include "overlays/capture.h"
#include "overlays/compile_runner.h"
#include "overlays/library_cache.h"
#include "overlays/native_diagnostics.h"
#include "processor/overlay_fingerprints.h"
#include "processor/recompiled/abi_table.h"
#include "processor/recompiled/overlay_diff.h"

static void show_counters(Diagnostics& out) {
    u32 loads, invalidations, revalidations, candidates, crc;
    u64 native, interpreted, stale, self_modifications, compared, failed;
    SelfModification last;
    native_overlay_stats(&loads, &invalidations, &revalidations, &native, &interpreted, &stale, &last);
    native_overlay_validation_stats(nullptr, &self_modifications, &candidates, nullptr, &crc, &compared,
                                    &failed);
    out.add("valid", native_overlay_valid_count(), "candidates", candidates, "last_crc", Hex{crc}, "loads",
            loads, "invalidations", invalidations, "revalidations", revalidations, "native", native,
            "interpreted", interpreted, "stale", stale, "crc_validations", compared, "failed_validations",
            failed);
    out.add("self_modifications", self_modifications, "self_modification_pc", Hex{last.pc},
            "self_modification_address", Hex{last.address}, "self_modification_width", last.width);
    native_overlay_outside_kseg0(&native, &interpreted);
    out.add("outside_kseg0_native", native, "outside_kseg0_interpreted", interpreted, "fast_validations",
            native_overlay_fast_validations(), "dropped", native_overlay_dropped(), "duplicates",
            native_overlay_duplicates(), "page_nodes", native_overlay_page_nodes(), "page_overflow",
            native_overlay_page_overflow(), "indexed_functions", native_overlay_indexed_count(),
            "index_overflow", native_overlay_index_overflow());
}

static void show_cache(Diagnostics& out) {
    const NativeOverlayStatus s = native_overlay_status(Diagnostics::NEWEST);
    out.add("active", s.active, "game", s.game, "regions_checked", s.regions_checked, "last_file_found",
            s.last_file_found);
    out.list("checked_regions", [&] {
        for (const u32 region : s.checked_regions) out.add(nullptr, Hex{region});
    });
}

static void show_switches(Diagnostics& out) {
    const NativeLayer& n = native_layer;
    u32 every, blocked[NATIVE_BLOCKS_MAX];
    u64 skipped, checks[6];
    const int rate_limit = native_irq_ratelimit_get(&every, &skipped);
    native_irq_counters(checks);
    const int blocks = native_block_list(blocked, NATIVE_BLOCKS_MAX);
    out.add("frozen", n.freeze, "last_note", n.last_note, "bailouts", n.bailouts, "blocked",
            std::vector(blocked, blocked + blocks), "block_refusals", native_block_refusals());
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
    out.object("cache", [&] { show_cache(out); });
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
    u32 first;
    native_overlay_shadow_stats(nullptr, nullptr, &first);
    out.add("first_divergence_at", Hex{first});
    out.json("first_divergence", native_overlay_divergence_regs_json);
    if (overlay_fp_log_enabled())
        out.add("register_snapshots", native_overlay_dump_snapshots("psx_register_snapshots.json"));
}
