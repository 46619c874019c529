// What the audio path measures about itself, for the diagnostics.
#pragma once

#include "devices/spu.h"

C_LINKAGE_BEGIN

enum AudioStage { AUDIO_STAGE_OUTPUT, AUDIO_STAGE_CD, AUDIO_STAGE_HOST, AUDIO_STAGE_VOICES };
enum AudioEvent { AUDIO_EVENT_CD_PUSH = 7, AUDIO_EVENT_DMA_IN = 8, AUDIO_EVENT_DMA_OUT = 11 };

void audio_stage_record(u32 stage, const SpuFrame* frames, i32 count);
void audio_event_append(u32 kind, u32 a, u32 b);

C_LINKAGE_END
