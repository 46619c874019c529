// Guest time into sound frames, and those into a steady stream at the device's rate.
#include "bus/cycle_clock.h"
#include "bus/frame_clock.h"
#include "frontend/sound/audio_output.h"
#include "frontend/sound/audio_resampler.h"
#include "sound/audio_stats.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <cmath>
#include <memory>

static u64 rendered_after(u64 cycles) {
    cycle_counter += cycles;
    const u64 before = audio_stage_total(AUDIO_STAGE_OUTPUT);
    audio_tick();
    return audio_stage_total(AUDIO_STAGE_OUTPUT) - before;
}

TEST(AudioOutput, RendersWhatGuestTimeAsksFor) {
    cycle_counter = 7680;
    spu_samples_restart();
    spu_init();
    EXPECT_EQ(rendered_after(768 * 10 + 5), 10u);
    EXPECT_EQ(rendered_after(763), 1u); // five cycles were kept
    EXPECT_EQ(rendered_after(768 * 2100), 2048u);
    EXPECT_EQ(rendered_after(767), 0u); // and the rest dropped
    EXPECT_EQ(rendered_after(1), 1u);
    audio_feed_mode = AUDIO_DISCARD;
    EXPECT_EQ(rendered_after(768), 1u);
    audio_feed_mode = AUDIO_STOPPED;
    EXPECT_EQ(rendered_after(7680), 0u);
    audio_feed_mode = AUDIO_PLAY;
    cycle_counter += 768000;
    spu_samples_restart(); // a state was loaded: no burst of what was never played
    EXPECT_EQ(rendered_after(768), 1u);
}

// A 1 kHz tone, written a guest frame at a time and read in the device's pieces.
TEST(AudioResampler, KeepsToneAndLatency) {
    for (const double rate : {32000.0, 44100.0, 48000.0}) {
        auto resampler = std::make_unique<AudioResampler>();
        resampler->start(rate, 60);
        SpuFrame source[735];
        std::vector<SpuFrame> heard;
        double phase = 0, due = 0;
        for (int frame = 0; frame < 600; frame++) {
            for (SpuFrame& sample : source) {
                sample.left = sample.right = (i16)std::lrint(16000 * std::sin(phase));
                phase += 2 * M_PI * 1000 / 44100;
            }
            resampler->write(source, std::size(source));
            for (due += rate / 60; due >= 512; due -= 512) {
                SpuFrame piece[512];
                resampler->read(piece, 512);
                heard.insert(heard.end(), piece, piece + 512);
            }
        }
        EXPECT_EQ(heard[0].left, 0); // silent until the wanted latency is there
        EXPECT_EQ(resampler->underruns + resampler->overflows, 0u);
        EXPECT_NEAR(resampler->fill_ms, 60, 15);
        // The last second holds 1000 waves of the full height.
        int waves = 0, peak = 0;
        for (size_t i = heard.size() - (size_t)rate; i < heard.size(); i++) {
            waves += heard[i - 1].left < 0 && heard[i].left >= 0;
            peak = std::max<int>(peak, heard[i].left);
        }
        EXPECT_NEAR(waves, 1000, 6) << rate;
        EXPECT_NEAR(peak, 16000, 400) << rate;
        // Nothing more comes: the last frame fades away within 3 ms.
        SpuFrame rest[9000];
        resampler->read(rest, std::size(rest));
        EXPECT_EQ(rest[8999].left, 0);
        EXPECT_GT(resampler->underruns, 0u);
    }
}

// A host that runs the game a hair too fast or too slow: a minute of sound without a gap or a crack.
TEST(AudioResampler, FollowsTheGamesPace) {
    for (const double speed : {0.997, 1.003}) {
        auto resampler = std::make_unique<AudioResampler>();
        resampler->start(44100, 180);
        double phase = 0, due = 0, made = 0;
        i32 before = 0, largest_step = 0, waves = 0;
        for (int frame = 0; frame < 60 * 60; frame++) {
            for (made += 735 * speed; made >= 1; made--) {
                const i16 level = (i16)std::lrint(16000 * std::sin(phase));
                const SpuFrame sample = {level, level};
                resampler->write(&sample, 1);
                phase += 2 * M_PI * 1000 / 44100;
            }
            for (due += 735; due >= 512; due -= 512) {
                SpuFrame piece[512];
                resampler->read(piece, 512);
                for (const SpuFrame& heard : piece) {
                    if (frame > 60) largest_step = std::max(largest_step, std::abs(heard.left - before));
                    if (frame > 600) waves += before < 0 && heard.left >= 0;
                    before = heard.left;
                }
            }
        }
        EXPECT_NEAR(waves / 50.0, 1000, 5) << speed;
        EXPECT_LE(largest_step, 16000 * 2 * M_PI * 1000 / 44100 * 1.02) << speed;
        EXPECT_EQ(resampler->underruns + resampler->overflows, 0u) << speed;
    }
}

// While a menu is open the buffer runs dry. Played from nothing, the sound would crackle for as long as it
// takes to fill up beside it.
TEST(AudioResampler, FillsUpAgainAfterAStandstill) {
    auto resampler = std::make_unique<AudioResampler>();
    resampler->start(44100, 60);
    const std::vector<SpuFrame> two_frames(2 * 735, {1000, 1000});
    SpuFrame heard[735];
    const auto play = [&] {
        for (int i = 0; i < 300; i++) {
            if (i % 2 == 0) resampler->write(two_frames.data(), (u32)two_frames.size());
            resampler->read(heard, std::size(heard));
        }
    };
    play();
    EXPECT_EQ(resampler->underruns, 0u);
    for (int i = 0; i < 300; i++) resampler->read(heard, std::size(heard));
    const u64 missed = resampler->underruns;
    EXPECT_LT(missed, 44100 / 3u) << "nobody misses sound in a menu";
    play();
    EXPECT_EQ(resampler->underruns, missed);
    EXPECT_NEAR(resampler->fill_ms, 60, 20);
    EXPECT_NEAR(heard[0].left, 1000, 10);
}

// Fast forward brings four times the sound that can be heard: pieces of it, without cracks between them.
TEST(AudioResampler, TooMuchSoundDoesntCrack) {
    auto resampler = std::make_unique<AudioResampler>();
    resampler->start(44100, 60);
    std::vector<SpuFrame> source(4 * 735), heard(735);
    double phase = 0;
    i32 before = 0, largest_step = 0;
    for (int frame = 0; frame < 300; frame++) {
        for (SpuFrame& sample : source) {
            sample.left = sample.right = (i16)std::lrint(16000 * std::sin(phase));
            phase += 2 * M_PI * 220 / 44100;
        }
        resampler->write(source.data(), (u32)source.size());
        resampler->read(heard.data(), (u32)heard.size());
        for (const SpuFrame& sample : heard) {
            if (frame > 10) largest_step = std::max(largest_step, std::abs(sample.left - before));
            before = sample.left;
        }
    }
    EXPECT_GT(resampler->overflows, 0u);
    EXPECT_LT(largest_step, 900); // the tone itself makes steps of 500
}
