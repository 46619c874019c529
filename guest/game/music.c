#include "music.h"

#include "drive.h"
#include "sound.h"

enum { PLAY = 0x03, SET_MODE = 0x0E, AUDIO_TO_TRACK_END = 0x03, SPU_CD_VOLUME = 0x1B0 };

static int playing_track;

static void set_volume(int volume) { SPU(SPU_CD_VOLUME) = SPU(SPU_CD_VOLUME + 2) = (u16)volume; }

void music_start(int track) {
    const u8 mode = AUDIO_TO_TRACK_END, parameter = (u8)track;
    drive_take();
    set_volume(0x6000);
    drive_command(SET_MODE, 1, &mode);
    drive_command(PLAY, 1, &parameter);
    playing_track = track;
}

void music_keep(void) {
    if (playing_track && drive_answer() == DRIVE_END) music_start(playing_track);
}

void music_pause(int paused) { set_volume(paused ? 0 : 0x6000); }

void music_stop(void) {
    if (playing_track) drive_give_back();
    playing_track = 0;
}
