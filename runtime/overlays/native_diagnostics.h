// What is known of compiled overlays, as JSON: the loaded functions, the cache's libraries, the last calls,
// and what the comparison with the interpreter has found. Each answers with the text's length; elements that
// don't fit are left out.
#pragma once

#include "base/types.h"

#include <string>
#include <vector>

int native_overlay_status_json(char* buffer, int size);
int native_overlay_candidates_json(char* buffer, int size);
int native_overlay_candidates_at_json(u32 address, char* buffer, int size);
int native_overlay_index_json(u32 address, char* buffer, int size); // functions of the cache at this address
int native_overlay_divergence_regs_json(char* buffer, int size);    // of the run's first one
int native_overlay_shadow_json(char* buffer, int size);

struct NativeOverlayStatus {
    bool active;
    i32 valid_count, regions_checked;
    std::string cache_root, game;
    std::vector<u32> checked_regions; // where loaded code has been looked for in the cache, the first of them
    u32 last_crc;
    i32 last_file_found;
};
NativeOverlayStatus native_overlay_status(size_t regions_wanted);

// Outputs may be null.
struct SelfModification { // the last store of a compiled function into its own code
    u32 pc, address, width;
};
void native_overlay_stats(u32* loads, u32* invalidations, u32* revalidations, u64* native, u64* interpreted,
                          u64* stale_blocked, SelfModification* last);
void native_overlay_validation_stats(i32* valid, u64* self_modifications, u32* candidates, u32* loads,
                                     u32* last_crc, u64* compared, u64* failed);
i32 native_overlay_valid_count();
u64 native_overlay_fast_validations();
u32 native_overlay_page_nodes();
int native_overlay_page_overflow();
u32 native_overlay_indexed_count();
int native_overlay_index_overflow();
u64 native_overlay_dropped();
u64 native_overlay_duplicates();
void native_overlay_outside_kseg0(u64* native, u64* interpreted); // dispatches of targets there
