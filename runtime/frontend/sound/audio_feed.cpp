#include "frontend/sound/audio_feed.h"

#include "base/host_services.h"
#include "config/host_choices.h"
#include "frontend/sound/audio_output.h"
#include "processor/game_entry.h"
#include "sound/audio_stats.h"

constexpr u32 SILENT_FRAMES_AFTER_MOVIE = 8;

static bool muted; // by a hurried load

static void mute(bool on) {
    if (on && !muted) audio_event_append(AUDIO_EVENT_FADE_OUT, 0, 2);
    if (!on && muted) audio_fade_in(2);
    muted = on;
    audio_feed_mode = on ? AUDIO_DISCARD : AUDIO_PLAY;
}

void feed_audio(bool boosted, bool movie_skipped) {
    static u32 silent_frames; // left after a skipped movie
    audio_set_event_frame((u32)frame_number);
    audio_follow_device();
    if (movie_skipped) {
        if (!silent_frames) audio_fade_out();
        silent_frames = SILENT_FRAMES_AFTER_MOVIE;
        audio_feed_mode = AUDIO_STOPPED;
        return;
    }
    if (silent_frames) {
        if (--silent_frames) return;
        audio_fade_in(0);
    }
    mute(boosted && (load_acceleration.audio_sink || !game_entry_reached()));
    audio_pump(muted);
}
