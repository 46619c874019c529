// CD audio on its way from the drive to the sound processor, which takes one frame a sample.
#pragma once

#include "sound/spu.h"

C_LINKAGE_BEGIN

enum { CD_AUDIO_FRAMES = 8 * 44100 };
typedef struct CdAudioRing {
    SpuFrame frames[CD_AUDIO_FRAMES];
    u32 read_index;
    u32 write_index;
    u32 fill;
    u32 early;    // frames still to be made of the time before the ring began to fill
    u64 taken_at; // cycle up to which the sound processor has made its frames
    u64 pushed;   // since the last clear, as the next two
    u64 dropped;
    u64 underruns; // counted by the reader
} CdAudioRing;
extern CdAudioRing cd_audio_ring;
void cdrom_audio_ring_push(const SpuFrame* frames, u32 count);
void cdrom_audio_ring_clear(void);
SpuFrame cdrom_audio_ring_take(void); // silence when there is none

C_LINKAGE_END
