/* A scale with echo on eight voices, a burst of noise, then three seconds of the disc's own music. What the
 * sound hardware captured of the music tells whether it arrived. */
#include "drawing.h"
#include "hardware.h"
#include "music.h"
#include "scenes.h"
#include "sound.h"

enum {
    SPU_REVERB_VOLUME = 0x184,
    SPU_NOISE = 0x194,
    SPU_REVERB = 0x198,
    SPU_END_FLAGS = 0x19C,
    SPU_REVERB_BASE = 0x1A2
};
enum { SPU_REVERB_REGISTERS = 0x1C0, FIRST_VOICE = 8, NOTES = 8 };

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

/* A bar for each note, as high as its envelope stands. */
static void draw_bars(void) {
    for (int note = 0; note < NOTES; note++) {
        const int height = sound_level(FIRST_VOICE + note) >> 8;
        draw_rectangle(10, 40 + 30 * note, 190 - height, 24, height,
                       RGB(90 + 20 * note, 200 - 14 * note, 255 - 24 * note));
        draw_rectangle(11, 40 + 30 * note, 190, 24, 2, RGB(90, 96, 120));
    }
    draw_rectangle(DEPTHS - 1, 0, 0, SCREEN_WIDTH, SCREEN_HEIGHT, RGB(14, 12, 30));
}

static void play_scale(void) {
    static const u16 pitches[NOTES] = {0x400, 0x47D, 0x50A, 0x556, 0x5FE, 0x6BA, 0x78D, 0x800};
    for (int note = 0; note < NOTES; note++) {
        sound_note(FIRST_VOICE + note, pitches[note], 0x1C00);
        scene_hold(6, draw_bars);
        sound_release(FIRST_VOICE + note);
    }
    SPU(SPU_NOISE) = 1 << FIRST_VOICE;
    sound_note(FIRST_VOICE, 0x1000, 0x0C00);
    scene_hold(4, draw_bars);
    sound_release(FIRST_VOICE);
    scene_hold(30, draw_bars);
    SPU(SPU_NOISE) = 0;
}

/* The first kilobyte of sound RAM holds the newest samples from the disc. */
static u32 captured[256];

static int captured_music(void) {
    int loud = 0;
    sound_read_back(0, captured, 256);
    for (int i = 0; i < 256; i++) loud += captured[i] != 0;
    return loud > 200;
}

static void draw_music(void) {
    captured_music();
    for (int i = 0; i < 256; i++)
        draw_rectangle(10, 32 + i, 116 + ((s16)captured[i] >> 8), 1, 8, RGB(100 + i / 2, 230, 255 - i / 2));
    draw_rectangle(DEPTHS - 1, 0, 0, SCREEN_WIDTH, SCREEN_HEIGHT, RGB(14, 12, 30));
}

u32 scene_sound(void) {
    start_reverb();
    play_scale();
    music_start(2, MUSIC_LOUD);
    scene_hold(90, draw_music);
    const int music = captured_music();
    music_stop();
    return music ? 0x50D0u : 0;
}
