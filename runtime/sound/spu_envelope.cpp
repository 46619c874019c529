// Envelopes of the voices and sweeps of the volumes: both move a level by a step each time a counter
// overflows, at one of 128 rates.
#include "sound/spu_state.h"

#include <algorithm>

// Below rate 48 the counter overflows at every step. The step itself halves every four rates until
// it is down to base at 44; from 48 on the increment halves instead. Base 7 gives a step of 14336
// at rate 0.
SpuRate spu_rate(i32 rate, i32 base) {
    return {rate < 44 ? base * (1 << (11 - (rate >> 2))) : base,
            rate < 48 ? 0x8000 : 0x8000 >> ((rate >> 2) - 11)};
}

// The slowest rate stands still; every other one moves at last.
static SpuRate never_stuck(SpuRate result, bool stopped) {
    // From rate 108 the shift leaves nothing of 0x8000. An increment of 1 then makes one step in
    // 32768.
    if (!result.increment && !stopped) result.increment = 1;
    return result;
}

// An exponential rise takes its last quarter four times as slowly.
SpuRate spu_rising_rate(i32 rate, bool exponential, i32 level) {
    SpuRate result = spu_rate(rate, 7 - (rate & 3));
    if (exponential && level >= 0x6000) {
        if (rate < 40) {
            result.step >>= 2;
        } else if (rate < 44) {
            // The step is twice base here and can be halved just once without loss, so the
            // increment takes the other half. From 44 on the step is base itself, and the
            // increment takes the whole quarter.
            result.step >>= 1;
            result.increment = 0x4000;
        } else {
            result.increment >>= 2;
        }
    }
    return never_stuck(result, rate == 127);
}

SpuRate spu_falling_rate(i32 rate, bool exponential, i32 level) {
    SpuRate result = spu_rate(rate, (rate & 3) - 8);
    // The shift rounds down, so that the step is still -1 at level 1 and the level does reach 0.
    if (exponential) result.step = (level * result.step) >> 15;
    return never_stuck(result, rate == 127);
}

static SpuRate phase_rate(const SpuVoice& voice, u16 envelope1, u16 envelope2) {
    const i32 level = voice.envelope;
    const i32 sustain = envelope2 >> 6 & 0x7F;
    switch (voice.envelope_phase) {
    case ATTACK: return spu_rising_rate(envelope1 >> 8 & 0x7F, envelope1 & 0x8000, level);
    case DECAY: return spu_falling_rate((envelope1 >> 4 & 15) * 4, true, level);
    case SUSTAIN:
        return envelope2 & 0x4000 ? spu_falling_rate(sustain, envelope2 & 0x8000, level)
                                  : spu_rising_rate(sustain, envelope2 & 0x8000, level);
    default: {
        const i32 shift = envelope2 & 31;
        // The release has a 5-bit rate that stands still at 31, here rate 124, which
        // spu_falling_rate would keep moving.
        const SpuRate rate = spu_rate(shift * 4, -8);
        return never_stuck({envelope2 & 0x20 ? (level * rate.step) >> 15 : rate.step, rate.increment},
                           shift == 31);
    }
    }
}

void spu_envelope_step(SpuVoice& voice, u16 envelope1, u16 envelope2) {
    if (voice.envelope_phase == ATTACK && voice.envelope == 0x7FFF) voice.envelope_phase = DECAY;
    const SpuRate rate = phase_rate(voice, envelope1, envelope2);
    voice.envelope_counter += rate.increment;
    if (!(voice.envelope_counter & 0x8000)) return;
    voice.envelope_counter = 0;
    const i32 level = voice.envelope + rate.step;
    voice.envelope = (u16)std::clamp(level, 0, 0x7FFF);
    // A sustain setting of 3 ends the decay below 0x2000. With 15 the limit is 0x8000, above the
    // highest level, so the decay ends at its first step.
    if (voice.envelope_phase == DECAY && voice.envelope < ((envelope1 & 15) + 1) * 0x800)
        voice.envelope_phase = SUSTAIN;
}

i32 spu_envelope_increment(const SpuVoice& voice, u16 envelope1, u16 envelope2) {
    // The next spu_envelope_step goes to decay first, so the increment of the attack would not
    // hold.
    if (voice.envelope_phase == ATTACK && voice.envelope == 0x7FFF) return ENVELOPE_STEP_DUE;
    return phase_rate(voice, envelope1, envelope2).increment;
}

void spu_sweep_step(u16 value, SpuSweep& sweep) {
    if (!(value & 0x8000)) return;
    const i32 sign = value & 0x1000 ? -1 : 1;
    // Worked out on the magnitude, with the sign put back at the end. A level of the opposite sign
    // counts as 0.
    const i32 level = std::clamp(sweep.level * sign, 0, 0x7FFF);
    const bool exponential = value & 0x4000;
    const SpuRate rate = value & 0x2000 ? spu_falling_rate(value & 0x7F, exponential, level)
                                        : spu_rising_rate(value & 0x7F, exponential, level);
    sweep.counter += rate.increment;
    if (!(sweep.counter & 0x8000)) return;
    sweep.counter = 0;
    sweep.level = (i16)(std::clamp(level + rate.step, 0, 0x7FFF) * sign);
}
