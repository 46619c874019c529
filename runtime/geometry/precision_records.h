// What the files of precision geometry share: the tables, and which records and positions may be used.
#pragma once

#include "geometry/precision_geometry.h"

enum { RECORD_HI = 32, RECORD_LO = 33, CPU_RECORDS = 34, SCREEN_RECORD = 12, SCREEN_MIRROR = 15 };

extern PrecisionRecord pgxp_cpu_records[CPU_RECORDS];
extern PrecisionRecord pgxp_gte_records[32]; // 12 to 14 are the screen positions, 15 repeats 14
extern u64 pgxp_counters[PGXP_COUNTERS];

static inline u32 low_half(u32 word) { return word & 0xFFFF; }
static inline u32 high_half(u32 word) { return word & 0xFFFF0000; }

static inline bool is_current(const PrecisionRecord& record) { return record.generation == pgxp_generation; }

// Current, of this very word, and with both coordinates.
static inline bool describes(const PrecisionRecord& record, u32 word) {
    return is_current(record) && record.value == word && (record.flags & 3) == 3;
}

static inline void reset_record(PrecisionRecord& record, u32 value) {
    record = {0, 0, 0, 0, value, pgxp_generation, 0, 0, 0, 0};
}

// The record now stands for a word that holds `value`.
void pgxp_record_revalidate(PrecisionRecord* record, u32 value);
// To a word that holds `value`, from the word it came from.
void carry_record(PrecisionRecord& to, const PrecisionRecord& from, u32 value);

// A program has written a screen position register.
void precision_screen_written(u32 n, u32 value);

// The positions by place on the screen.
extern u32 pgxp_vertex_cache_generation;
extern i32 pgxp_vertex_cache_suspend_depth;
void vertex_cache_note(int sx, int sy, i64 x, i64 y); // a projected vertex, 16.16

static inline bool positions_usable() { return !native_call_active && !pgxp_vertex_cache_suspend_depth; }

// Twice the area of the triangle with these corners, 2^32 to the square pixel; its sign is the winding.
static inline i64 precise_area(const PrecisionRecord* corners) {
    const PrecisionRecord &a = corners[0], &b = corners[1], &c = corners[2];
    return ((i64)c.y - a.y) * ((i64)b.x - a.x) + ((i64)a.x - c.x) * ((i64)b.y - a.y);
}
