// The tape of bus accesses: recorded while the interpreter runs a piece of guest code, replayed and compared
// while its compiled form runs. Nothing touches a device twice.
#include "bus/shadow_tape.h"

#include "base/host_services.h"
#include "board/clock.h"
#include "board/execution.h"
#include "board/report_text.h"

#include <iterator>

// Plays the part of the bus for a piece of guest code that runs twice. shadow_tape_io is the
// single entry for accesses, and shadow_state decides whether it appends to the tape or answers
// from it. A check runs through shadow_record_begin, shadow_record_end, shadow_replay_begin and
// shadow_replay_end in that order, and a begin call returns 0 while a tape is in use. The segment
// functions at the end watch the same state, so that they do not arm during a recording or a
// replay.
i32 shadow_state;
i32 shadow_replay_active;

static struct ShadowTapeEntry {
    u8 access, size;
    u32 address, value;
} tape[65536];
static u32 tape_length, replay_position;
// overflow and aborted spoil a recording and stay set until the next shadow_record_begin. underrun
// belongs to the replay: it asked for more accesses than the tape holds.
static u8 overflow, aborted, marked, underrun;
static ShadowMismatch mismatch;

// Keeps the first difference only, because a nonzero kind blocks later ones, which may merely
// follow from it.
static void note_mismatch(u32 kind, u32 address, u32 seen, u32 expected) {
    if (!mismatch.kind) mismatch = {kind, current_function_pc, address, seen, expected};
}

// The position moves on only when kind, size and address agree, so after a stray access the replay
// stays at the same entry. If the tape starts with a read at A and the replay starts with a write
// at B, the result is kind 2, seen B, expected A, position 0.
static u32 replay(const ShadowTapeEntry& access) {
    if (replay_position >= tape_length) {
        underrun = 1;
        return 0;
    }
    const ShadowTapeEntry& entry = tape[replay_position];
    if (entry.access != access.access || entry.size != access.size || entry.address != access.address) {
        note_mismatch(access.access == SHADOW_READ ? 1 : 2, access.address, access.address, entry.address);
        return 0;
    }
    replay_position++;
    // A wrong value does not lose the place on the tape, so the entry counts as used before the
    // values are compared.
    if (access.access == SHADOW_WRITE && access.value != entry.value)
        note_mismatch(3, access.address, access.value, entry.value);
    return entry.value;
}

u32 shadow_tape_io(int access, u32 address, u32 size, u32 value) {
    // Only the bytes that reach the bus count: 0x12345678 written with size 2 is kept as 0x5678.
    // Size 4 skips the mask, since shifting a 32-bit one by 32 is undefined.
    const ShadowTapeEntry entry{(u8)access, (u8)size, address,
                                size < 4 ? value & ((1u << 8 * size) - 1) : value};
    if (shadow_state == SHADOW_REPLAY) return replay(entry);
    // A full tape drops further accesses but still returns their values, so the guest code can
    // finish. shadow_record_end then reports the failure.
    if (tape_length < std::size(tape))
        tape[tape_length++] = entry;
    else
        overflow = 1;
    return value;
}

static bool segment_armed;

// Sets both flags together, because the begin functions refuse when either is set.
static void switch_tape(ShadowState state) {
    shadow_state = state;
    shadow_replay_active = state == SHADOW_REPLAY;
    plain_timing = 0; // the next full poll works it out anew
    end_quiet_time();
}

int shadow_record_begin() {
    if (shadow_state || shadow_replay_active || segment_armed) return 0;
    tape_length = 0;
    overflow = aborted = marked = 0;
    switch_tape(SHADOW_RECORD);
    return 1;
}

// Both outputs may be null. They are filled even when the recording is spoiled, so the result must
// be looked at first. Without a recording they stay untouched.
int shadow_record_end(u32* count, int* mark) {
    if (shadow_state != SHADOW_RECORD) return 0;
    switch_tape(SHADOW_OFF);
    if (count) *count = tape_length;
    if (mark) *mark = marked;
    return !overflow && !aborted;
}

// Only leaves a note: recording goes on until shadow_record_end, which then returns 0.
void shadow_record_abort() {
    if (shadow_state == SHADOW_RECORD) aborted = 1;
}

void shadow_mark() {
    if (shadow_state == SHADOW_RECORD) marked = 1;
}

// Does not use up the tape, so one good recording can be replayed several times. A spoiled one is
// refused.
int shadow_replay_begin() {
    if (shadow_state || shadow_replay_active || overflow || aborted) return 0;
    replay_position = 0;
    underrun = 0;
    mismatch = {};
    switch_tape(SHADOW_REPLAY);
    return 1;
}

// Can be asked in the middle of a replay. It does not notice accesses that are still left on the
// tape; only shadow_replay_end does.
int shadow_replay_astray() { return underrun || mismatch.kind; }

// Success needs the whole tape: position 4 of 5 fails even without a mismatch. Position and
// mismatch survive shadow_reset, so they can be copied after it.
int shadow_replay_end(u32* position, ShadowMismatch* first) {
    if (shadow_state != SHADOW_REPLAY) return 0;
    shadow_reset();
    if (position) *position = replay_position;
    if (first) *first = mismatch;
    return replay_position == tape_length && !underrun && !mismatch.kind;
}

void shadow_reset() {
    switch_tape(SHADOW_OFF);
    marked = 0;
}

// Verification of whole compiled functions. Its frame windows stay empty in this program, so nothing arms it.

struct FrameWindow {
    u32 first, last;
};
static FrameWindow segment_window, block_window;
static u32 segment_target;
static u64 segments_checked, skipped_irq, skipped_overflow, skipped_unhandled, skipped_conflict,
    skipped_disabled;

void shadow_segment_window_set(u32 first, u32 last) { segment_window = {first, last}; }
int shadow_segment_window_open() { return segment_window.last != 0; }
void shadow_block_window_set(u32 first, u32 last) { block_window = {first, last}; }

void shadow_segment_enter(u32 target) {
    if (!segment_window.last) return;
    const u32 frame = (u32)frame_number;
    // The first reason that applies is the only one counted. A target outside the first 8 MiB of
    // physical memory neither arms nor counts.
    if (shadow_state || shadow_replay_active)
        skipped_conflict++;
    else if (exception_state)
        skipped_irq++;
    else if (frame < segment_window.first || frame > segment_window.last)
        skipped_disabled++;
    else if ((target & 0x1FFFFFFF) < 0x800000) {
        segment_armed = true;
        segment_target = target;
    }
}

void shadow_segment_leave(u32 target) {
    if (!segment_armed) return;
    segment_armed = false;
    shadow_state = SHADOW_OFF;
    (target == segment_target ? skipped_unhandled : skipped_conflict)++;
}

// Both reports begin alike: no difference has been found. `unit` is what was compared.
static ReportText begin_report(char* buffer, u32 size, const char* unit) {
    ReportText text{buffer, (int)size};
    text.add(
        "{\"found\":0,\"kind\":\"none\",\"frame\":0,\"%s\":\"0x%08X\",\"pc\":\"0x%08X\",\"addr\":\"0x%08X\",",
        unit, 0, 0, 0);
    text.add("\"interp_expected\":\"0x%08X\",\"compiled_actual\":\"0x%08X\",\"reg\":-1,", 0, 0);
    return text;
}

u32 shadow_block_report(char* buffer, u32 size) {
    if (!size) return 0;
    ReportText text = begin_report(buffer, size, "block");
    text.add("\"blocks_checked\":0,\"window\":[%u,%u],\"div_idx\":0,\"trace\":[]}", block_window.first,
             block_window.last);
    return (u32)text.length;
}

u32 shadow_segment_report(char* buffer, u32 size) {
    if (!size) return 0;
    ReportText text = begin_report(buffer, size, "entry");
    text.add(
        "\"segments_checked\":%llu,\"skipped_irq\":%llu,\"skipped_overflow\":%llu,\"skipped_unhandled\":%llu,\"skipped_conflict\":%llu,\"skipped_disabled\":%llu,",
        (unsigned long long)segments_checked, (unsigned long long)skipped_irq,
        (unsigned long long)skipped_overflow, (unsigned long long)skipped_unhandled,
        (unsigned long long)skipped_conflict, (unsigned long long)skipped_disabled);
    text.add("\"window\":[%u,%u],\"trace_ops\":%u,\"replay_ops\":%u,\"steps\":0,\"div_idx\":0,\"trace\":[",
             segment_window.first, segment_window.last, tape_length, replay_position);
    // An entry with a one-digit size takes at most 23 characters with its comma, so 48 free bytes
    // also leave room for the closing brackets and the terminator. trace_ops still gives the full
    // length when the list is cut short.
    for (u32 i = 0; i < tape_length && (int)size - text.length >= 48; i++)
        text.add("%s\"%c%d:%08X=%08X\"", i ? "," : "", tape[i].access == SHADOW_READ ? 'R' : 'W',
                 tape[i].size, tape[i].address, tape[i].value);
    text.add("]}");
    return (u32)text.length;
}
