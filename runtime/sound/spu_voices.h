// The sound processor's 24 voices, for the mixer alone.
#pragma once

#include "sound/spu_state.h"

struct SpuShadowSample;

enum { CALL_FRAMES = 2048 }; // that the records of a call have room for

struct Stereo {
    i32 left, right;
};

struct VoiceMix {
    Stereo dry, reverb;
    i32 captured[2]; // voices 1 and 3
};

// Before the frames of a call; answers whether any voice sounds.
bool spu_voices_begin(u32 frames, bool shadowed);
VoiceMix spu_voices_mix(u32 frame, SpuShadowSample* shadow);
