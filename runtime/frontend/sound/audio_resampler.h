// Turns 44.1 kHz frames that arrive in bursts into a steady stream at the device's rate. The caller holds the
// stream's lock around every call.
#pragma once

#include "base/types.h"
#include "sound/spu.h"

struct AudioResampler {
    static constexpr u32 TAPS = 32, HALF = TAPS / 2, PHASES = 512, RING_FRAMES = 16384;

    double output_rate, target_ms;
    float table[PHASES][TAPS];
    float ring[RING_FRAMES][2];
    u64 capacity;    // frames; the oldest go when more wait
    u64 write_pos;   // frames ever written
    double read_pos; // fractional
    double filtered_error, correction;
    double fade; // output gain; falls while nothing is there to play
    bool primed; // target_ms was reached; after a standstill it has to be again
    u32 missing; // output frames in a row
    float last[2];
    bool skipped; // frames were dropped since the last read,
    float gap[2]; // and what that leaves between two samples, which fades away
    u64 underruns, overflows;
    double fill_ms;

    void start(double rate, i32 latency_ms);
    void write(const SpuFrame* frames, u32 count);
    void read(SpuFrame* frames, u32 count);

  private:
    float heard(u32 channel) const { return last[channel] + gap[channel]; }
    void steer(u32 count);
    bool interpolate(u64 written);
};
