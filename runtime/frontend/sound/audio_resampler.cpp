// A ring of source frames; each output frame is interpolated at a position that moves a hair
// faster or slower.
#include "frontend/sound/audio_resampler.h"

#include <algorithm>
#include <cmath>

constexpr double SOURCE_RATE = 44100;
constexpr double GAIN = 0.02, MAX_CORRECTION = 0.005; // of the pace, against the relative latency error
constexpr double SMOOTHING_MS = 75, DEAD_BAND_MS = 1; // of that error
constexpr double SLEW_PER_SECOND = 0.0075;            // fastest change of the correction
constexpr double FADE_SECONDS = 0.003;
constexpr double STANDSTILL_SECONDS = 0.25; // without sound: the game has stopped, for a menu perhaps

// A sinc cut to 32 taps by a Blackman window, for 512 positions between two frames.
static void build_table(float (&table)[AudioResampler::PHASES][AudioResampler::TAPS], double rate) {
    constexpr double pi = M_PI;
    const double cutoff = 0.92 * std::min(rate / SOURCE_RATE, 1.0);
    for (u32 phase = 0; phase < AudioResampler::PHASES; phase++) {
        double sum = 0;
        for (u32 tap = 0; tap < AudioResampler::TAPS; tap++) {
            const double x = (double)tap - 15 - (double)phase / AudioResampler::PHASES;
            const double t = x / AudioResampler::HALF, y = x * cutoff;
            const double window =
                std::fabs(t) >= 1 ? 0
                                  : 0.42 - 0.5 * std::cos((t + 1) * pi) + 0.08 * std::cos(2 * (t + 1) * pi);
            const double sinc = std::fabs(y) < 1e-9 ? 1 : std::sin(pi * y) / (pi * y);
            sum += table[phase][tap] = (float)(window * sinc * cutoff);
        }
        for (float& coefficient : table[phase]) coefficient *= (float)(1 / sum);
    }
}

void AudioResampler::start(double rate, i32 latency_ms) {
    *this = {};
    output_rate = rate;
    target_ms = latency_ms;
    capacity = std::min<u64>((u64)((latency_ms + 100) * SOURCE_RATE / 1000) + TAPS + 2, RING_FRAMES);
    read_pos = HALF - 1;
    build_table(table, rate);
}

void AudioResampler::write(const SpuFrame* frames, u32 count) {
    for (u32 i = 0; i < count; i++) {
        if ((double)write_pos - read_pos >= (double)capacity - 1) {
            read_pos += 1;
            overflows++;
            skipped = true;
        }
        float* slot = ring[write_pos++ % RING_FRAMES];
        slot[0] = frames[i].left / 32768.0f;
        slot[1] = frames[i].right / 32768.0f;
    }
}

// Reads a little faster while too much is buffered, a little slower while too little is.
void AudioResampler::steer(u32 count) {
    fill_ms = std::max((double)write_pos - read_pos, 0.0) * 1000 / SOURCE_RATE;
    primed |= fill_ms >= target_ms;
    const double period_ms = std::clamp(count * 1000 / output_rate, 0.1, 100.0);
    const double off = fill_ms - target_ms;
    const double error = std::fabs(off) < DEAD_BAND_MS ? 0 : off / target_ms;
    filtered_error += period_ms / (SMOOTHING_MS + period_ms) * (error - filtered_error);
    const double wanted = std::clamp(GAIN * filtered_error, -MAX_CORRECTION, MAX_CORRECTION);
    const double slew = SLEW_PER_SECOND * period_ms / 1000;
    correction += std::clamp(wanted - correction, -slew, slew);
}

// The frame at read_pos into `last`; false while there are not enough frames around it.
bool AudioResampler::interpolate(u64 written) {
    const i64 frame = (i64)std::floor(read_pos);
    if (!primed || frame + HALF >= (i64)written || frame + 1 < (i64)HALF) return false;
    const u32 phase = std::min((u32)((read_pos - (double)frame) * PHASES), PHASES - 1);
    float left = 0, right = 0;
    for (u32 tap = 0; tap < TAPS; tap++) {
        const float* source = ring[(u64)(frame - 15 + tap) % RING_FRAMES];
        left += table[phase][tap] * source[0];
        right += table[phase][tap] * source[1];
    }
    if (skipped) gap[0] = heard(0) - left, gap[1] = heard(1) - right;
    skipped = false;
    last[0] = left;
    last[1] = right;
    return true;
}

static i16 to_sample(double value) { return (i16)std::lrint(std::clamp(value * 32768, -32768.0, 32767.0)); }

void AudioResampler::read(SpuFrame* frames, u32 count) {
    steer(count);
    const double step = (1 + correction) * SOURCE_RATE / output_rate,
                 fade_step = 1 / (FADE_SECONDS * output_rate);
    for (u32 i = 0; i < count; i++) {
        const bool fresh = interpolate(write_pos);
        if (fresh) read_pos += step, missing = 0;
        if (primed && !fresh) {
            underruns++;
            primed = ++missing < STANDSTILL_SECONDS * output_rate;
        }
        fade = std::clamp(fade + (fresh ? fade_step : -fade_step), 0.0, 1.0);
        frames[i] = {to_sample(heard(0) * fade), to_sample(heard(1) * fade)};
        for (float& rest : gap) rest *= (float)(1 - fade_step);
    }
}
