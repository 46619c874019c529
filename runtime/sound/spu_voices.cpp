// A voice decodes blocks of 28 samples from sound RAM, takes them at its own pitch, and follows its envelope.
// Most voices make all frames of a call at one go; those whose blocks may change meanwhile take turns frame
// by frame.
#include "sound/spu_voices.h"

#include "sound/spu_interpolation.h"
#include "sound/spu_shadow.h"
#include "sound/spu_views.h"

#include <algorithm>
#include <bit>
#include <cstring>

#include <emmintrin.h>

// What one call keeps of each voice besides its state.
struct VoicePlan {
    i32 envelope_increment;
    i32 volume[2];
    i32 reverb; // all ones when the voice feeds the reverb
    bool noise;
};

static constexpr InterpolationTaps interpolation;
static VoicePlan plans[SPU_VOICES];
static bool volumes_sweep;
static u32 sounding; // voices that take turns, as bits; none begins during a call

static void decode_block(SpuVoice& voice, const u8* block) {
    static constexpr i32 positive[16] = {0, 60, 115, 98, 122}, negative[16] = {0, 0, -52, -55, -60};
    const i32 shift = std::min(block[0] & 15, 12), filter = block[0] >> 4;
    const i32 weight1 = positive[filter], weight2 = negative[filter];
    i32 s1 = voice.adpcm_s1, s2 = voice.adpcm_s2;
    const auto next = [&](i32 nibble) { // in the upper four of 16 bits
        const i32 sample = clamp16(((i16)nibble >> shift) + ((weight1 * s1 + weight2 * s2 + 32) >> 6));
        s2 = s1;
        return (i16)(s1 = sample);
    };
    for (int i = 0; i < 28; i += 2) {
        const i32 byte = block[2 + i / 2];
        voice.samples[i] = next(byte << 12);
        voice.samples[i + 1] = next(byte << 8 & 0xF000);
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

// Four neighbouring samples under the weights of the place between them.
static i32 interpolate(const i16* oldest, u32 pitch_counter) {
    const i16* taps = interpolation.taps[pitch_counter >> 4 & 0xFF];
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
    const i32 source =
        plans[index].noise ? (i16)spu.noise_level : interpolate(samples_at_place(voice), voice.pitch_counter);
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

// All frames of a call at one go

static struct {
    u32 frames;                  // 0 = no voice has made any
    i32 sums[2][2][CALL_FRAMES]; // of the voices without reverb, and with it; left and right
    i16 captured[2][CALL_FRAMES];
} ahead;

// Meanwhile the sound processor itself writes to the capture rings and to the reverb's work area.
static bool reads_what_stands_still(const SpuVoice& voice, u32 pitch, u32 frames) {
    const u32 from = 0x1000;
    u32 to = SPU_RAM_BYTES;
    if (spu.registers[CONTROL] & CONTROL_REVERB_WRITES) to = spu.registers[REVERB_BASE] * 8u;
    const u32 samples = (u32)voice.sample_index + ((voice.pitch_counter + pitch * frames) >> 12);
    u32 address = voice.current_address, repeat = voice.repeat_address, flags = voice.block_flags;
    for (u32 block = 0; block <= samples / 28; block++) {
        if (flags & BLOCK_END) address = repeat;
        if (address < from || address + 16 > to) return false;
        flags = spu_ram[address + 1];
        if (flags & BLOCK_LOOP_START) repeat = address;
        address += 16;
    }
    return true;
}

// Frames for which the envelope stands.
static u32 steady_frames(const SpuVoice& voice, i32 increment) {
    if (!increment) return CALL_FRAMES;
    return increment > 0x7FFF ? 0 : (u32)((0x7FFF - voice.envelope_counter) / increment);
}

// Answers how many were made: no more than the block has samples for.
static u32 play_steadily(SpuVoice& voice, u32 pitch, i32 increment, u32 frames, i16* values) {
    const i16* const block = samples_at_place(voice) - voice.sample_index;
    const i32 envelope = voice.envelope;
    u32 at = (u32)voice.sample_index, counter = voice.pitch_counter, made = 0;
    for (; made < frames && at < 28; made++) {
        values[made] = (i16)((interpolate(block + at, counter) * envelope) >> 15);
        counter += pitch;
        at += counter >> 12;
        counter &= 0xFFF;
    }
    voice.sample_index = (i32)std::min(at, 28u);
    voice.pitch_counter = counter + ((at - (u32)voice.sample_index) << 12);
    voice.envelope_counter += increment * (i32)made;
    return made;
}

static void add_scaled(i32* sums, const i16* values, u32 count, i16 volume) {
    for (u32 i = 0; i < count; i++) sums[i] += (values[i] * volume) >> 15;
}

static void play_ahead(u32 index, u32 frames) {
    i16 own[CALL_FRAMES];
    i16* const values = index == 1 || index == 3 ? ahead.captured[index / 2] : own;
    SpuVoice& voice = spu.voices[index];
    const VoicePlan& plan = plans[index];
    const u32 pitch = spu.registers[8 * index + VOICE_PITCH] & 0x3FFF;
    u32 made = 0;
    while (made < frames && voice.active) {
        const u32 steady = std::min(steady_frames(voice, plan.envelope_increment), frames - made);
        if (steady && voice.sample_index < 28)
            made += play_steadily(voice, pitch, plan.envelope_increment, steady, values + made);
        else
            values[made++] = (i16)run_voice(index, nullptr);
    }
    for (int side : {0, 1})
        add_scaled(ahead.sums[plan.reverb != 0][side], values, made, (i16)plan.volume[side]);
}

static void play_voices_ahead(u32 frames) {
    for (u32 voices = sounding; voices; voices &= voices - 1) {
        const u32 index = (u32)std::countr_zero(voices);
        const u32 pitch = spu.registers[8 * index + VOICE_PITCH] & 0x3FFF;
        if (plans[index].noise || !reads_what_stands_still(spu.voices[index], pitch, frames)) continue;
        if (!ahead.frames) memset(&ahead, 0, sizeof ahead);
        ahead.frames = frames;
        play_ahead(index, frames);
        sounding &= ~(1u << index);
    }
}

// For the mixer

bool spu_voices_begin(u32 frames, bool shadowed) {
    enum { WORTH_IT = 8 };
    sounding = 0;
    for (u32 index = 0; index < SPU_VOICES; index++)
        sounding |= (u32)(spu.voices[index].active != 0) << index;
    const bool any = sounding;
    plan_voices();
    ahead.frames = 0;
    const bool watched = spu.registers[CONTROL] & CONTROL_IRQ; // then the order of all accesses counts
    if (frames >= WORTH_IT && frames <= CALL_FRAMES && !shadowed && !volumes_sweep && !watched)
        play_voices_ahead(frames);
    return any;
}

static VoiceMix made_ahead(u32 frame) {
    if (!ahead.frames) return {};
    const Stereo reverb = {ahead.sums[1][0][frame], ahead.sums[1][1][frame]};
    return {{reverb.left + ahead.sums[0][0][frame], reverb.right + ahead.sums[0][1][frame]},
            reverb,
            {ahead.captured[0][frame], ahead.captured[1][frame]}};
}

VoiceMix spu_voices_mix(u32 frame, SpuShadowSample* shadow) {
    VoiceMix mix = made_ahead(frame);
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
