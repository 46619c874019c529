// An enhanced mix of the voices: floating point, with cubic interpolation. It takes over only while it
// follows the hardware's own mix closely, and gives way as soon as it doesn't.
#pragma once

#include "sound/spu_state.h"

struct SpuShadowVoice {
    i16 p[4]; // samples around the voice's place, oldest first
    float frac;
    u16 envelope;
    i16 vol_half_left, vol_half_right;
    u8 active;
};

struct SpuShadowSample {
    SpuShadowVoice voices[SPU_VOICES];
    i16 main_half_left, main_half_right;
    i32 enabled;
};

struct SpuShadowStatus {
    i32 valid, active;
    u64 degrade_count;
    float correlation, ratio, gain;
    char last_reason[160];
};

int spu_shadow_enabled();
void spu_shadow_reset();
const SpuShadowStatus& spu_shadow_status();

// For the mixer: the records of a call (null when the enhancement is off), then what goes into them.
SpuShadowSample* spu_shadow_begin(u32 frames);
void spu_shadow_note_voice(SpuShadowVoice& record, const SpuVoice& voice, const u16* noise);
void spu_shadow_note_volumes(SpuShadowVoice& record, i32 left, i32 right);
void spu_shadow_note_frame(SpuShadowSample& record, i32 main_left, i32 main_right, bool enabled);

// Puts the enhanced voices in the place of the plain ones; CD audio and reverb stay as they are
// in the frames.
void spu_shadow(SpuFrame* frames, u32 count, const SpuFrame* plain_voices);
