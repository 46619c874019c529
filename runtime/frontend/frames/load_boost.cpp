// A few busy frames are no loading yet, and a short pause is not its end.
#include "frontend/frames/load_boost.h"

#include "base/host_services.h"
#include "bios/bios_call_hook.h"
#include "config/host_choices.h"
#include "drive/cdrom.h"
#include "processor/game_entry.h"
#include "states/self_check.h"

#include <SDL3/SDL_timer.h>

constexpr u32 BUSY_FRAMES_BEFORE_BOOST = 3;

// Music from the disc must keep its pace, and with it the game.
static bool disc_is_busy() {
    return game_entry_reached() &&
           ((cdrom_data_read_recent() && !cdrom_playing_audio()) || cdrom_post_load_boost_active());
}

TraceRing<LoadBoostRecord, 512> load_boost_log;
u64 load_boost_frames;

static void log_change(u32 busy_frames, bool busy, bool boosted) {
    const bool reading = cdrom_data_read_active() && !cdrom_playing_audio();
    const LoadBoostRecord& last = load_boost_log.newest();
    if (last.reading == reading && last.busy == busy && last.boosted == boosted) return;
    load_boost_log.next() = {
        (u32)frame_number, (u32)SDL_GetTicks(), (u16)busy_frames, reading, busy, boosted};
}

bool load_boost_step() {
    static u32 busy_frames, frames_left;
    const bool busy = disc_is_busy();
    bool boosted = false;
    if (selfcheck_compares() || !load_acceleration.active) {
        busy_frames = frames_left = 0;
    } else if (busy) {
        boosted = busy_frames >= BUSY_FRAMES_BEFORE_BOOST || frames_left;
        busy_frames += busy_frames < 0xFFFF;
        if (boosted) frames_left = load_acceleration.release_frames;
    } else {
        busy_frames = 0;
        boosted = frames_left > 0;
        frames_left -= boosted;
    }
    boosted |= !selfcheck_compares() && bios_boot_skip_pending();
    load_boost_frames += boosted;
    log_change(busy_frames, busy, boosted);
    return boosted;
}
