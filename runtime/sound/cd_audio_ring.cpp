#include "sound/cd_audio_ring.h"

#include "board/clock.h"
#include "sound/audio_stats.h"

#include <algorithm>
#include <cstring>

CdAudioRing cd_audio_ring;

void cdrom_audio_ring_clear() { memset(&cd_audio_ring, 0, sizeof cd_audio_ring); }

void cdrom_audio_ring_push(const SpuFrame* frames, u32 count) {
    if (!frames || !count) return;
    CdAudioRing& ring = cd_audio_ring;
    if (count > CD_AUDIO_FRAMES) {
        ring.dropped += count - CD_AUDIO_FRAMES;
        frames += count - CD_AUDIO_FRAMES;
        count = CD_AUDIO_FRAMES;
    }
    if (ring.fill + count > CD_AUDIO_FRAMES) {
        const u32 excess = ring.fill + count - CD_AUDIO_FRAMES;
        ring.read_index = (ring.read_index + excess) % CD_AUDIO_FRAMES;
        ring.fill -= excess;
        ring.dropped += excess;
    }
    const u32 until_end = std::min<u32>(count, CD_AUDIO_FRAMES - ring.write_index);
    memcpy(ring.frames + ring.write_index, frames, until_end * sizeof *frames);
    memcpy(ring.frames, frames + until_end, (count - until_end) * sizeof *frames);
    ring.write_index = (ring.write_index + count) % CD_AUDIO_FRAMES;
    ring.fill += count;
    ring.pushed += count;
    audio_stage_record(AUDIO_STAGE_CD, frames, (i32)count);
    audio_event_append(AUDIO_EVENT_CD_PUSH, (u32)psx_current_cycle(), ring.fill);
}
