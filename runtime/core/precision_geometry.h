// Sub-pixel positions that follow guest words from the geometry coprocessor to the renderer.
#pragma once

#include "core/cpu_context.h"

C_LINKAGE_BEGIN

extern i32 pgxp_active; // 0: every operation below does nothing

void pgxp_cpu_load(CpuContext* ctx, u32 instruction, u32 address, u32 value);
void pgxp_cpu_store(CpuContext* ctx, u32 instruction, u32 address, u32 value);
void pgxp_cpu_alu(CpuContext* ctx, u32 instruction, u32 result, u32 rs_value, u32 rt_value);
void pgxp_cpu_hilo(CpuContext* ctx, u32 instruction, u32 hi, u32 lo);
void pgxp_cop2_transfer(CpuContext* ctx, u32 instruction, u32 value, u32 address);
void pgxp_store_gte_xy(u32 address, u32 reg); // SWC2 of a screen position by compiled code

// What the geometry coprocessor computed for a guest word that holds a screen position.
typedef struct PrecisionRecord {
    i32 x, y; // 16.16
    u16 z;
    u16 flags;       // bit 0 x, 1 y, 2 z, 3 the floats below
    u32 value;       // the word; the record counts only while the word still holds it
    u32 generation;  // and only while this is pgxp_generation
    float xw, yw, w; // homogeneous position in pixels
    float half_h;
} PrecisionRecord;

extern i32 pgxp_enabled;
extern u32 pgxp_generation;
extern i32 pgxp_suspend_depth; // above 0: no record may be used

PrecisionRecord* pgxp_record_for_address(u32 address); // null where no record is kept
int pgxp_set_enabled(int on);                          // with whether any user needs the records
int pgxp_vertex_cache_enabled(void);                   // geometry correction
void pgxp_set_perspective_records(int on);

// 0 = nothing found, 1 = by its screen position, 2 = by the word's record.
int pgxp_vertex_lookup(u32 address, u32 word, int x, int y, i32* px, i32* py, u16* pz);
int pgxp_vertex_lookup_keep_stats(u32 address, u32 word, int x, int y, i32* px, i32* py, u16* pz);
int pgxp_word_lookup(u32 address, u32 word, i32* x, i32* y, u16* z); // 1 = with a depth

C_LINKAGE_END
