// What the audio path measures about itself, for the diagnostics. Main thread and SDL's audio thread
// both write here.
#pragma once

#include "sound/spu.h"

C_LINKAGE_BEGIN

enum AudioStage { AUDIO_STAGE_OUTPUT, AUDIO_STAGE_CD, AUDIO_STAGE_HOST, AUDIO_STAGE_VOICES, AUDIO_STAGES };
enum AudioEvent {
    AUDIO_EVENT_REGISTER = 1,
    AUDIO_EVENT_PUMP = 2, // b: frames in the output queue
    AUDIO_EVENT_QUEUE_FULL = 3,
    AUDIO_EVENT_UNDERRUN = 4,
    AUDIO_EVENT_FADE_OUT = 5, // a: frames it takes
    AUDIO_EVENT_FADE_IN = 6,
    AUDIO_EVENT_CD_PUSH = 7,
    AUDIO_EVENT_DMA_IN = 8,
    AUDIO_EVENT_DMA_OUT = 11
};

void audio_stage_record(u32 stage, const SpuFrame* frames, i32 count);
void audio_stage_record_silence(u32 stage, u32 count);
void audio_stage_set_rate(u32 stage, u32 rate);
u32 audio_stage_rate(u32 stage);
u64 audio_stage_total(u32 stage);

typedef struct AudioEventRecord {
    u64 seq;
    u64 spu_frames; // made when the event happened
    u32 frame;
    u32 kind;
    u32 a, b;
} AudioEventRecord;

void audio_event_append(u32 kind, u32 a, u32 b);
u64 audio_event_count(void);
u32 audio_event_copy(AudioEventRecord* out, u32 max); // the newest, oldest first
void audio_set_event_frame(u32 frame);

typedef struct AudioStatsSnapshot {
    u64 totals[AUDIO_STAGES], nonzero[AUDIO_STAGES], loud[AUDIO_STAGES];
    i32 peaks[AUDIO_STAGES];
    u64 pumps, full_queues, underruns;
    u32 largest_queue, smallest_queue;
    u64 discards, pump_events;
    u64 events;
} AudioStatsSnapshot;

void audio_stats_snapshot(AudioStatsSnapshot* out);
u32 audio_stats_reset(void); // answers the last event frame

C_LINKAGE_END
