// Counters behind the exit report.
#include "processor/diagnostics_counters.h"

#include "base/environment.h"
#include "base/fatal_halt.h"
#include "base/host_services.h"
#include "base/trace_ring.h"
#include "board/execution.h"
#include "board/game_addresses.h"
#include "board/interrupts.h"
#include "board/report_text.h"
#include "bus/cycle_clock.h"

#include <algorithm>
#include <cstring>

// Marks a counter or summary that hasn't seen a frame yet, so that no empty entry is filed for it.
constexpr u32 NO_FRAME = 0xFFFFFFFF;

PerFrameCounter reentry_interp_8001A954 = {{}, 0, 0, NO_FRAME, 0};
PerFrameCounter dispatch_8001A954 = {{}, 0, 0, NO_FRAME, 0};
PerFrameCounter dispatch_80046264 = {{}, 0, 0, NO_FRAME, 0};

namespace {

TraceRing<UnknownDispatchRecord, 65536> unknown_ring;

// An open-addressed table: an address sits at its home slot or in one of the slots after it.
// Entries are never removed, so a free slot proves that an address isn't in the table.
struct DistinctAddress {
    u32 physical; // 0 = free
    u64 count;
} distinct_addresses[1024];

} // namespace

void unknown_dispatch_note(u32 target, u32 physical, u32 ra, u32 a0, u32 a1) {
    // Taken before next() advances it, so the record holds its own number.
    const u64 sequence = unknown_ring.sequence;
    unknown_ring.next() = {sequence, target, physical, ra, a0, a1, (u32)frame_number};
    for (u32 probe = 0; probe < std::size(distinct_addresses); probe++) {
        // Dropping the two low bits spreads word-aligned addresses over neighbouring slots. 0x1000
        // and 0x2000 both start at slot 0, so whichever comes second moves on to slot 1 if that is
        // free.
        DistinctAddress& slot = distinct_addresses[((physical >> 2) + probe) % std::size(distinct_addresses)];
        // Stops at the address's own slot or at a free one. When other addresses hold all 1024,
        // this one goes uncounted here but is still in the ring.
        if (slot.physical && slot.physical != physical) continue;
        slot.physical = physical;
        slot.count++;
        return;
    }
}

void unknown_dispatch_record_get(UnknownDispatchRecord* out, u64 index) {
    *out = unknown_ring.records[index % std::size(unknown_ring.records)];
}

// Counts every dispatch noted, including those whose records have since been overwritten; the ring
// keeps the last 65536.
u64 unknown_dispatch_count() { return unknown_ring.sequence; }

// A frame is filed only when a later frame counts for the first time. Frames without a call leave
// no entry, and the maximum doesn't include the running frame yet.
void per_frame_count(PerFrameCounter* c) {
    if (c->current_frame != (u32)frame_number) {
        if (c->current_frame != NO_FRAME) {
            // history_length is a running total, not the number of entries held; its remainder
            // picks the slot. The cycle stored is that of the first call in the new frame.
            c->history[c->history_length++ % std::size(c->history)] = {c->current_frame, c->current_count,
                                                                       cycle_counter};
            c->max_per_frame = std::max(c->max_per_frame, c->current_count);
        }
        c->current_frame = (u32)frame_number;
        c->current_count = 0;
    }
    c->current_count++;
}

// Returns the length written so that the next counter can be appended behind it. The text ends in
// a comma, so the caller has to add another member.
int frame_counter_json(char* buffer, int size, const char* name, const PerFrameCounter* c) {
    ReportText json = {buffer, size};
    json.add("  \"%s\": {\"max_per_frame\":%u,\"cur_frame\":%u,\"cur_count\":%u,\"history\":[", name,
             c->max_per_frame, c->current_frame, c->current_count);
    const u64 count = std::min<u64>(c->history_length, std::size(c->history));
    // Runs from the oldest entry still held to the newest. The room check ends the loop early in a
    // small buffer, which drops the newest entries and leaves space for the closing brackets.
    for (u64 i = c->history_length - count; i < c->history_length && json.room(96); i++) {
        const auto& entry = c->history[i % std::size(c->history)];
        json.add("%s{\"f\":%u,\"n\":%u,\"cyc\":%llu}", i == c->history_length - count ? "" : ",", entry.frame,
                 entry.count, (unsigned long long)entry.cycle);
    }
    json.add("]},\n");
    return json.length;
}

int reentry_counters_json(char* buffer, int size) {
    int length = frame_counter_json(buffer, size, "reentry_interp_8001A954", &reentry_interp_8001A954);
    length += frame_counter_json(buffer + length, size - length, "dispatch_8001A954", &dispatch_8001A954);
    return length +
           frame_counter_json(buffer + length, size - length, "dispatch_80046264", &dispatch_80046264);
}

// Crossings between interpreted and compiled code for watched addresses.
namespace {

constexpr u8 NATIVE_CALL = 6;

struct XprobeCrossing {
    u32 frame;
    u64 cycle;
    u32 source, target;
    u32 value; // a0 before the call, v0 after it
    u32 sp, ra;
    u32 i_stat, i_mask;
    u16 depth;
    u8 operation, site;
};
TraceRing<XprobeCrossing, 16384> crossings;

struct XprobeFrameSummary {
    u32 frame = NO_FRAME;
    u32 crossings = 0, hot_crossings = 0;
    i32 depth_max = 0;
    u64 cycles = 0;
};
TraceRing<XprobeFrameSummary, 512> summaries;

// Static, so the thresholds start at 0, and a frame_trip of 0 means that nothing trips.
struct {
    u32 watched[32];
    int watched_count;
    bool watch_read;
    i32 frame_trip, stack_kb_trip, warmup;
    bool thresholds_read, tripped;
    u64 frame_start_cycle;
    XprobeFrameSummary frame;
    u32 first_depth_frame = NO_FRAME;
    u64 first_depth_cycle;
} xprobe;

void close_frame() {
    if (xprobe.frame.frame == NO_FRAME) return;
    // Measured from the frame's first crossing, not from the start of the frame itself.
    xprobe.frame.cycles = cycle_counter - xprobe.frame_start_cycle;
    summaries.next() = xprobe.frame;
}

void count_crossing(u32 target) {
    // The first crossing of a new frame files the previous one, so frames without a crossing have
    // no summary.
    if (xprobe.frame.frame != (u32)frame_number) {
        close_frame();
        xprobe.frame = {};
        xprobe.frame.frame = (u32)frame_number;
        xprobe.frame_start_cycle = cycle_counter;
    }
    xprobe.frame.crossings++;
    if (target == GAME_FRAME_FUNCTION) xprobe.frame.hot_crossings++;
    xprobe.frame.depth_max = std::max(xprobe.frame.depth_max, mixed_depth);
    // Recorded once for the whole run: the first crossing that found mixed_depth above 0.
    if (mixed_depth > 0 && xprobe.first_depth_frame == NO_FRAME) {
        xprobe.first_depth_frame = (u32)frame_number;
        xprobe.first_depth_cycle = cycle_counter;
    }
}

void read_thresholds() {
    // The environment is read once, at the first watched crossing, so thresholds set after that
    // aren't overwritten by it.
    if (xprobe.thresholds_read) return;
    xprobe.thresholds_read = true;
    xprobe.frame_trip = env_decimal("PSX_XPROBE_FRAME_TRIP", xprobe.frame_trip);
    xprobe.stack_kb_trip = env_decimal("PSX_XPROBE_STK_KB", xprobe.stack_kb_trip);
    xprobe.warmup = env_decimal("PSX_XPROBE_WARMUP", xprobe.warmup);
}

// Leaves the object open: the caller adds fields of its own, if any, and the closing brace.
void crossing_json(ReportText* json, const XprobeCrossing& c, bool first, const char* operation) {
    json->add(
        "%s{\"f\":%u,\"cyc\":%llu,\"op\":\"%s\",\"site\":%u,\"src\":\"0x%08X\",\"tgt\":\"0x%08X\",\"ds\":\"0x%08X\",\"sp\":\"0x%08X\",\"ra\":\"0x%08X\",\"d\":%u,\"stk\":%u",
        first ? "" : ",", c.frame, (unsigned long long)c.cycle, operation, c.site, c.source, c.target,
        c.value, c.sp, c.ra, c.depth, 0u);
}

// Age of the oldest crossing to show in detail: 24 before the first one of the current frame.
u32 detail_start() {
    // Needs at least one crossing in the ring, as held - 1 would wrap around at 0; xprobe_json
    // checks that first.
    const u32 held = crossings.held();
    // Goes from the oldest to the newest, so the first match is the frame's earliest crossing
    // held. With 100 held, a match at age 5 gives 29, and one at age 90 is limited to 99.
    for (u32 age = held; age-- > 0;)
        if (crossings.newest(age).frame == xprobe.frame.frame) return std::min(age + 24, held - 1);
    // Without a crossing from the current frame, the newest 24 are shown, ages 23 to 0.
    return std::min(23u, held - 1);
}

} // namespace

// Replaces the whole list, and marks it as read so that xprobe_is_watched doesn't load the
// environment's list over it.
void xprobe_set_watch(const char* text) {
    constexpr const char* SEPARATORS = "\t ,;";
    xprobe.watch_read = true;
    xprobe.watched_count = 0;
    for (text += strspn(text, SEPARATORS); *text && xprobe.watched_count < (int)std::size(xprobe.watched);
         text += strspn(text, SEPARATORS)) {
        char* end;
        // Base 0 accepts 0x-prefixed, octal and decimal numbers. Text that isn't a number ends the
        // list, and the addresses before it stay.
        const u32 address = (u32)strtoul(text, &end, 0);
        if (end == text) return;
        // Drops the segment bits, so 0x8001A954 and 0xA001A954 are both kept as 0x0001A954.
        // xprobe_is_watched masks its argument the same way.
        xprobe.watched[xprobe.watched_count++] = address & 0x1FFFFFFF;
        text = end;
    }
}

int xprobe_is_watched(u32 address) {
    if (!xprobe.watch_read) {
        const char* text = env_text("PSX_XPROBE_WATCH");
        xprobe_set_watch(text ? text : "");
    }
    u32* end = xprobe.watched + xprobe.watched_count;
    return std::find(xprobe.watched, end, address & 0x1FFFFFFF) != end;
}

int xprobe_watch_count() { return xprobe.watched_count; }

int xprobe_watch_get(int index, u32* address) {
    if (index < 0 || index >= xprobe.watched_count) return 0;
    *address = xprobe.watched[index];
    return 1;
}

void xprobe_set_thresholds(i32 crossings_per_frame, i32 stack_kb, i32 warmup) {
    xprobe.frame_trip = crossings_per_frame;
    xprobe.stack_kb_trip = stack_kb;
    xprobe.warmup = warmup;
    // New thresholds arm the trip again.
    xprobe.tripped = false;
}

// Called with phase 0 before the call and 1 after it, which selects a0 or v0 as the value and
// gives site 20 or 21. Both calls count, so one round trip is two crossings.
void xprobe_record_crossing(CpuContext* ctx, u32 target, u32 source, int phase) {
    if (!xprobe_is_watched(target)) return;
    // Comes before the threshold test, which relies on the current frame's number and count.
    count_crossing(target);
    crossings.next() = {
        (u32)frame_number, cycle_counter,   source, target, ctx->gpr[phase ? 2 : 4],
        ctx->gpr[29],      ctx->gpr[31],    i_stat, i_mask, (u16)std::min(mixed_depth, 0xFFFF),
        NATIVE_CALL,       (u8)(20 + phase)};
    read_thresholds();
    // Frames numbered below the warmup never trip. The limit itself is still allowed: with a
    // frame_trip of 100, the 101st crossing halts.
    if (xprobe.tripped || (i64)xprobe.frame.frame < xprobe.warmup || xprobe.frame_trip <= 0 ||
        xprobe.frame.crossings <= (u32)xprobe.frame_trip)
        return;
    xprobe.tripped = true;
    psx_fatal_halt(
        "xprobe: interp<->compiled boundary onset trip (per-frame crossings/host-stack over armed threshold — see xprobe rings)");
}

int xprobe_json(char* buffer, int size) {
    close_frame();
    ReportText json = {buffer, size};
    json.add("{\n    \"tripped\": %d, \"trip_frame\": %u, \"mixed_depth_now\": %d,\n"
             "    \"first_depth_frame\": %u, \"first_depth_cycle\": %llu,\n"
             "    \"frame_trip\": %d, \"stk_kb_trip\": %d, \"warmup\": %d,\n",
             xprobe.tripped, xprobe.frame.frame, mixed_depth, xprobe.first_depth_frame,
             (unsigned long long)xprobe.first_depth_cycle, xprobe.frame_trip, xprobe.stack_kb_trip,
             xprobe.warmup);

    json.add("    \"watched\": [");
    bool first = true;
    // Oldest first, and cut off when fewer than 240 characters remain, so the text can still be
    // closed.
    for (u32 age = crossings.held(); age-- > 0 && json.room(240); first = false) {
        crossing_json(&json, crossings.newest(age), first, "RES");
        json.add("}");
    }
    json.add("],\n    \"summary\": [");
    first = true;
    for (u32 age = summaries.held(); age-- > 0 && json.room(160); first = false) {
        const XprobeFrameSummary& s = summaries.newest(age);
        json.add("%s{\"f\":%u,\"cr\":%u,\"a954\":%u,\"dmax\":%d,\"stk\":%u,\"cyc\":%llu}", first ? "" : ",",
                 s.frame, s.crossings, s.hot_crossings, s.depth_max, 0u, (unsigned long long)s.cycles);
    }
    json.add("],\n    \"detail\": [");
    first = true;
    // The condition lowers the age before the body uses it, hence the + 1. An empty ring starts at
    // 0 and skips the loop.
    for (u32 age = crossings.held() ? detail_start() + 1 : 0; age-- > 0 && json.room(240); first = false) {
        const XprobeCrossing& c = crossings.newest(age);
        crossing_json(&json, c, first, "?");
        json.add(",\"ist\":\"0x%X\",\"imk\":\"0x%X\"}", c.i_stat, c.i_mask);
    }
    json.add("]\n  }");
    return json.length;
}

void psx_hook_noop_a() {}
void psx_hook_noop_b() {}
