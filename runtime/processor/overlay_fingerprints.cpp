#include "processor/overlay_fingerprints.h"

#include "base/checksums.h"
#include "base/environment.h"
#include "base/trace_ring.h"
#include "board/guest_address.h"
#include "bus/cycle_clock.h"
#include "processor/recompiled/abi_table.h"
#include "processor/recompiled/code_guards.h"
#include "processor/recompiled/native_overlays.h"

#include <cstdio>
#include <cstring>

namespace {

constexpr u32 HASHED_BYTES = 33 * 4; // r1 to r31, HI, LO

struct Record {
    u64 sequence, cycle;
    u32 physical;
    i32 handled;
    u32 before[34], after[34]; // r0 to r31, HI, LO
    u32 crc_before, crc_after;
};
TraceRing<Record, 65536> ring;

bool is_candidate(u32 target) {
    const u32 physical = target & 0x1FFFFFFF;
    if (!overlay_fp_log_enabled() || !native_entry_known(target)) return false;
    return physical < KERNEL_END || physical >= overlay_region_floor || psx_ram_code_dirty(target);
}

} // namespace

int overlay_fp_log_enabled() {
    static const bool enabled = env_flag("PSX_OVERLAY_FP_LOG", 0);
    return enabled;
}

void snapshot_regs_from_context(const CpuContext* ctx, u32* out) {
    memcpy(out, ctx->gpr, sizeof(ctx->gpr));
    out[32] = ctx->hi;
    out[33] = ctx->lo;
}

void overlay_fingerprint_begin(OverlayFingerprint* f, const CpuContext* ctx, u32 target) {
    f->target = is_candidate(target) ? target : 0;
    if (f->target) snapshot_regs_from_context(ctx, f->before);
}

void overlay_fingerprint_end(const OverlayFingerprint* f, const CpuContext* ctx, int handled_natively) {
    if (f->target) native_overlay_record_snapshot(f->target, f->before, ctx, handled_natively);
}

void native_overlay_record_snapshot(u32 target, const u32* before, const CpuContext* after, int native) {
    Record& record = ring.next();
    record.sequence = ring.sequence - 1;
    record.cycle = psx_current_cycle();
    record.physical = target & 0x1FFFFFFF;
    record.handled = native;
    memcpy(record.before, before, sizeof(record.before));
    snapshot_regs_from_context(after, record.after);
    record.crc_before = crc32((const u8*)(record.before + 1), HASHED_BYTES);
    record.crc_after = crc32((const u8*)(record.after + 1), HASHED_BYTES);
}

static void write_registers(FILE* file, const char* name, const u32 (&registers)[34]) {
    fprintf(file, ",\"%s\":[", name);
    for (const u32& value : registers) fprintf(file, "%s\"0x%08X\"", &value == registers ? "" : ",", value);
    fputc(']', file);
}

int native_overlay_dump_snapshots(const char* path) {
    FILE* const file = fopen(path, "w");
    if (!file) return -1;
    const u32 count = ring.held();
    fputc('[', file);
    for (u32 age = count; age-- > 0;) {
        const Record& r = ring.newest(age);
        fprintf(
            file,
            "%s{\"seq\":%llu,\"cycle\":%llu,\"addr\":\"0x%08X\",\"in\":\"0x%08X\",\"out\":\"0x%08X\",\"native\":%d",
            age + 1 == count ? "" : ",\n", (unsigned long long)r.sequence, (unsigned long long)r.cycle,
            r.physical, r.crc_before, r.crc_after, r.handled);
        write_registers(file, "in_regs", r.before);
        write_registers(file, "out_regs", r.after);
        fputc('}', file);
    }
    fputs("]\n", file);
    return fclose(file) ? -1 : (int)count;
}
