#include "overlays/native_diagnostics.h"

#include "base/json_text.h"
#include "overlays/library_cache.h"
#include "processor/recompiled/abi_table.h"
#include "processor/recompiled/native_overlays.h"
#include "processor/recompiled/overlay_diff.h"

#include <algorithm>
#include <iterator>

typedef unsigned long long ull;

int native_overlay_status_json(char* buffer, int size) {
    JsonText json = {buffer, size, 3};
    json.add(
        "{\"native_exec\":%d,\"calls_total\":%llu,\"would_run\":%llu,\"in_progress\":\"0x%08X\",\"recent\":[",
        native_layer.execution, (ull)native_stats.calls, (ull)native_stats.would_run,
        host_nesting.running.native_entry);
    const NativeCallRecord* newest =
        std::ranges::max_element(native_call_ring, {}, &NativeCallRecord::sequence);
    const u32 start = (u32)(newest - native_call_ring);
    for (u32 age = 0; age < NATIVE_CALLS_TRACED; age++) {
        const NativeCallRecord& r = native_call_ring[(start - age) % NATIVE_CALLS_TRACED];
        if (!r.sequence ||
            !json.add("%s{\"addr\":\"0x%08X\",\"crc\":\"0x%08X\",\"frame\":%u,\"seq\":%llu,\"returned\":%d}",
                      age ? "," : "", r.address, r.crc, r.frame, (ull)r.sequence, r.returned))
            break;
    }
    return json.end("]}");
}

// `place` adds where the candidate stands.
static bool add_candidate(JsonText& json, u32 index, bool first, bool place) {
    const NativeCandidate& c = native_candidates[index];
    u32 live;
    const int whole = native_code_live_crc(&c.code, &live);
    char number[32] = "", segment[32] = "", touch[32] = "";
    if (place) {
        snprintf(number, sizeof number, "\"index\":%u,", index);
        snprintf(segment, sizeof segment, "\"seg\":\"0x%08X\",", c.segment);
        snprintf(touch, sizeof touch, ",\"device_touch\":%d", c.device_touch);
    }
    return json.add(
        "%s{%s\"addr\":\"0x%08X\",%s\"state\":%d,\"nranges\":%u,\"crc\":\"0x%08X\",\"live\":\"0x%08X\",\"match\":%d,\"val_gen\":%u,\"gen\":%u,\"dll\":%d,\"diff_passes\":%u%s}",
        first ? "" : ",", number, c.address, segment, c.code.state, c.code.range_count, c.code.crc, live,
        whole && live == c.code.crc, c.code.epochs, native_code_epochs(&c.code), c.library, c.diff_passes,
        touch);
}

int native_overlay_candidates_json(char* buffer, int size) {
    JsonText json = {buffer, size, 2};
    json.add("[");
    for (u32 i = 0; i < native_candidate_count && add_candidate(json, i, !i, false); i++) {
    }
    return json.end("]");
}

int native_overlay_candidates_at_json(u32 address, char* buffer, int size) {
    JsonText json = {buffer, size, 2};
    json.add("[");
    bool first = true;
    for (u32 i = 0; i < native_candidate_count; i++) {
        if (native_candidates[i].address != (address & 0x1FFFFFFF)) continue;
        if (!add_candidate(json, i, first, true)) break;
        first = false;
    }
    return json.end("]");
}

int native_overlay_index_json(u32 address, char* buffer, int size) {
    const u32 physical = address & 0x1FFFFFFF;
    JsonText json = {buffer, size, 3};
    json.add("{\"recovered_region\":\"0x%08X\",\"entries\":[", overlay_recovered_region(physical));
    bool first = true;
    for (size_t i = 0; i < indexed_functions.size(); i++) {
        const IndexedFunction& function = indexed_functions[i];
        if ((function.address & 0x1FFFFFFF) != physical) continue;
        const CachedLibrary& library = cached_libraries[function.library];
        u32 live;
        const int whole = native_code_live_crc(&function.code, &live);
        if (!json.add(
                "%s{\"li\":%zu,\"ci\":%u,\"region\":\"0x%08X\",\"entry\":\"0x%08X\",\"file\":\"%s\",\"funcs\":%d,\"indexed\":%d,\"loaded\":%d,\"crc\":\"0x%08X\",\"live\":\"0x%08X\",\"match\":%d,\"contains\":%d}",
                first ? "" : ",", i, function.library, library.region, function.address,
                json_escape(library.path.substr(library.path.rfind('/') + 1)).c_str(), library.functions(),
                library.indexed, library.loaded, function.code.crc, live, whole && live == function.code.crc,
                1))
            break;
        first = false;
    }
    return json.end("]}");
}

int native_overlay_divergence_regs_json(char* buffer, int size) {
    static const char* const names[] = {"zero", "at", "v0", "v1", "a0", "a1", "a2", "a3", "t0", "t1", "t2",
                                        "t3",   "t4", "t5", "t6", "t7", "s0", "s1", "s2", "s3", "s4", "s5",
                                        "s6",   "s7", "t8", "t9", "k0", "k1", "gp", "sp", "fp", "ra"};
    const OverlayDiffStats& s = overlay_diff_stats;
    const u32 *native = s.first_native, *interpreted = s.first_interpreted;
    JsonText json = {buffer, size, 2};
    json.add("{\"captured\":%d,\"addr\":\"0x%08X\",\"regs\":[", s.divergences != 0, s.first_address);
    bool first = true;
    for (int r = 0; r < 32; r++) {
        if (native[r] == interpreted[r]) continue;
        json.add("%s{\"r\":%d,\"name\":\"%s\",\"native\":\"0x%08X\",\"interp\":\"0x%08X\"}", first ? "" : ",",
                 r, names[r], native[r], interpreted[r]);
        first = false;
    }
    json.add(
        "],\"hi\":{\"native\":\"0x%08X\",\"interp\":\"0x%08X\"},\"lo\":{\"native\":\"0x%08X\",\"interp\":\"0x%08X\"}",
        native[32], interpreted[32], native[33], interpreted[33]);
    return json.end("}");
}

int native_overlay_shadow_json(char* buffer, int size) {
    const OverlayDiffStats& s = overlay_diff_stats;
    JsonText json = {buffer, size, 3};
    json.add(
        "{\"diff_mode\":%d,\"shadow_calls\":%llu,\"divergences\":%llu,\"skipped_device\":%llu,\"interior_gated\":%llu,\"in_shadow\":%d,\"native_exec\":%d,\"escapes\":%u,\"escapes_native\":%u,\"records\":[",
        native_layer.shadow_diff, (ull)s.calls, (ull)s.divergences, (ull)s.skipped_device,
        (ull)s.interior_gated, native_layer.shadow_run, native_layer.execution, s.escapes, s.escapes_native);
    for (u32 i = 0; i < s.record_count; i++) {
        const OverlayDivergence& r = s.records[i];
        const int reg = r.kind == DIVERGED_REGISTER ? r.index : 255;
        if (!json.add(
                "%s{\"seq\":%llu,\"addr\":\"0x%08X\",\"kind\":%d,\"index\":%d,\"reg\":%d,\"reg_native\":\"0x%08X\",\"reg_interp\":\"0x%08X\",\"hi\":%d,\"lo\":%d,\"ram_off\":%lld,\"ram_native\":\"0x%08X\",\"ram_interp\":\"0x%08X\",\"cycle_native\":%llu,\"cycle_interp\":%llu,\"trace_ops\":%u,\"replay_ops\":%u,\"trace_kind\":%d,\"trace_pc\":\"0x%08X\",\"trace_addr\":\"0x%08X\",\"trace_expected\":\"0x%08X\",\"trace_actual\":\"0x%08X\"}",
                i ? "," : "", (ull)r.sequence, r.address, r.kind, r.index, reg, r.native, r.interpreted,
                r.kind == DIVERGED_HI, r.kind == DIVERGED_LO, -1ll, 0, 0, (ull)r.cycles_native,
                (ull)r.cycles_interpreted, r.tape_length, r.tape_replayed, r.tape_kind, r.tape_pc,
                r.tape_address, r.tape_expected, r.tape_actual))
            break;
    }
    return json.end("]}");
}

NativeOverlayStatus native_overlay_status(size_t regions_wanted) {
    const auto& regions = overlay_checked_regions;
    const auto last = regions.begin() + (ptrdiff_t)std::min(regions_wanted, regions.size());
    return {native_layer.active != 0, native_stats.valid_count,    native_stats.regions_checked,
            native_layer.cache_root,  native_layer.game,           {regions.begin(), last},
            native_stats.last_crc,    native_stats.last_file_found};
}

template <typename T> static void give(T* out, T value) {
    if (out) *out = value;
}

void native_overlay_stats(u32* loads, u32* invalidations, u32* revalidations, u64* native, u64* interpreted,
                          u64* stale_blocked, SelfModification* last) {
    const NativeStats& s = native_stats;
    give(loads, s.loads), give(invalidations, s.invalidations), give(revalidations, s.revalidations);
    give(native, s.native_dispatches), give(interpreted, s.interpreted_dispatches);
    give(stale_blocked, s.stale_blocked);
    give(last, {s.self_modification_pc, s.self_modification_address, s.self_modification_width});
}

void native_overlay_validation_stats(i32* valid, u64* self_modifications, u32* candidates, u32* loads,
                                     u32* last_crc, u64* compared, u64* failed) {
    const NativeStats& s = native_stats;
    give(valid, s.valid_count), give(self_modifications, s.self_modifications);
    give(candidates, native_candidate_count), give(loads, s.loads), give(last_crc, s.last_crc);
    give(compared, s.crc_validations), give(failed, s.failed_validations);
}

void native_overlay_outside_kseg0(u64* native, u64* interpreted) {
    give(native, native_stats.outside_kseg0_native);
    give(interpreted, native_stats.outside_kseg0_interpreted);
}

i32 native_overlay_valid_count() { return native_stats.valid_count; }
u64 native_overlay_fast_validations() { return native_stats.fast_validations; }
u32 native_overlay_page_nodes() { return native_stats.page_nodes; }
int native_overlay_page_overflow() { return native_stats.page_overflow; }
u32 native_overlay_indexed_count() { return (u32)indexed_functions.size(); }
int native_overlay_index_overflow() { return function_index_overflow; }
u64 native_overlay_dropped() { return native_stats.dropped_candidates; }
u64 native_overlay_duplicates() { return native_stats.duplicate_pairs; }
