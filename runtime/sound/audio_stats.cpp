// Levels at four stages of the audio path, and a ring of its events. Several threads append to the ring: each
// claims its own place by the atomic sequence.
#include "sound/audio_stats.h"

#include <algorithm>
#include <atomic>
#include <cstdlib>
#include <iterator>

enum { EVENTS = 0x80000 };

static struct AudioStageStats {
    std::atomic<u64> total; // published after the counts
    u64 nonzero, loud;
    i32 peak;
} stages[AUDIO_STAGES];

static u32 rates[AUDIO_STAGES] = {44100, 44100, 44100, 44100};
static AudioEventRecord audio_event_ring[EVENTS];
static std::atomic<u64> audio_event_seq;
static u32 audio_event_frame;

static struct {
    std::atomic<u64> by_kind[7];
    u32 largest_queue, smallest_queue = ~0u;
} counters;

void audio_stage_record(u32 stage, const SpuFrame* frames, i32 count) {
    if (stage >= AUDIO_STAGES || !frames || count <= 0) return;
    // Just the total is atomic. The other counts and the peak are plain numbers, so each stage
    // needs a single recording thread.
    AudioStageStats& stats = stages[stage];
    for (i32 i = 0; i < count; i++) {
        // The louder side counts: -300 left and 20 right give level 300, which is nonzero, loud
        // and a candidate for the peak.
        const i32 level = std::max(abs(frames[i].left), abs(frames[i].right));
        stats.nonzero += level != 0;
        stats.loud += level > 256;
        stats.peak = std::max(stats.peak, level);
    }
    // The release order lets a thread that loads the new total also see the counts that belong to
    // it.
    stats.total.fetch_add((u64)count, std::memory_order_release);
}

// Moves the total alone, so silent frames lower the share of nonzero and loud ones.
void audio_stage_record_silence(u32 stage, u32 count) {
    if (stage < AUDIO_STAGES) stages[stage].total.fetch_add(count, std::memory_order_release);
}

void audio_stage_set_rate(u32 stage, u32 rate) {
    if (stage < AUDIO_STAGES && rate) rates[stage] = rate;
}
u32 audio_stage_rate(u32 stage) { return stage < AUDIO_STAGES ? rates[stage] : 44100; }
u64 audio_stage_total(u32 stage) { return stage < AUDIO_STAGES ? stages[stage].total.load() : 0; }

void audio_event_append(u32 kind, u32 a, u32 b) {
    const u64 seq = audio_event_seq.fetch_add(1);
    // The full sequence is stored because places are reused: place 0 holds event 0 first and event
    // 524288 later.
    audio_event_ring[seq % EVENTS] = {
        seq, stages[AUDIO_STAGE_OUTPUT].total, audio_event_frame, kind & 0xFFFF, a, b};
    // Kinds from 7 up still enter the ring, but no counter.
    if (kind < std::size(counters.by_kind)) counters.by_kind[kind]++;
    // Just pump events carry a queue length in `b`; other kinds must not touch the extremes.
    if (kind != AUDIO_EVENT_PUMP) return;
    counters.largest_queue = std::max(counters.largest_queue, b);
    counters.smallest_queue = std::min(counters.smallest_queue, b);
}

u64 audio_event_count() { return audio_event_seq; }
void audio_set_event_frame(u32 frame) { audio_event_frame = frame; }

u32 audio_event_copy(AudioEventRecord* out, u32 max) {
    if (!out) return 0;
    const u64 end = audio_event_seq;
    // Limited by the events so far, the caller's room and the ring: with 10 events and max 4, the
    // events 6 to 9 are copied, oldest first.
    const u32 count = (u32)std::min<u64>({end, max, EVENTS});
    for (u32 i = 0; i < count; i++) out[i] = audio_event_ring[(end - count + i) % EVENTS];
    return count;
}

void audio_stats_snapshot(AudioStatsSnapshot* out) {
    if (!out) return;
    *out = {};
    for (u32 i = 0; i < AUDIO_STAGES; i++) {
        out->totals[i] = stages[i].total;
        out->nonzero[i] = stages[i].nonzero;
        out->loud[i] = stages[i].loud;
        out->peaks[i] = stages[i].peak;
    }
    out->pumps = counters.by_kind[AUDIO_EVENT_PUMP];
    out->full_queues = counters.by_kind[AUDIO_EVENT_QUEUE_FULL];
    out->underruns = counters.by_kind[AUDIO_EVENT_UNDERRUN];
    out->discards = counters.by_kind[5];
    out->pump_events = counters.by_kind[6];
    out->largest_queue = counters.largest_queue;
    // ~0u means that no pump event came since the start or the last reset, and is shown as 0.
    out->smallest_queue = counters.smallest_queue == ~0u ? 0 : counters.smallest_queue;
    out->events = audio_event_seq;
}

u32 audio_stats_reset() {
    for (AudioStageStats& stage : stages) {
        stage.total = 0;
        stage.nonzero = stage.loud = 0;
        stage.peak = 0;
    }
    for (auto& count : counters.by_kind) count = 0;
    counters.largest_queue = 0;
    counters.smallest_queue = ~0u;
    // The records stay in the ring, but audio_event_copy() goes by this number and no longer
    // reaches them. The rates are kept, too.
    audio_event_seq = 0;
    // The caller gets the frame that was set before the reset.
    const u32 frame = audio_event_frame;
    audio_event_frame = 0;
    return frame;
}
