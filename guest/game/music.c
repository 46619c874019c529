#include "music.h"

#include "drive.h"
#include "sound.h"

enum { PLAY = 0x03, SET_MODE = 0x0E, AUDIO_TO_TRACK_END = 0x03 };

static int playing_track, playing_volume;

static void set_volume(int volume) { SPU(SPU_CD_VOLUME) = SPU(SPU_CD_VOLUME + 2) = (u16)volume; }

void music_start(int track, int volume) {
    const u8 mode = AUDIO_TO_TRACK_END, parameter = (u8)track;
    drive_take();
    set_volume(volume);
    drive_command(SET_MODE, 1, &mode);
    drive_command(PLAY, 1, &parameter);
    playing_track = track;
    playing_volume = volume;
}

void music_keep(void) {
    if (playing_track && drive_answer() == DRIVE_END) music_start(playing_track, playing_volume);
}

void music_pause(int paused) { set_volume(paused ? 0 : playing_volume); }

void music_stop(void) {
    if (playing_track) drive_give_back();
    playing_track = 0;
}
