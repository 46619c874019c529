// Which frames run faster than the console's, and what is heard and shown of them.
#include "base/host_services.h"
#include "bus/cycle_clock.h"
#include "bus/frame_clock.h"
#include "bus/memory_bus.h"
#include "config/host_choices.h"
#include "drive/cdrom_state.h"
#include "frontend/frames/fast_forward.h"
#include "frontend/frames/load_boost.h"
#include "frontend/frames/movie_skip.h"
#include "frontend/sound/audio_feed.h"
#include "frontend/sound/audio_output.h"
#include "movie/mdec.h"
#include "processor/game_entry.h"
#include "sound/audio_stats.h"

#include <gtest/gtest.h>

#include <string>

static void start_loading(u32 multiplier, u32 release_frames) {
    set_game_entry_reached(1);
    host_choices_reset(false);
    host_select_load_acceleration(multiplier, release_frames);
    host_choices_apply_loading();
}

// The drive counts as busy for 30 frames after a sector.
static std::string boosted_frames(int count, int sector_at) {
    std::string boosted;
    for (int frame = 0; frame < count; frame++, frame_number++) {
        if (frame == sector_at) cdrom_note_activity();
        boosted += load_boost_step() ? '#' : '.';
    }
    return boosted;
}

TEST(LoadBoost, FromTheFourthBusyFrameAndSixMore) {
    frame_number = 1000;
    start_loading(8, 6);
    const std::string boosted = boosted_frames(60, 5);
    const size_t first = boosted.find('#'), last = boosted.rfind('#');
    EXPECT_EQ(first, 5u + 3);
    EXPECT_EQ(boosted.find('.', first), last + 1) << boosted;
    start_loading(8, 0);
    EXPECT_EQ(boosted_frames(60, 5).rfind('#'), last - 6) << "the same load without the frames after it";
    start_loading(1, 6);
    EXPECT_EQ(boosted_frames(60, 5).find('#'), std::string::npos) << "the console's own pace";
}

TEST(FastForward, SkipsEveryOtherFrame) {
    const auto pattern = [] {
        std::string frames;
        for (int i = 0; i < 6; i++) frames += "-#."[fast_forward_step()];
        return frames;
    };
    EXPECT_EQ(pattern(), "------");
    fast_forward_on = true;
    EXPECT_EQ(pattern(), ".#.#.#");
    fast_forward_step();
    fast_forward_on = false;
    fast_forward_step();
    fast_forward_on = true;
    EXPECT_EQ(pattern(), ".#.#.#") << "begins anew";
}

TEST(FastForward, SpeedFromTheEnvironment) {
    setenv("PSX_FAST_FORWARD_SPEED", "max", 1);
    EXPECT_EQ(fast_forward_speed(), -1);
    fast_forward_on = true;
    std::string frames;
    for (int i = 0; i < 8; i++) frames += "-#."[fast_forward_step()];
    EXPECT_EQ(frames, "...#...#");
}

TEST(MovieSkip, EveryPictureAndThreeFramesMore) {
    movie_skip.on = movie_skip.without_cd_audio = true;
    movie_skip.total_table = 0x80100000;
    movie_skip.movie_id = 0x80110000;
    psx_write8(movie_skip.movie_id, 5);
    std::string skipped;
    for (int frame = 0; frame < 16; frame++) {
        if (frame == 2 || frame == 4) mdec_last_decode_cycle = 1000u + (u64)frame;
        skipped += movie_skip_step() ? '#' : '.';
    }
    EXPECT_EQ(skipped, "..######........");
    EXPECT_EQ(psx_read16(0x8010000A), 3u) << "the game is told that its movie has ended";
}

// What is heard never changes what the game finds in its sound hardware.
TEST(AudioFeed, HurriedLoadsAreSilentButRendered) {
    start_loading(8, 6);
    spu_init();
    const auto state_after = [](bool boosted) {
        spu_init();
        spu_samples_restart();
        std::string state(spu_state_size(), 0);
        for (int frame = 0; frame < 10; frame++) {
            cycle_counter += 564480;
            feed_audio(boosted, false);
        }
        spu_save_state((u8*)state.data());
        return state;
    };
    cycle_counter = 1000;
    const u64 before = audio_stage_total(AUDIO_STAGE_OUTPUT);
    const std::string played = state_after(false);
    const u64 rendered = audio_stage_total(AUDIO_STAGE_OUTPUT) - before;
    EXPECT_EQ(state_after(true), played);
    EXPECT_EQ(audio_feed_mode, AUDIO_DISCARD);
    EXPECT_EQ(audio_stage_total(AUDIO_STAGE_OUTPUT) - before, 2 * rendered);
    EXPECT_GT(rendered, 735u * 8);
    feed_audio(false, false);
    EXPECT_EQ(audio_feed_mode, AUDIO_PLAY);

    feed_audio(false, true);
    EXPECT_EQ(audio_feed_mode, AUDIO_STOPPED);
    for (int frame = 0; frame < 7; frame++) feed_audio(false, false);
    EXPECT_EQ(audio_feed_mode, AUDIO_STOPPED);
    feed_audio(false, false);
    EXPECT_EQ(audio_feed_mode, AUDIO_PLAY);
}
