// The records of precision geometry and when they count. A new generation makes all of them worthless at
// once, so nothing is ever searched; while somebody has suspended them it waits for the end of that.
#include "board/guest_memory.h"
#include "geometry/perspective.h"
#include "geometry/precision_records.h"
#include <stdlib.h>
#include <string.h>

i32 pgxp_enabled, pgxp_active, pgxp_suspend_depth, native_call_active;
i32 pgxp_cpu_tracking, pgxp_perspective_records, pgxp_refine_projection, pgxp_culling;
i32 pgxp_position_fallback = 1;
float pgxp_tolerance = 0.5f;
// Starts at 1 because zeroed records carry generation 0 and so never count as current.
u32 pgxp_generation = 1;
u64 pgxp_counters[PGXP_COUNTERS];

PrecisionRecord pgxp_cpu_records[CPU_RECORDS];
PrecisionRecord pgxp_gte_records[32];
enum { RAM_RECORDS = RAM_BYTES_MAX / 4, SCRATCHPAD_RECORDS = SCRATCHPAD_BYTES / 4 };
static PrecisionRecord* pgxp_ram_records;
static PrecisionRecord pgxp_scratchpad_records[SCRATCHPAD_RECORDS];

PrecisionRecord* pgxp_record_for_address(u32 address) {
    // Dropping the top three bits makes the mirrors of an address share one record: 0x80001000 and
    // 0xA0001000 both become 0x1000.
    const u32 physical = address & 0x1FFFFFFF;
    if (physical < RAM_BYTES_MAX)
        return pgxp_ram_records ? pgxp_ram_records + (physical & guest_ram_mask) / 4 : nullptr;
    // 0x1F800010 / 4 leaves a remainder of 4, so the fifth record answers for it. Whatever lies
    // outside RAM and this 1 KB gets null.
    return (physical & ~1023u) == 0x1F800000 ? pgxp_scratchpad_records + physical / 4 % SCRATCHPAD_RECORDS
                                             : nullptr;
}

// Generations.

static void forget_everything() {
    memset(pgxp_cpu_records, 0, sizeof pgxp_cpu_records);
    memset(pgxp_gte_records, 0, sizeof pgxp_gte_records);
    memset(pgxp_scratchpad_records, 0, sizeof pgxp_scratchpad_records);
    if (pgxp_ram_records) memset(pgxp_ram_records, 0, RAM_RECORDS * sizeof *pgxp_ram_records);
}

static bool invalidation_waits;

void pgxp_invalidate_all() {
    // During a suspension only the wish is kept. Otherwise this line also clears an older wish,
    // which pgxp_resume relies on when it calls here with the depth back at 0.
    invalidation_waits = pgxp_suspend_depth != 0;
    // Usually the work ends with the increment. Only the step from 0xFFFFFFFF to 0 goes on to the
    // clearing below.
    if (invalidation_waits || ++pgxp_generation) return;
    forget_everything(); // the count has come round: old records would look new
    // Not 0, or the records just cleared would all pass as current.
    pgxp_generation = 1;
}

void pgxp_suspend() {
    pgxp_suspend_depth++;
    pgxp_active = 0;
}

void pgxp_resume() {
    // A resume without a suspension does nothing, and of nested ones only the last goes on: depth
    // 2 becomes 1 and returns.
    if (!pgxp_suspend_depth || --pgxp_suspend_depth) return;
    if (invalidation_waits) pgxp_invalidate_all();
    // Read afresh, because pgxp_set_enabled may have changed the switch during the suspension.
    pgxp_active = pgxp_enabled;
}

int pgxp_native_call_begin() {
    // A nested call takes no suspension of its own. Its caller must not call pgxp_native_call_end
    // after a 0, since that would end the outer call.
    if (native_call_active) return 0;
    native_call_active = 1;
    pgxp_suspend();
    return 1;
}

void pgxp_native_call_end() {
    if (!native_call_active) return;
    native_call_active = 0;
    pgxp_resume();
}

// Switches.

void pgxp_set_enabled(int on) {
    // The table for RAM is allocated when first wanted. If that fails it stays null, so the next
    // request to switch on tries again.
    const bool first_use = on && !pgxp_ram_records;
    if (first_use) pgxp_ram_records = (PrecisionRecord*)calloc(RAM_RECORDS, sizeof *pgxp_ram_records);
    // Becomes 0 or 1, and 0 where there is no table, so pgxp_enabled implies that the RAM records
    // exist.
    on = on && pgxp_ram_records;
    if (!first_use && on == pgxp_enabled) return;
    pgxp_enabled = on;
    pgxp_invalidate_all();
    // While suspended it stays 0, and pgxp_resume sets it later.
    pgxp_active = on && !pgxp_suspend_depth;
}

void pgxp_refresh_enabled() {
    pgxp_set_enabled(gpu_perspective_texturing || gpu_precise_widescreen || widescreen_wide_geometry ||
                     pgxp_vertex_cache_enabled());
}

void pgxp_set_perspective_records(int on) {
    on = on != 0;
    if (on == pgxp_perspective_records) return;
    pgxp_perspective_records = on;
    pgxp_invalidate_all();
}

// Records that change hands.

void pgxp_record_revalidate(PrecisionRecord* record, u32 value) {
    // Only the halves that differ lose their precision: from 0x00100020 to 0x00100021 x and the
    // depth go, while y stays.
    const u32 changed = record->value ^ value;
    if (!changed) return;
    // The homogeneous position describes the word as a whole, so a change in either half ends it.
    record->flags &= ~PRECISE_PERSPECTIVE;
    if (low_half(changed) && record->flags & PRECISE_X) record->flags &= ~(PRECISE_X | PRECISE_Z);
    if (high_half(changed) && record->flags & PRECISE_Y) record->flags &= ~(PRECISE_Y | PRECISE_Z);
    record->value = value;
}

void carry_record(PrecisionRecord& to, const PrecisionRecord& from, u32 value) {
    // The target still becomes a current record of the new value, but without flags, so
    // describes() refuses it.
    if (!is_current(from)) return reset_record(to, value);
    // The copy brings the source's old value along, and the comparison with the new one then
    // strips what no longer fits.
    to = from;
    pgxp_record_revalidate(&to, value);
}

// Screen positions of the geometry coprocessor.

static PrecisionRecord* const screen = pgxp_gte_records + SCREEN_RECORD;

static void shift_screen_records() {
    // The oldest goes first; in the other order the newest position would fill both places.
    screen[0] = screen[1];
    screen[1] = screen[2];
}

void pgxp_push_screen_record(i32 x, i32 y, u16 z, u32 value) {
    if (!pgxp_active) return;
    shift_screen_records();
    // A depth of 0 counts as unknown.
    const u16 flags = PRECISE_X | PRECISE_Y | (z ? PRECISE_Z : 0);
    screen[2] = screen[3] = {x, y, z, flags, value, pgxp_generation, 0, 0, 0, 0};
    pgxp_counters[PGXP_PUSHED]++;
}

void pgxp_set_screen_perspective(float xw, float yw, float w, float half_h) {
    // Belongs right after pgxp_push_screen_record, since it adds to the newest record, the one in
    // screen[2].
    if (!pgxp_active || !pgxp_perspective_records) return;
    screen[2].xw = xw, screen[2].yw = yw, screen[2].w = w, screen[2].half_h = half_h;
    screen[2].flags |= PRECISE_PERSPECTIVE;
    screen[3] = screen[2];
}

void precision_screen_written(u32 n, u32 value) {
    if (!pgxp_active) return;
    // A write to register 15 pushes like a new vertex: 13 moves to 12, 14 to 13, and the value
    // ends up in 14 and 15. Registers 12 to 14 are written in place.
    if (n == SCREEN_MIRROR) shift_screen_records();
    reset_record(pgxp_gte_records[n], value);
    if (n >= 14) screen[2] = screen[3] = pgxp_gte_records[n];
}

int pgxp_screen_record(u32 n, u32 value, int check_value, i32* x, i32* y) {
    // Without check_value the record is compared with its own value, which leaves the tests for
    // its generation and for both coordinates.
    if (n > 3 || !describes(screen[n], check_value ? value : screen[n].value)) return 0;
    *x = screen[n].x, *y = screen[n].y;
    return 1;
}

// Statistics.

void pgxp_stats_copy(u64 counters[PGXP_COUNTERS]) { memcpy(counters, pgxp_counters, sizeof pgxp_counters); }
void pgxp_count_nclip(int contradicted, int replaced) {
    pgxp_counters[PGXP_CONTRADICTED_WINDINGS] += contradicted != 0;
    pgxp_counters[PGXP_REPLACED_WINDINGS] += replaced != 0;
}
