// Makes the output frames: each frame runs all sounding voices once, adds CD audio, noise and reverb, and
// applies the main volume. Registers don't change during a call, so that what follows from them is worked
// out before it.
#include "sound/audio_stats.h"
#include "sound/cd_audio_ring.h"
#include "sound/spu.h"
#include "sound/spu_interpolation.h"
#include "sound/spu_shadow.h"
#include "sound/spu_state.h"
#include "sound/spu_views.h"

#include <bit>
#include <cstdlib>
#include <cstring>

#include <emmintrin.h>

enum { CALL_FRAMES = 2048 }; // that the per-frame records have room for

struct Stereo {
    i32 left, right;
};

// What one call keeps of each voice besides its state.
struct VoicePlan {
    i32 envelope_increment;
    i32 volume[2];
    i32 reverb; // all ones when the voice feeds the reverb
    bool noise;
};

static constexpr InterpolationTaps interpolation;
static VoicePlan plans[SPU_VOICES];
static SpuFrame dry_frames[CALL_FRAMES];
static bool volumes_sweep;
static u32 sounding; // voices, as bits; none begins during a call

// Voices

static void decode_block(SpuVoice& voice, const u8* block) {
    static constexpr i32 positive[16] = {0, 60, 115, 98, 122}, negative[16] = {0, 0, -52, -55, -60};
    const i32 shift = std::min(block[0] & 15, 12), filter = block[0] >> 4;
    i32 s1 = voice.adpcm_s1, s2 = voice.adpcm_s2;
    for (int i = 0; i < 28; i++) {
        const i32 nibble = (i8)(i & 1 ? block[2 + i / 2] & 0xF0 : block[2 + i / 2] << 4) >> 4;
        const i32 predicted = (positive[filter] * s1 + negative[filter] * s2 + 32) >> 6;
        s2 = s1;
        s1 = clamp16((nibble * 4096 >> shift) + predicted);
        voice.samples[i] = (i16)s1;
    }
    voice.adpcm_s1 = (i16)s1;
    voice.adpcm_s2 = (i16)s2;
}

enum BlockFlags { BLOCK_END = 1, BLOCK_REPEAT = 2, BLOCK_LOOP_START = 4 };

static void end_block(SpuVoice& voice, u32 index) {
    voice.current_address = voice.repeat_address & (SPU_RAM_BYTES - 1);
    if (voice.block_flags & BLOCK_REPEAT) {
        spu_trace_voice(SPU_LOOP, index, voice.current_address);
        return;
    }
    spu_trace_voice(SPU_END, index, voice.current_address);
    voice.envelope_phase = RELEASE;
    voice.envelope_counter = 0;
    voice.envelope = 0;
}

static void fetch_block(SpuVoice& voice, u32 index) {
    if (voice.block_flags & BLOCK_END) end_block(voice, index);
    const u32 place = voice.current_address > SPU_RAM_BYTES - 16 ? 0 : voice.current_address;
    spu_irq_check(place, 16);
    memcpy(voice.history, voice.samples + 25, sizeof voice.history);
    decode_block(voice, spu_ram + place);
    const u8 flags = spu_ram[place + 1];
    if (flags & BLOCK_LOOP_START) {
        voice.repeat_address = place;
        spu.registers[8 * index + VOICE_REPEAT] = (u16)(place >> 3);
    }
    if (flags & BLOCK_END) spu.end_flags |= 1u << index;
    voice.block_flags = flags;
    voice.sample_index = 0;
    voice.current_address = (place + 16) & (SPU_RAM_BYTES - 1);
    plans[index].envelope_increment = ENVELOPE_STEP_DUE;
}

// Four neighbouring samples, the newest at the voice's index, under the weights of the place between them.
static i32 interpolate(const SpuVoice& voice) {
    const i16* oldest = (const i16*)((const u8*)&voice + offsetof(SpuVoice, history)) + voice.sample_index;
    const i16* taps = interpolation.taps[voice.pitch_counter >> 4 & 0xFF];
    const __m128i products =
        _mm_madd_epi16(_mm_loadl_epi64((const __m128i*)oldest), _mm_loadl_epi64((const __m128i*)taps));
    const i32 sum = _mm_cvtsi128_si32(products) + _mm_cvtsi128_si32(_mm_srli_si128(products, 4));
    return (i16)(sum >> 15);
}

static void step_envelope(SpuVoice& voice, u32 index) {
    VoicePlan& plan = plans[index];
    const i32 counter = voice.envelope_counter + plan.envelope_increment;
    if (!(counter & ~0x7FFF)) {
        voice.envelope_counter = counter;
        return;
    }
    const u16* registers = spu.registers + 8 * index;
    spu_envelope_step(voice, registers[VOICE_ENVELOPE_1], registers[VOICE_ENVELOPE_2]);
    if (voice.envelope_phase == RELEASE && !voice.envelope) {
        voice.active = 0;
        sounding &= ~(1u << index);
    }
    plan.envelope_increment =
        spu_envelope_increment(voice, registers[VOICE_ENVELOPE_1], registers[VOICE_ENVELOPE_2]);
}

static void step_pitch(SpuVoice& voice, u32 pitch) {
    voice.pitch_counter += pitch & 0x3FFF;
    const u32 steps = std::min(voice.pitch_counter >> 12, 28u - (u32)voice.sample_index);
    voice.pitch_counter -= steps << 12;
    voice.sample_index += (i32)steps;
}

static i32 run_voice(u32 index, SpuShadowVoice* shadow) {
    SpuVoice& voice = spu.voices[index];
    if (!voice.active) return 0;
    if (voice.sample_index > 27) fetch_block(voice, index);
    const i32 source = plans[index].noise ? (i16)spu.noise_level : interpolate(voice);
    if (shadow) spu_shadow_note_voice(*shadow, voice, plans[index].noise ? &spu.noise_level : nullptr);
    const i32 value = (source * voice.envelope) >> 15;
    step_envelope(voice, index);
    step_pitch(voice, spu.registers[8 * index + VOICE_PITCH]);
    return value;
}

static void plan_volume(u32 index) {
    for (int side : {0, 1})
        plans[index].volume[side] =
            effective_volume(spu.registers[8 * index + side], spu.sweeps[index][side]);
}

static void plan_voices() {
    const u32 noise = spu.registers[NOISE_ENABLE] | (u32)spu.registers[NOISE_ENABLE + 1] << 16;
    const u32 reverb = spu.registers[REVERB_ENABLE] | (u32)spu.registers[REVERB_ENABLE + 1] << 16;
    volumes_sweep = false;
    for (u32 index = 0; index < SPU_VOICES; index++) {
        const u16* registers = spu.registers + 8 * index;
        plans[index].envelope_increment = ENVELOPE_STEP_DUE;
        plans[index].reverb = -(i32)(reverb >> index & 1);
        plans[index].noise = noise >> index & 1;
        plan_volume(index);
        volumes_sweep |= (registers[VOICE_VOLUME_LEFT] | registers[VOICE_VOLUME_RIGHT]) & 0x8000;
    }
}

static void step_sweeps() {
    for (u32 index = 0; index < SPU_VOICES; index++) {
        for (int side : {0, 1}) spu_sweep_step(spu.registers[8 * index + side], spu.sweeps[index][side]);
        plan_volume(index);
    }
}

struct VoiceMix {
    Stereo dry, reverb;
    i32 captured[2]; // voices 1 and 3
};

static VoiceMix mix_voices(SpuShadowSample* shadow) {
    VoiceMix mix{};
    if (volumes_sweep) step_sweeps();
    for (u32 voices = shadow ? (1u << SPU_VOICES) - 1 : sounding; voices; voices &= voices - 1) {
        const u32 index = (u32)std::countr_zero(voices);
        const VoicePlan& plan = plans[index];
        const i32 value = run_voice(index, shadow ? &shadow->voices[index] : nullptr);
        const i32 left = (plan.volume[0] * value) >> 15, right = (plan.volume[1] * value) >> 15;
        mix.dry.left += left;
        mix.dry.right += right;
        mix.reverb.left += left & plan.reverb;
        mix.reverb.right += right & plan.reverb;
        if (index == 1 || index == 3) mix.captured[index / 2] = value;
        if (shadow) spu_shadow_note_volumes(shadow->voices[index], plan.volume[0], plan.volume[1]);
    }
    return mix;
}

// Everything else

static SpuFrame next_cd_frame() {
    CdAudioRing& ring = cd_audio_ring;
    if (!ring.fill) {
        if ((spu.registers[CONTROL] & CONTROL_CD_AUDIO) && ring.pushed) ring.underruns++;
        return {};
    }
    const SpuFrame frame = ring.frames[ring.read_index];
    ring.read_index = ring.read_index + 1 == CD_AUDIO_FRAMES ? 0 : ring.read_index + 1;
    ring.fill--;
    return frame;
}

// Four rings of 1 KB at the start of sound RAM, which games read back.
static void capture(SpuFrame cd, const i32 voices[2]) {
    const i32 values[4] = {cd.left, cd.right, voices[0], voices[1]};
    for (u32 ring = 0; ring < 4; ring++) {
        const u32 address = spu.capture_position + 0x400 * ring;
        spu_irq_check(address, 2);
        ram_half_store(address, values[ring]);
    }
    spu.capture_position = (spu.capture_position + 2) & 0x3FF;
}

static void step_noise(u32 control) {
    spu.noise_timer -= (control >> 8 & 3) | 4;
    if (spu.noise_timer >= 0) return;
    const u32 level = spu.noise_level;
    spu.noise_level = (u16)(level << 1 | (((level >> 15 ^ level >> 12 ^ level >> 11 ^ level >> 10) & 1) ^ 1));
    const i32 period = 0x20000 >> (control >> 10 & 15);
    spu.noise_timer += period;
    if (spu.noise_timer < 0) spu.noise_timer += period;
}

// The reverb works on pairs of frames; the frame between two results gets their mean.
static Stereo step_reverb(Stereo input) {
    i32* saved = spu.reverb_input_saved;
    i32* output = spu.reverb_output;
    if (!spu.reverb_phase) {
        saved[0] = input.left, saved[1] = input.right;
        spu.reverb_phase = 1;
        return {output[0], output[1]};
    }
    const Stereo previous = {output[0], output[1]};
    spu_reverb_step(clamp16((input.left + saved[0]) >> 1), clamp16((input.right + saved[1]) >> 1));
    spu.reverb_phase = 0;
    return {(previous.left + output[0]) >> 1, (previous.right + output[1]) >> 1};
}

static i32 cd_part(u32 side, i32 sample) {
    return ((i16)spu.registers[CD_VOLUME_LEFT + side] * sample) >> 15;
}

static SpuFrame next_frame(bool any_active, Stereo main, SpuShadowSample* shadow, SpuFrame* dry) {
    const u32 control = spu.registers[CONTROL];
    for (int side : {0, 1}) spu_sweep_step(spu.registers[MAIN_VOLUME_LEFT + side], spu.main_sweeps[side]);
    VoiceMix mix = any_active ? mix_voices(shadow) : VoiceMix{};
    if (dry) *dry = {(i16)clamp16(mix.dry.left), (i16)clamp16(mix.dry.right)};

    const SpuFrame cd = next_cd_frame();
    const Stereo cd_sound =
        control & CONTROL_CD_AUDIO ? Stereo{cd_part(0, cd.left), cd_part(1, cd.right)} : Stereo{};
    if (control & CONTROL_CD_REVERB) {
        mix.reverb.left += cd_sound.left;
        mix.reverb.right += cd_sound.right;
    }
    capture(cd, mix.captured);
    step_noise(control);
    const Stereo reverb = step_reverb(mix.reverb);
    const i32 left = clamp16(mix.dry.left + reverb.left + cd_sound.left);
    const i32 right = clamp16(mix.dry.right + reverb.right + cd_sound.right);
    return {(i16)std::min((main.left * left) >> 15, 32767), (i16)std::min((main.right * right) >> 15, 32767)};
}

u64 spu_render(SpuFrame* out, u32 count) {
    if (!out) return 1;
    if (!count || count > 0x7FFFFFFF) return 0;
    const bool enabled = spu.registers[CONTROL] & CONTROL_ENABLE;
    sounding = 0;
    for (u32 index = 0; index < SPU_VOICES; index++)
        sounding |= (u32)(spu.voices[index].active != 0) << index;
    const bool any_active = sounding != 0;
    SpuShadowSample* shadow = spu_shadow_begin(count);
    plan_voices();

    for (u32 i = 0; i < count; i++) {
        const Stereo main = {effective_volume(spu.registers[MAIN_VOLUME_LEFT], spu.main_sweeps[0]),
                             effective_volume(spu.registers[MAIN_VOLUME_RIGHT], spu.main_sweeps[1])};
        SpuShadowSample* record = shadow && i < CALL_FRAMES ? &shadow[i] : nullptr;
        out[i] = enabled ? next_frame(any_active, main, record, i < CALL_FRAMES ? &dry_frames[i] : nullptr)
                         : SpuFrame{};
        if (record) spu_shadow_note_frame(*record, main.left, main.right, enabled);
    }
    spu_output_count(out, count);
    spu_shadow(out, count, dry_frames);
    audio_stage_record(AUDIO_STAGE_OUTPUT, out, (i32)count);
    if (enabled) {
        audio_stage_record(AUDIO_STAGE_VOICES, dry_frames, (i32)std::min(count, (u32)CALL_FRAMES));
        if (count > CALL_FRAMES) audio_stage_record_silence(AUDIO_STAGE_VOICES, count - CALL_FRAMES);
    }
    return audio_stage_total(AUDIO_STAGE_OUTPUT);
}
