// Precise positions for vertices: by the guest word that holds the vertex or, where a program computed the
// word in a way that nobody followed, by its place on the screen among the vertices projected last.
#include "base/host_services.h"
#include "geometry/perspective.h"
#include "geometry/precision_records.h"
#include <algorithm>
#include <stdlib.h>
#include <string.h>

// Positions by their place on the screen: 2048 x 2048 integer coordinates from -1024 on.

struct CachedPosition {
    i32 x, y; // 16.16
    u32 generation;
    // 31 bits, the same width that this_frame() cuts the frame number to, so that the two can be
    // compared.
    u32 frame : 31, conflict : 1; // in that frame two vertices stood here
};
enum { CACHE_SIDE = 2048, CACHE_ENTRIES = CACHE_SIDE * CACHE_SIDE };
enum { DRAWN_WITHIN = 8 }; // frames that games take from projecting a vertex to drawing it

static CachedPosition* pgxp_vertex_cache;
static i32 geometry_correction;
static bool cache_invalidation_waits;
static struct { u32 lookups, hits, stale, conflicts; } cache_stats;
u32 pgxp_vertex_cache_generation = 1;
i32 pgxp_vertex_cache_suspend_depth;

int pgxp_vertex_cache_enabled() { return geometry_correction; }

void pgxp_vertex_cache_invalidate() {
    cache_invalidation_waits = pgxp_vertex_cache_suspend_depth != 0;
    // As with the records, the table is cleared only when the count comes round to 0; cleared
    // entries hold generation 0 and are stale under 1.
    if (cache_invalidation_waits || ++pgxp_vertex_cache_generation) return;
    if (pgxp_vertex_cache) memset(pgxp_vertex_cache, 0, CACHE_ENTRIES * sizeof *pgxp_vertex_cache);
    pgxp_vertex_cache_generation = 1;
}

void pgxp_vertex_cache_set_enabled(int on) {
    // 4,194,304 entries of 16 bytes are 64 MB, so they are allocated at the first use and kept
    // when the correction is switched off.
    if (on && !pgxp_vertex_cache)
        pgxp_vertex_cache = (CachedPosition*)calloc(CACHE_ENTRIES, sizeof *pgxp_vertex_cache);
    // Stays off where the allocation failed, so cached() never computes a place in a missing
    // table.
    geometry_correction = on && pgxp_vertex_cache;
    cache_stats = {};
    pgxp_vertex_cache_invalidate();
    gte_nclip_forget();
    // Comes after geometry_correction is set, because it asks pgxp_vertex_cache_enabled() whether
    // the records have a user.
    pgxp_refresh_enabled();
}

void pgxp_vertex_cache_suspend() {
    pgxp_vertex_cache_suspend_depth++;
    pgxp_suspend();
}

void pgxp_vertex_cache_resume() {
    if (!pgxp_vertex_cache_suspend_depth) return;
    // Before the early return below, because every suspension of the cache took one of the records
    // too and each has to be given back.
    pgxp_resume();
    if (--pgxp_vertex_cache_suspend_depth) return;
    // The depth is 0 by now, so this call really invalidates instead of putting it off again.
    if (cache_invalidation_waits) pgxp_vertex_cache_invalidate();
    gte_nclip_forget();
}

void pgxp_vertex_cache_stats(u32* lookups, u32* hits, u32* stale, u32* conflicts) {
    *lookups = cache_stats.lookups, *hits = cache_stats.hits;
    *stale = cache_stats.stale, *conflicts = cache_stats.conflicts;
}

// Null while the cache is off or suspended, and for places beyond it.
static CachedPosition* cached(int sx, int sy) {
    // Unsigned, so one comparison covers both ends: -1024 gives column 0 and 1023 gives 2047,
    // while -1025 wraps to 0xFFFFFFFF and is refused.
    const u32 column = (u32)(sx + 1024), row = (u32)(sy + 1024);
    if (!geometry_correction || !pgxp_position_fallback || pgxp_vertex_cache_suspend_depth) return nullptr;
    return column < CACHE_SIDE && row < CACHE_SIDE ? pgxp_vertex_cache + row * CACHE_SIDE + column : nullptr;
}

static u32 this_frame() { return (u32)frame_number & 0x7FFFFFFF; }

// Vertices at the edge of the range may have been moved there. What moves within its pixel from one frame to
// the next is no conflict.
void vertex_cache_note(int sx, int sy, i64 x, i64 y) {
    if (!geometry_correction || native_call_active) return;
    if (sx < -1023 || sx > 1022 || sy < -1023 || sy > 1022) return;
    CachedPosition* const entry = cached(sx, sy);
    if (!entry) return;
    // The first vertex of a frame takes the place over and clears the conflict. A second one in
    // the same frame with another fraction marks it, and the mark lasts until a later frame or
    // generation overwrites the entry. The same position twice does no harm.
    if (entry->generation != pgxp_vertex_cache_generation || entry->frame != this_frame())
        *entry = {(i32)x, (i32)y, pgxp_vertex_cache_generation, this_frame(), 0};
    else if (entry->x != x || entry->y != y)
        entry->conflict = 1;
}

// x is the low half and y the high one, both signed: 0xFFF00010 is x = 16, y = -16.
static const CachedPosition* cached_vertex(u32 word) { return cached((i16)word, (i32)word >> 16); }

static bool is_stale(const CachedPosition* entry) {
    // An entry of frame 100 serves up to frame 108 and is stale from 109 on. The difference is
    // unsigned, so a frame number that has jumped back makes it huge and the entry stale as well.
    return entry->generation != pgxp_vertex_cache_generation || this_frame() - entry->frame > DRAWN_WITHIN;
}
static bool usable(const CachedPosition* entry) { return entry && !is_stale(entry) && !entry->conflict; }

int pgxp_vertex_cache_lookup(u32 word, i32* x, i32* y) {
    const CachedPosition* const entry = cached_vertex(word);
    if (!entry) return 0;
    cache_stats.lookups++;
    // Exactly one of the three counters goes up with each lookup. An entry that is both stale and
    // in conflict counts as stale.
    ++(usable(entry) ? cache_stats.hits : is_stale(entry) ? cache_stats.stale : cache_stats.conflicts);
    if (!usable(entry)) return 0;
    *x = entry->x, *y = entry->y;
    return 1;
}

int pgxp_vertex_was_projected(u32 word) {
    const CachedPosition* const entry = cached_vertex(word);
    return entry && !is_stale(entry);
}

// Agreement with the integer vertex.

// Positions that were projected anew may lie some pixels off the rougher result of the hardware.
int pgxp_precise_agrees(i32 precise, int whole) {
    // The shift rounds down, so -0.25 belongs to pixel -1 and not to 0. At the edge of the range
    // the strict test holds even with refinement, since the integer there may be a clamped one.
    if (!pgxp_refine_projection || whole < -1023 || whole > 1022) return precise >> 16 == whole;
    const i64 distance = precise - (i64)whole * 65536;
    // Less than four pixels outside the vertex's pixel on either side: for 100, anything above 96
    // and below 105.
    return distance >= -0x3FFFF && distance <= 0x4FFFF;
}

// The console cuts fractions off, so anything within the vertex's pixel is no distance at all.
static float pixels_outside(i32 precise, int whole) {
    // For pixel 10, a position of 10.75 is 0 away, 11.5 is 0.5 away and 9.75 is 0.25 away. The
    // 64-bit product keeps the subtraction from overflowing.
    const float offset = (float)(precise - (i64)whole * 65536) / 65536;
    return offset < 0 ? -offset : std::max(offset - 1, 0.0f);
}

static bool within_tolerance(i32 px, i32 py, int x, int y) {
    // The worse of the two axes decides, not the length of the diagonal.
    return pgxp_tolerance < 0 || std::max(pixels_outside(px, x), pixels_outside(py, y)) <= pgxp_tolerance;
}

// Lookups.

static int look_up(u64* counters, u32 address, u32 word, int x, int y, i32* px, i32* py, u16* pz) {
    // The values are those that the callers get back, and NOTHING has to be 0 for the test of
    // source below.
    enum { NOTHING, BY_PLACE, BY_RECORD } source = NOTHING;
    counters[PGXP_LOOKUPS]++;
    *pz = 0;
    const PrecisionRecord* const record =
        pgxp_enabled && address != ~0u ? pgxp_record_for_address(address) : nullptr;
    // A record of the word goes before the place on the screen. The choice is final: if the
    // record's position is refused below, the place is not tried.
    if (record && describes(*record, word)) {
        source = BY_RECORD;
        *px = record->x, *py = record->y;
        if (record->flags & PRECISE_Z) *pz = record->z;
    } else if (const CachedPosition* const entry = cached_vertex(word); usable(entry)) {
        source = BY_PLACE;
        *px = entry->x, *py = entry->y;
    }
    // Counts a record that is current but holds another word or lacks a coordinate, even when the
    // place on the screen then helps out.
    if (source != BY_RECORD && record && is_current(*record)) counters[PGXP_UNUSABLE]++;

    if (source) {
        const bool agrees = pgxp_precise_agrees(*px, x) && pgxp_precise_agrees(*py, y);
        if (agrees && within_tolerance(*px, *py, x, y)) {
            counters[source == BY_RECORD ? PGXP_RECORD_HITS : PGXP_CACHE_HITS]++;
            counters[PGXP_WITH_DEPTH] += *pz != 0;
            return source;
        }
        // A position that was found and refused counts here and as a miss too.
        counters[agrees ? PGXP_OUT_OF_REACH : PGXP_DISAGREEING]++;
    }
    // The outputs are overwritten with the integer vertex in 16.16, so the caller can draw with
    // them after a 0 as well: x = 5 gives 327680.
    counters[PGXP_MISSES]++;
    *px = x * 65536, *py = y * 65536, *pz = 0;
    return NOTHING;
}

int pgxp_vertex_lookup(u32 address, u32 word, int x, int y, i32* px, i32* py, u16* pz) {
    return look_up(pgxp_counters, address, word, x, y, px, py, pz);
}

int pgxp_vertex_lookup_keep_stats(u32 address, u32 word, int x, int y, i32* px, i32* py, u16* pz) {
    // The same search, counted into an array that is thrown away.
    u64 unread[PGXP_COUNTERS] = {};
    return look_up(unread, address, word, x, y, px, py, pz);
}

static const PrecisionRecord* word_record(u32 address, u32 word) {
    const PrecisionRecord* const record = pgxp_enabled ? pgxp_record_for_address(address) : nullptr;
    return record && describes(*record, word) ? record : nullptr;
}

int pgxp_word_lookup(u32 address, u32 word, i32* x, i32* y, u16* z) {
    const PrecisionRecord* const record = word_record(address, word);
    if (!record) return 0;
    *x = record->x, *y = record->y;
    *z = record->flags & PRECISE_Z ? record->z : 0;
    // 0 has two meanings: without a record the outputs are untouched, but with a record that lacks
    // a depth x and y have been filled in.
    return *z != 0;
}

int pgxp_word_perspective(u32 address, u32 value, float* xw, float* yw, float* w, float* half_h) {
    const PrecisionRecord* const record = pgxp_perspective_records ? word_record(address, value) : nullptr;
    if (!record || !(record->flags & PRECISE_PERSPECTIVE)) return 0;
    *xw = record->xw, *yw = record->yw, *w = record->w, *half_h = record->half_h;
    return 1;
}

int pgxp_precise_nclip(u32 sxy0, u32 sxy1, u32 sxy2, i64* area) {
    const u32 words[] = {sxy0, sxy1, sxy2};
    const PrecisionRecord* const corners = pgxp_gte_records + SCREEN_RECORD;
    // One unfit corner spoils the whole area, because mixing precise and integer corners could
    // turn the sign. The caller's area is then left unwritten.
    for (int n = 0; n < 3; n++) {
        const int x = (i16)words[n], y = (i32)words[n] >> 16;
        const PrecisionRecord& corner = corners[n];
        // Comparing with the word catches a register whose contents no longer match its record.
        if (!describes(corner, words[n]) || !pgxp_precise_agrees(corner.x, x) ||
            !pgxp_precise_agrees(corner.y, y) || !within_tolerance(corner.x, corner.y, x, y))
            return 0;
    }
    *area = precise_area(corners);
    pgxp_counters[PGXP_PRECISE_AREAS]++;
    return 1;
}
