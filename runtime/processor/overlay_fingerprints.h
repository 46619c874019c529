// PSX_OVERLAY_FP_LOG: registers before and after each run of an address that a compiled overlay could take,
// so that native and interpreted runs can be compared.
#pragma once

#include "base/types.h"
#include "board/cpu_context.h"

typedef struct OverlayFingerprint {
    u32 target; // 0 = not logged
    u32 before[34];
} OverlayFingerprint;

int overlay_fp_log_enabled(void);
void snapshot_regs_from_context(const CpuContext* ctx, u32* out); // 34 of them
void native_overlay_record_snapshot(u32 target, const u32* before, const CpuContext* after, int native);
// The same around a run, for the addresses that matter.
void overlay_fingerprint_begin(OverlayFingerprint* f, const CpuContext* ctx, u32 target);
void overlay_fingerprint_end(const OverlayFingerprint* f, const CpuContext* ctx, int handled_natively);
// All of them as a JSON list; answers how many, -1 when the file can't be written.
int native_overlay_dump_snapshots(const char* path);
