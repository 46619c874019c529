// A new picture from the movie decoder, with sound from the disc beside it, is a movie; between two pictures
// it goes on for a few frames.
#include "frontend/frames/movie_skip.h"

#include "bus/memory_bus.h"
#include "drive/cdrom.h"
#include "movie/mdec.h"
#include "ports/pads.h"
#include "states/self_check.h"

constexpr u16 START_HELD = 0xFFF7;
constexpr i32 FRAMES_BETWEEN_PICTURES = 4;

MovieSkip movie_skip;

void host_get_fmv_skip_config(i32* on, i32* total_table, i32* movie_id, i32* silent_hold) {
    if (on) *on = movie_skip.on;
    if (total_table) *total_table = (i32)movie_skip.total_table;
    if (movie_id) *movie_id = (i32)movie_skip.movie_id;
    if (silent_hold) *silent_hold = movie_skip.silent_hold;
}

static void hurry() {
    if (!movie_skip.total_table) return pad_set_buttons(0, START_HELD);
    const u32 movie = psx_read8(movie_skip.movie_id);
    psx_write16_direct(movie_skip.total_table + 2 * movie, movie_skip.end_total);
}

bool movie_skip_step() {
    static u64 last_decode;
    static i32 hold;
    if (!movie_skip.on || selfcheck_compares()) return false;
    const bool new_picture = mdec_last_decode_cycle != last_decode && mdec_last_decode_cycle != MDEC_NEVER;
    last_decode = mdec_last_decode_cycle;
    const bool counts = cdrom_xa_streaming() || movie_skip.without_cd_audio;
    if (new_picture && counts)
        hold = cdrom_xa_streaming() ? FRAMES_BETWEEN_PICTURES : movie_skip.silent_hold;
    else if (hold <= 0 || --hold == 0 || !counts)
        return false;
    hurry();
    return true;
}
