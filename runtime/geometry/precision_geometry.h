// Sub-pixel positions that follow guest words from the geometry coprocessor to the renderer. RTPS and RTPT
// make them, register moves, loads and stores carry them along, the GPU looks them up by the guest address of
// a vertex word or, failing that, by its place on the screen.
#pragma once

#include "board/cpu_context.h"

C_LINKAGE_BEGIN

enum { PRECISE_X = 1, PRECISE_Y = 2, PRECISE_Z = 4, PRECISE_PERSPECTIVE = 8 };

typedef struct PrecisionRecord {
    i32 x, y;        // 16.16 pixels, for the low and the high half of the word
    u16 z;           // SZ3
    u16 flags;       // which of x, y, z and the floats are known
    u32 value;       // the word; the record counts only while the word still holds it
    u32 generation;  // and only while this is pgxp_generation
    float xw, yw, w; // homogeneous position in pixels
    float half_h;
} PrecisionRecord;

// Switches. Positions are made and carried while pgxp_active: enabled, and nobody has suspended them.
extern i32 pgxp_enabled;
extern i32 pgxp_active;
extern i32 pgxp_suspend_depth;
extern i32 native_call_active;       // a compiled overlay runs: nothing is recorded
extern i32 pgxp_cpu_tracking;        // through arithmetic too, not only through moves
extern i32 pgxp_perspective_records; // with homogeneous positions
extern i32 pgxp_refine_projection;   // projected anew in floating point
extern i32 pgxp_culling;             // NCLIP judges by precise positions
extern i32 pgxp_position_fallback;   // vertices without a record are looked up by their place on the screen
extern float pgxp_tolerance;         // pixels by which a position may leave the pixel of its vertex; < 0: any

// What the renderer uses them for.
extern i32 gpu_perspective_texturing; // perspective-correct texture coordinates
extern i32 gpu_precise_widescreen;    // textured polygons of a widened picture go to OpenGL unclamped

void pgxp_set_enabled(int on);
void pgxp_refresh_enabled(void); // on while anybody uses the positions
void pgxp_set_perspective_records(int on);
void pgxp_suspend(void);
void pgxp_resume(void);
int pgxp_native_call_begin(void); // 0 = already in one
void pgxp_native_call_end(void);

extern u32 pgxp_generation;
void pgxp_invalidate_all(void);

// Geometry correction: switches the positions by screen place on, and itself on as a user of the records.
void pgxp_vertex_cache_set_enabled(int on);
int pgxp_vertex_cache_enabled(void);
void pgxp_vertex_cache_invalidate(void);
void pgxp_vertex_cache_suspend(void); // with the records
void pgxp_vertex_cache_resume(void);
int pgxp_vertex_cache_lookup(u32 word, i32* x, i32* y);
int pgxp_vertex_was_projected(
    u32 word); // to this place lately; where several were, none has a precise position
void pgxp_vertex_cache_stats(u32* lookups, u32* hits, u32* stale, u32* conflicts);

// Instructions that the processor has executed.
void pgxp_cpu_load(CpuContext* ctx, u32 instruction, u32 address, u32 value);
void pgxp_cpu_store(CpuContext* ctx, u32 instruction, u32 address, u32 value);
void pgxp_cpu_alu(CpuContext* ctx, u32 instruction, u32 result, u32 rs_value, u32 rt_value);
void pgxp_cpu_hilo(CpuContext* ctx, u32 instruction, u32 hi, u32 lo);
void pgxp_cop2_transfer(CpuContext* ctx, u32 instruction, u32 value, u32 address);
// SWC2 by compiled code, which reports only screen positions.
void pgxp_store_gte_xy(u32 address, u32 reg);
void pgxp_store_gte_record(u32 address, u32 reg);

// The screen positions in the GTE's registers 12 to 15.
void pgxp_push_screen_record(i32 x, i32 y, u16 z, u32 value);
void pgxp_set_screen_perspective(float xw, float yw, float w, float half_h);
int pgxp_screen_record(u32 n, u32 value, int check_value, i32* x, i32* y); // n = 0 to 3
int pgxp_precise_nclip(u32 sxy0, u32 sxy1, u32 sxy2, i64* area);           // 2^32 = one square pixel

// Does a precise coordinate belong to this integer one?
int pgxp_precise_agrees(i32 precise, int whole);

PrecisionRecord* pgxp_record_for_address(u32 address); // null where no record is kept

// 0 = nothing found, 1 = by its screen position, 2 = by the word's record. Address ~0 = unknown.
int pgxp_vertex_lookup(u32 address, u32 word, int x, int y, i32* px, i32* py, u16* pz);
int pgxp_vertex_lookup_keep_stats(u32 address, u32 word, int x, int y, i32* px, i32* py, u16* pz);
int pgxp_word_lookup(u32 address, u32 word, i32* x, i32* y, u16* z); // 1 = with a depth
int pgxp_word_perspective(u32 address, u32 value, float* xw, float* yw, float* w, float* half_h);

enum PgxpCounter {
    PGXP_LOOKUPS,
    PGXP_RECORD_HITS,
    PGXP_CACHE_HITS,
    PGXP_MISSES,
    PGXP_UNUSABLE,     // a record, but not of this word
    PGXP_DISAGREEING,  // found, but not where the vertex is
    PGXP_OUT_OF_REACH, // by the tolerance
    PGXP_WITH_DEPTH,
    PGXP_PUSHED,
    PGXP_STORED,
    PGXP_REFINED,
    PGXP_REFINEMENTS_REFUSED,
    PGXP_PRECISE_AREAS,
    PGXP_CONTRADICTED_WINDINGS,
    PGXP_REPLACED_WINDINGS,
    PGXP_COUNTERS
};
void pgxp_stats_copy(u64 counters[PGXP_COUNTERS]);
void pgxp_count_nclip(int contradicted, int replaced);

// The mod's request, and the settings with what the environment says over them.
void pgxp_feature_request(int requested, int cpu_mode, int culling);
int pgxp_feature_request_take(i32* cpu_mode, i32* culling);

typedef struct PgxpSettings {
    i32 geometry_correction, perspective_texturing, cpu_mode;
    float tolerance;
    i32 position_fallback, preserve_projection;
    i32 mod_only; // only the mod may switch the feature on
} PgxpSettings;

typedef struct PgxpEffective {
    i32 geometry_correction, perspective_texturing, cpu_tracking, culling;
} PgxpEffective;

typedef struct PgxpReport {
    i32 geometry_correction, perspective_texturing, cpu_mode; // settings
    i32 environment[4];                                       // in PgxpEffective's order; -1 = unset
    i32 requested, requested_cpu_mode, requested_culling;
    i32 mod_only;
} PgxpReport;

PgxpEffective pgxp_apply_env_overrides(const PgxpSettings* settings, PgxpReport* report);

C_LINKAGE_END
