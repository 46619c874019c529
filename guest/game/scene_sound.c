/* A scale with echo on eight voices, a burst of noise, then two seconds of the disc's own music. What the
 * sound hardware captured of the music tells whether it arrived. */
#include "drawing.h"
#include "hardware.h"
#include "scenes.h"
#include "sound.h"

enum {
    SPU_REVERB_VOLUME = 0x184,
    SPU_NOISE = 0x194,
    SPU_REVERB = 0x198,
    SPU_END_FLAGS = 0x19C,
    SPU_REVERB_BASE = 0x1A2
};
enum { SPU_CD_VOLUME = 0x1B0, SPU_REVERB_REGISTERS = 0x1C0, FIRST_VOICE = 8, NOTES = 8 };
enum { CD_SET_MODE = 0x0E, CD_PLAY = 0x03, CD_PAUSE = 0x09, CD_AUDIO_MODE = 0x01 };

/* A hall. */
static void start_reverb(void) {
    static const u16 hall[32] = {0x01A5, 0x0139, 0x6000, 0x5000, 0x4C00, 0xB800, 0xBC00, 0xC000,
                                 0x6000, 0x5C00, 0x15BA, 0x11BB, 0x14C2, 0x10BD, 0x11BC, 0x0DC1,
                                 0x11C0, 0x0DC3, 0x0DC0, 0x09C1, 0x0BC4, 0x07C1, 0x0A00, 0x06CD,
                                 0x09C2, 0x05C1, 0x05C0, 0x041A, 0x0274, 0x013A, 0x8000, 0x8000};
    for (int i = 0; i < 32; i++) SPU(SPU_REVERB_REGISTERS + 2 * i) = hall[i];
    SPU(SPU_REVERB_BASE) = 0xEADE;
    SPU(SPU_REVERB_VOLUME) = SPU(SPU_REVERB_VOLUME + 2) = 0x2800;
    SPU(SPU_REVERB) = 0xFF00;
}

static void play_scale(void) {
    static const u16 pitches[NOTES] = {0x400, 0x47D, 0x50A, 0x556, 0x5FE, 0x6BA, 0x78D, 0x800};
    for (int note = 0; note < NOTES; note++) {
        sound_note(FIRST_VOICE + note, pitches[note], 0x1C00);
        wait_frames(12);
        sound_release(FIRST_VOICE + note);
    }
    SPU(SPU_NOISE) = 1 << FIRST_VOICE;
    sound_note(FIRST_VOICE, 0x1000, 0x0C00);
    wait_frames(8);
    sound_release(FIRST_VOICE);
    wait_frames(60);
    SPU(SPU_NOISE) = 0;
}

/* The drive answers a command with an interrupt of its own, which is polled here. */
static void drive_command(u8 command, u8 parameter, int parameters) {
    CD_INDEX = 0;
    if (parameters) CD_PARAMETER = parameter;
    CD_COMMAND = command;
    CD_INDEX = 1;
    while (!(CD_REQUEST & 7)) {
    }
    CD_REQUEST = 0x1F;
    CD_INDEX = 0;
}

static void play_track(int track, int frames) {
    I_MASK &= ~(1u << IRQ_CD);
    drive_command(CD_SET_MODE, CD_AUDIO_MODE, 1);
    drive_command(CD_PLAY, (u8)track, 1);
    wait_frames(frames);
}

static void stop_track(void) {
    drive_command(CD_PAUSE, 0, 0);
    wait_frames(20);
    CD_INDEX = 1;
    CD_REQUEST = 0x1F;
    CD_INDEX = 0;
    acknowledge_interrupt(IRQ_CD);
    I_MASK |= 1u << IRQ_CD;
}

/* The first kilobyte of sound RAM holds the newest samples from the disc. */
static int captured_music(void) {
    static u32 captured[256];
    int loud = 0;
    sound_read_back(0, captured, 256);
    for (int i = 0; i < 256; i++) loud += captured[i] != 0;
    return loud > 200;
}

u32 scene_sound(void) {
    sound_engine_volume(0);
    start_reverb();
    play_scale();
    SPU(SPU_CD_VOLUME) = SPU(SPU_CD_VOLUME + 2) = 0x6000;
    play_track(2, 180);
    const int music = captured_music();
    stop_track();
    sound_engine_volume(1);
    return music ? 0x50D0u : 0;
}
