// tune_maker RATE > SOUND   the sample game's music: bare samples, stereo, 16 bits. Its end leads on to its
// start. Drums, a bass, chords in quick steps and a melody, four bars of each chord row by turns.
#include "base/types.h"

#include <algorithm>
#include <cmath>
#include <cstdio>
#include <cstdlib>
#include <vector>

constexpr int BARS = 16, STEPS = 16; // sixteenth notes a bar
constexpr double BEATS_A_MINUTE = 138;

struct Frame {
    float left = 0, right = 0;
};

static double rate = 44100;
static std::vector<Frame> song;

static double step_seconds() { return 60 / BEATS_A_MINUTE / 4; }
static double pitch_of(int note) { return 440 * std::exp2((note - 69) / 12.0); }

// Adds a voice from a step on; what runs over the end sounds at the start. `wave` gets the seconds since
// the note began.
template <typename Wave> static void add(int step, double seconds, double volume, double side, Wave&& wave) {
    const size_t start = (size_t)(step * step_seconds() * rate), count = (size_t)(seconds * rate);
    for (size_t i = 0; i < count; i++) {
        const double time = (double)i / rate, fade = std::min({1.0, time * 300, (seconds - time) * 60});
        const float value = (float)(wave(time) * volume * fade);
        Frame& frame = song[(start + i) % song.size()];
        frame.left += value * (float)(1 - side);
        frame.right += value * (float)(1 + side);
    }
}

// A tone with its first overtones, which die away faster than it does.
static double string_tone(double time, double pitch, double brightness) {
    double sum = 0;
    for (int n = 1; n <= 7 && n * pitch < rate / 2.5; n++)
        sum += std::sin(2 * M_PI * n * pitch * time) / n * std::exp(-time * n * (1.2 - brightness));
    return sum;
}

static double noise() { return rand() / (RAND_MAX / 2.0) - 1; }

static void add_drums(int bar) {
    const int start = bar * STEPS;
    for (int step = 0; step < STEPS; step += 4)
        add(start + step, 0.22, 0.42, 0, [](double t) {
            return std::sin(2 * M_PI * (48 * t + 3.2 * (1 - std::exp(-t * 34)))) * std::exp(-t * 11);
        });
    for (const int step : {4, 12})
        add(start + step, 0.2, 0.2, 0.1,
            [](double t) { return (noise() + std::sin(2 * M_PI * 190 * t)) * std::exp(-t * 20); });
    for (int step = 2; step < STEPS; step += bar % 4 == 3 ? 2 : 4)
        add(start + step, 0.05, 0.07, -0.3, [](double t) { return noise() * std::exp(-t * 70); });
}

int main(int argc, char** argv) {
    // Root and three notes of each bar's chord; the melody goes in half beats, 0 holds the note before.
    static const int chords[8][4] = {{45, 57, 60, 64}, {41, 57, 60, 65}, {48, 55, 60, 64}, {43, 55, 59, 62},
                                     {45, 57, 60, 64}, {41, 57, 60, 65}, {50, 57, 62, 65}, {52, 56, 59, 64}};
    static const int melody[8][8] = {{76, 0, 74, 72, 0, 69, 72, 0},  {77, 0, 76, 72, 0, 0, 69, 72},
                                     {79, 0, 76, 0, 72, 74, 76, 0},  {74, 0, 0, 71, 0, 67, 71, 74},
                                     {76, 0, 74, 72, 0, 69, 72, 76}, {81, 0, 79, 77, 0, 76, 77, 0},
                                     {77, 0, 74, 0, 77, 81, 0, 77},  {80, 0, 76, 0, 71, 0, 74, 0}};
    if (argc > 1) rate = atof(argv[1]);
    srand(1);
    song.resize((size_t)(BARS * STEPS * step_seconds() * rate));
    for (int bar = 0; bar < BARS; bar++) {
        const int* chord = chords[bar % 8];
        add_drums(bar);
        for (int step = 0; step < STEPS; step++) {
            const double bass = pitch_of(chord[0] - 12 + (step % 4 == 2 ? 12 : 0));
            if (step % 2 == 0)
                add(bar * STEPS + step, 0.2, 0.2, 0, [&](double t) { return string_tone(t, bass, 0.2); });
            const double note = pitch_of(chord[1 + step % 3] + (step % 6 > 2 ? 12 : 0));
            add(bar * STEPS + step, 0.18, 0.07, step % 2 ? 0.5 : -0.5,
                [&](double t) { return string_tone(t, note, -2); });
        }
        for (int half = 0; half < 8 && bar >= 4; half++) {
            int length = 1;
            while (half + length < 8 && !melody[bar % 8][half + length]) length++;
            const double note = pitch_of(melody[bar % 8][half]);
            if (!melody[bar % 8][half]) continue;
            add(bar * STEPS + 2 * half, length * 2 * step_seconds(), 0.12, 0.15, [&](double t) {
                return string_tone(t, note * (1 + 0.003 * std::sin(34 * t) * std::min(t, 0.3)), 0.9);
            });
        }
    }
    for (const Frame& frame : song) {
        const i16 samples[2] = {(i16)(32000 * std::tanh(frame.left)), (i16)(32000 * std::tanh(frame.right))};
        fwrite(samples, sizeof samples, 1, stdout);
    }
    return 0;
}
