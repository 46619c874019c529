// Makes the output frames: the voices, CD audio, noise and reverb, and over them the main volume. Registers
// don't change during a call, so that what follows from them is worked out before it.
#include "board/clock.h"
#include "sound/audio_stats.h"
#include "sound/cd_audio_ring.h"
#include "sound/spu.h"
#include "sound/spu_shadow.h"
#include "sound/spu_state.h"
#include "sound/spu_views.h"
#include "sound/spu_voices.h"

#include <algorithm>
#include <cstdlib>
#include <cstring>

// The voices before reverb, CD audio and main volume, for spu_shadow and the voices stage.
static SpuFrame dry_frames[CALL_FRAMES];

static SpuFrame next_cd_frame() {
    const bool wanted = spu.registers[CONTROL] & CONTROL_CD_AUDIO;
    // An empty ring is an underrun only once something has been pushed since the last clear. The
    // frame is taken even with CD audio off, so that the ring keeps time.
    if (wanted && !cd_audio_ring.fill && cd_audio_ring.pushed) cd_audio_ring.underruns++;
    return cdrom_audio_ring_take();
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
    // The new low bit is the inverted parity of bits 15, 12, 11 and 10, so that a level of 0 goes
    // on to 1 and does not stick.
    spu.noise_level = (u16)(level << 1 | (((level >> 15 ^ level >> 12 ^ level >> 11 ^ level >> 10) & 1) ^ 1));
    const i32 period = 0x20000 >> (control >> 10 & 15);
    spu.noise_timer += period;
    // The timer falls by up to 7, while the shortest period is 4: from 0 it goes to -7, then -3,
    // and this second addition brings it to 1.
    if (spu.noise_timer < 0) spu.noise_timer += period;
}

// The reverb works on pairs of frames; the frame between two results gets their mean.
static Stereo step_reverb(Stereo input) {
    i32* saved = spu.reverb_input_saved;
    i32* output = spu.reverb_output;
    if (!spu.reverb_phase) {
        // The first frame of a pair is kept and gets the last result as it is; the second runs the
        // reverb on the mean of both inputs.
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

static SpuFrame next_frame(VoiceMix mix, Stereo main, SpuFrame* dry) {
    const u32 control = spu.registers[CONTROL];
    // The caller has already read the main volume, so this step is heard from the next frame on.
    for (int side : {0, 1}) spu_sweep_step(spu.registers[MAIN_VOLUME_LEFT + side], spu.main_sweeps[side]);
    if (dry) *dry = {(i16)clamp16(mix.dry.left), (i16)clamp16(mix.dry.right)};

    const SpuFrame cd = next_cd_frame();
    const Stereo cd_sound =
        control & CONTROL_CD_AUDIO ? Stereo{cd_part(0, cd.left), cd_part(1, cd.right)} : Stereo{};
    if (control & CONTROL_CD_REVERB) {
        mix.reverb.left += cd_sound.left;
        mix.reverb.right += cd_sound.right;
    }
    // Gets the CD frame before its volume, and also when CD audio is off.
    capture(cd, mix.captured);
    step_noise(control);
    const Stereo reverb = step_reverb(mix.reverb);
    const i32 left = clamp16(mix.dry.left + reverb.left + cd_sound.left);
    const i32 right = clamp16(mix.dry.right + reverb.right + cd_sound.right);
    // Just -0x8000 times -0x8000 leaves the range, as 32768, so a limit at the top is enough.
    return {(i16)std::min((main.left * left) >> 15, 32767), (i16)std::min((main.right * right) >> 15, 32767)};
}

u64 spu_render(SpuFrame* out, u32 count) {
    if (!out) return 1;
    // The upper limit is there because the count is cast to i32 for the statistics below.
    if (!count || count > 0x7FFFFFFF) return 0;
    const bool enabled = spu.registers[CONTROL] & CONTROL_ENABLE;
    SpuShadowSample* shadow = spu_shadow_begin(count);
    const bool any_active = spu_voices_begin(enabled ? count : 0, shadow);
    spu_reverb_begin();

    for (u32 i = 0; i < count; i++) {
        // Read again for every frame, since next_frame moves the sweeps.
        const Stereo main = {effective_volume(spu.registers[MAIN_VOLUME_LEFT], spu.main_sweeps[0]),
                             effective_volume(spu.registers[MAIN_VOLUME_RIGHT], spu.main_sweeps[1])};
        SpuShadowSample* record = shadow && i < CALL_FRAMES ? &shadow[i] : nullptr;
        out[i] = {};
        if (enabled)
            out[i] = next_frame(any_active ? spu_voices_mix(i, record) : VoiceMix{}, main,
                                i < CALL_FRAMES ? &dry_frames[i] : nullptr);
        if (record) spu_shadow_note_frame(*record, main.left, main.right, enabled);
    }
    // Set also while the processor is disabled: the CD ring measures from here how much silence
    // goes before its first frames.
    cd_audio_ring.taken_at = cycle_counter;
    spu_output_count(out, count);
    spu_shadow(out, count, dry_frames);
    // Recorded after spu_shadow has had the frames, and before the total is read, so that the
    // answer includes this call.
    audio_stage_record(AUDIO_STAGE_OUTPUT, out, (i32)count);
    if (enabled) {
        audio_stage_record(AUDIO_STAGE_VOICES, dry_frames, (i32)std::min(count, (u32)CALL_FRAMES));
        // dry_frames ends at CALL_FRAMES. The rest counts as silence, so that the stage still gets
        // the full count.
        if (count > CALL_FRAMES) audio_stage_record_silence(AUDIO_STAGE_VOICES, count - CALL_FRAMES);
    }
    return audio_stage_total(AUDIO_STAGE_OUTPUT);
}
