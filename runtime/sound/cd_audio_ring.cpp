#include "sound/cd_audio_ring.h"

#include "board/clock.h"
#include "sound/audio_stats.h"

#include <algorithm>
#include <cstring>

CdAudioRing cd_audio_ring;

// The host makes the sound of a whole video frame at its end, and by then the drive has delivered the next
// sector or not. What sounded before the first one came stays silent: from there on the ring never runs dry.
static u32 frames_not_yet_made() {
    enum { CYCLES_PER_FRAME = 768, LONGEST_CALL = 2048 };
    const u64 now = cycle_counter / CYCLES_PER_FRAME, made = cd_audio_ring.taken_at / CYCLES_PER_FRAME;
    return now > made ? (u32)std::min<u64>(now - made, LONGEST_CALL) : 0;
}

void cdrom_audio_ring_clear() {
    const u64 taken_at = cd_audio_ring.taken_at;
    memset(&cd_audio_ring, 0, sizeof cd_audio_ring);
    cd_audio_ring.taken_at = taken_at;
}

SpuFrame cdrom_audio_ring_take() {
    CdAudioRing& ring = cd_audio_ring;
    if (!ring.fill || ring.early) {
        if (ring.early) ring.early--;
        return {};
    }
    const SpuFrame frame = ring.frames[ring.read_index];
    ring.read_index = ring.read_index + 1 == CD_AUDIO_FRAMES ? 0 : ring.read_index + 1;
    ring.fill--;
    return frame;
}

void cdrom_audio_ring_push(const SpuFrame* frames, u32 count) {
    if (!frames || !count) return;
    CdAudioRing& ring = cd_audio_ring;
    if (!ring.fill) ring.early = frames_not_yet_made();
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
