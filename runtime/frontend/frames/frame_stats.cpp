// A ring of records; a slot that a newer frame has taken over tells by its index.
#include "frontend/frames/frame_stats.h"

#include "base/json_text.h"
#include "frontend/frames/pacing.h"
#include "gpu/renderer_backend.h"

#include <SDL3/SDL_timer.h>

#include <algorithm>
#include <numeric>

struct FrameTimingRecord {
    u64 times[FRAME_MOMENTS]; // performance counter; 0 = never
    u64 index;
    bool after_pause;
};
constexpr u64 FRAMES = 4096;
static FrameTimingRecord ring[FRAMES];
static u64 frames_begun;
static bool paused;

void frame_stats_begin() {
    ring[frames_begun % FRAMES] = {{SDL_GetPerformanceCounter()}, frames_begun, paused};
    frames_begun++;
    paused = false;
}

void frame_stats_pause() { paused = true; }

void frame_stats_mark(FrameMoment moment) {
    if (frames_begun) ring[(frames_begun - 1) % FRAMES].times[moment] = SDL_GetPerformanceCounter();
}

static u64 time_of(u64 index, FrameMoment moment) {
    const FrameTimingRecord& record = ring[index % FRAMES];
    return record.index == index ? record.times[moment] : 0;
}

static double microseconds(u64 from, u64 to) {
    return ((double)to - (double)from) * 1e6 / (double)SDL_GetPerformanceFrequency();
}

static u64 first_of(int count) { return frames_begun - std::min<u64>({frames_begun, (u64)count, FRAMES}); }

struct Series {
    const char* name;
    u64 frames_back; // of the earlier moment
    FrameMoment from, to;
};

// Left out where the buffer has no room for it.
static void add_series(JsonText& json, const Series& series, int window) {
    static double samples[FRAMES];
    u32 count = 0;
    for (u64 index = std::max(first_of(window), series.frames_back); index < frames_begun; index++) {
        if (series.frames_back && ring[index % FRAMES].after_pause) continue;
        const u64 from = time_of(index - series.frames_back, series.from), to = time_of(index, series.to);
        if (from && to >= from) samples[count++] = microseconds(from, to);
    }
    std::sort(samples, samples + count);
    const auto at = [&](double share) {
        return count ? samples[std::min((u32)(share * count), count - 1)] : 0;
    };
    json.add(
        ",\"%s\":{\"mean_us\":%.1f,\"min_us\":%.1f,\"max_us\":%.1f,\"p50_us\":%.1f,\"p95_us\":%.1f,\"n\":%u}",
        series.name, count ? std::accumulate(samples, samples + count, 0.0) / count : 0, at(0), at(1),
        at(0.5), at(0.95), count);
}

int frame_stats_summary_json(char* buffer, int size, int window) {
    JsonText json = {buffer, size, 2};
    json.add("{\"backend\":\"%s\",\"present_mode\":%d,\"frames\":%llu", active_backend->name, present_mode,
             (unsigned long long)frames_begun);
    for (const Series& series : {Series{"frame_period", 1, FRAME_INPUT, FRAME_INPUT},
                                 {"input_to_swap", 0, FRAME_INPUT, FRAME_SWAP_BEGIN},
                                 {"swap_block", 0, FRAME_SWAP_BEGIN, FRAME_SWAP_END},
                                 {"input_to_paced", 0, FRAME_INPUT, FRAME_PACED}})
        add_series(json, series, window > 0 ? window : 240);
    return json.end("}");
}

int frame_stats_recent_json(char* buffer, int size, int count) {
    JsonText json = {buffer, size, 2};
    json.add("[");
    const u64 first = first_of(count > 0 ? count : 120);
    const u64 start = time_of(first, FRAME_INPUT);
    for (u64 index = first; index < frames_begun; index++) {
        double at[FRAME_MOMENTS];
        for (int moment = 0; moment < FRAME_MOMENTS; moment++) {
            const u64 time = time_of(index, (FrameMoment)moment);
            at[moment] = time ? microseconds(start, time) : -1;
        }
        if (!json.add("%s{\"f\":%llu,\"input\":%.1f,\"paced\":%.1f,\"swap_begin\":%.1f,\"swap_end\":%.1f}",
                      index == first ? "" : ",", (unsigned long long)index, at[0], at[1], at[2], at[3]))
            break;
    }
    return json.end("]");
}
