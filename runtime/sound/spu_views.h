// What can be seen of the sound processor from outside: its trace, its levels, and copies of its state.
// Nothing here changes what the guest hears.
#pragma once

#include "base/types.h"
#include "sound/spu.h"

struct SpuTraceRecord {
    u64 seq;
    u32 frame;
    u8 kind, voice; // SpuTraceKind
    u16 pitch;
    u32 address;
    u32 adsr;    // both envelope registers
    u32 volumes; // both volume registers
};

u64 spu_trace_count();
u32 spu_trace_copy(SpuTraceRecord* out, u32 max); // the newest, oldest first
void spu_trace_clear();

struct SpuStatusSnapshot {
    u32 control, active_voices;
    i16 main_left, main_right; // halved
    i16 cd_left, cd_right;
    u32 key_on_count;
    u64 frames_rendered, nonzero_frames;
    u32 last_peak, max_peak;
    u32 cd_frames_held;
    u64 cd_frames_pushed, cd_frames_dropped, cd_underruns;
};
void spu_status_snapshot(SpuStatusSnapshot* out);

struct SpuVoiceSnapshot {
    i32 active;
    u16 volume_left, volume_right, pitch, start, envelope1, envelope2, repeat;
    u32 current_address, repeat_address;
    u8 block_flags, sample_index;
    u16 pitch_counter, envelope;
    u8 envelope_phase;
    u16 effective_left, effective_right;
};
void spu_voice_snapshot(u32 voice, SpuVoiceSnapshot* out);

struct SpuRegisterSnapshot {
    u16 control, main_left, main_right;
    u32 last_key_on, last_key_off;
    u32 pitch_modulation, noise_enable, reverb_enable;
    u32 end_flags, active_voices;
    u16 irq_pending, reverb_writes;
    u32 reverb_base, irq_address, reverb_address, capture_position;
    u16 noise_level, unused;
    u32 sweeping_left, sweeping_right, main_sweeping;
};
void spu_register_snapshot(SpuRegisterSnapshot* out);

u32 spu_ram_copy(u32 offset, void* out, u32 length);

// For the mixer.
void spu_output_count(const SpuFrame* frames, u32 count);
void spu_output_reset();
