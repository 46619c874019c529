// Trace ring, level counts and snapshots of the sound processor.
#include "sound/spu_views.h"

#include "base/host_services.h"
#include "base/trace_ring.h"
#include "sound/cd_audio_ring.h"
#include "sound/spu_state.h"

#include <algorithm>
#include <cstdlib>
#include <cstring>

static TraceRing<SpuTraceRecord, 0x100000> trace;

static struct {
    u64 frames_rendered, nonzero_frames;
    i32 last_peak, max_peak;
} output;

static u32 register_pair(u32 first) { return spu.registers[first] | (u32)spu.registers[first + 1] << 16; }

void spu_trace_voice(SpuTraceKind kind, u32 voice, u32 address) {
    SpuTraceRecord& record = trace.next();
    record = {trace.sequence - 1, (u32)frame_number, (u8)kind, (u8)voice, 0, address, 0, 0};
    if (voice >= SPU_VOICES) return;
    record.pitch = spu.registers[8 * voice + VOICE_PITCH];
    record.adsr = register_pair(8 * voice + VOICE_ENVELOPE_1);
    record.volumes = register_pair(8 * voice + VOICE_VOLUME_LEFT);
}

u64 spu_trace_count() { return trace.sequence; }
void spu_trace_clear() { trace.clear(); }

u32 spu_trace_copy(SpuTraceRecord* out, u32 max) {
    if (!out) return 0;
    const u32 count = std::min(max, trace.held());
    for (u32 i = 0; i < count; i++) out[i] = trace.newest(count - 1 - i);
    return count;
}

void spu_output_reset() { output = {}; }

void spu_output_count(const SpuFrame* frames, u32 count) {
    i32 peak = 0;
    for (u32 i = 0; i < count; i++) {
        const i32 level = std::max(abs(frames[i].left), abs(frames[i].right));
        output.nonzero_frames += level != 0;
        peak = std::max(peak, level);
    }
    output.frames_rendered += count;
    output.last_peak = peak;
    output.max_peak = std::max(output.max_peak, peak);
}

static u32 active_voices() {
    u32 mask = 0;
    for (u32 i = 0; i < SPU_VOICES; i++) mask |= (u32)(spu.voices[i].active != 0) << i;
    return mask;
}

static u32 sweeping_voices(u32 side) {
    u32 mask = 0;
    for (u32 i = 0; i < SPU_VOICES; i++) mask |= (u32)(spu.registers[8 * i + side] >> 15) << i;
    return mask;
}

static i16 main_volume(u32 side) {
    return effective_volume(spu.registers[MAIN_VOLUME_LEFT + side], spu.main_sweeps[side]);
}

void spu_status_snapshot(SpuStatusSnapshot* out) {
    if (!out) return;
    *out = {spu.registers[CONTROL],
            active_voices(),
            (i16)(main_volume(0) >> 1),
            (i16)(main_volume(1) >> 1),
            (i16)spu.registers[CD_VOLUME_LEFT],
            (i16)spu.registers[CD_VOLUME_RIGHT],
            spu.key_on_count,
            output.frames_rendered,
            output.nonzero_frames,
            (u32)output.last_peak,
            (u32)output.max_peak,
            cd_audio_ring.fill,
            cd_audio_ring.pushed,
            cd_audio_ring.dropped,
            cd_audio_ring.underruns};
}

void spu_voice_snapshot(u32 index, SpuVoiceSnapshot* out) {
    if (!out) return;
    *out = {};
    if (index >= SPU_VOICES) return;
    const u16* r = spu.registers + 8 * index;
    const SpuVoice& voice = spu.voices[index];
    const SpuSweep* sweeps = spu.sweeps[index];
    *out = {voice.active,
            r[VOICE_VOLUME_LEFT],
            r[VOICE_VOLUME_RIGHT],
            r[VOICE_PITCH],
            r[VOICE_START],
            r[VOICE_ENVELOPE_1],
            r[VOICE_ENVELOPE_2],
            r[VOICE_REPEAT],
            voice.current_address,
            voice.repeat_address,
            voice.block_flags,
            (u8)voice.sample_index,
            (u16)voice.pitch_counter,
            voice.envelope,
            voice.envelope_phase,
            (u16)effective_volume(r[VOICE_VOLUME_LEFT], sweeps[0]),
            (u16)effective_volume(r[VOICE_VOLUME_RIGHT], sweeps[1])};
}

void spu_register_snapshot(SpuRegisterSnapshot* out) {
    if (!out) return;
    const u16 control = spu.registers[CONTROL];
    const u16 left = spu.registers[MAIN_VOLUME_LEFT], right = spu.registers[MAIN_VOLUME_RIGHT];
    *out = {control,
            left,
            right,
            spu.last_key_on & 0xFFFFFF,
            spu.last_key_off & 0xFFFFFF,
            register_pair(PITCH_MODULATION),
            register_pair(NOISE_ENABLE),
            register_pair(REVERB_ENABLE),
            spu.end_flags & 0xFFFFFF,
            active_voices(),
            spu.irq_pending,
            (u16)(control >> 7 & 1),
            spu.registers[REVERB_BASE] * 8u,
            spu.registers[IRQ_UNIT] * 8u,
            spu.reverb_address,
            spu.capture_position,
            spu.noise_level,
            0,
            sweeping_voices(0),
            sweeping_voices(1),
            (u32)(left >> 15 | (right >> 15) << 1)};
}

u32 spu_ram_copy(u32 offset, void* out, u32 length) {
    if (offset >= SPU_RAM_BYTES || !out) return 0;
    length = std::min(length, SPU_RAM_BYTES - offset);
    memcpy(out, spu_ram + offset, length);
    return length;
}

u8* spu_ram_data() { return spu_ram; }
u32 spu_ram_size() { return SPU_RAM_BYTES; }
