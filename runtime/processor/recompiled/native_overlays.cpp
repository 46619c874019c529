#include "processor/recompiled/native_overlays.h"

void* native_overlay_frame;
u32 native_unit_depth;
u8 native_switch_request, native_switch_pending;
u8 native_overlay_watch_armed, native_overlay_watch_interrupted;
void (*native_unwind_hook)(void);
int native_overlay_dispatch(CpuContext*, u32) { return 0; }
int native_overlay_try_from_interpreter(CpuContext*, u32, u32) { return 0; }
void native_overlay_escape() { native_overlay_executing = 0; }
void native_overlay_unwind_check(u64) {
    if (void (*hook)(void) = native_unwind_hook) {
        native_unwind_hook = nullptr;
        hook();
    }
}
void native_overlay_record_snapshot(u32, const u32*, CpuContext*, u32) {}
void overlay_cache_clear() {}
void overlay_cache_rescan() {}
void overlay_cache_preload_resident() {}

NativeOverlayCandidate* native_overlay_candidates;
u32 native_overlay_candidate_count;
const u32* native_overlay_active;
u32 native_overlay_active_count, native_overlay_usable_count, native_overlay_blacklisted_count;
NativeSelfModifyingWrite native_last_self_modifying_write;
u8 overlays_active;
const u32* native_entry_bitmap;
u32 overlay_crc;
void overlay_validation_cache_clear() {}

u32 native_irq_poll_nesting;

OverlayLoaderStats overlay_loader_stats;
char autocompile_degraded_reason[640];
