/* Writes two looping waves into sound RAM and plays them on voices 0 and 1. */
#include "sound.h"

#define VOICE(voice, offset) SPU(16 * (voice) + (offset))
enum {
    VOLUME_LEFT = 0,
    VOLUME_RIGHT = 2,
    PITCH = 4,
    START = 6,
    ENVELOPE_LOW = 8,
    ENVELOPE_HIGH = 10,
    REPEAT = 14
};
enum {
    SPU_TRANSFER_ADDRESS = 0x1A6,
    SPU_FIFO = 0x1A8,
    SPU_CONTROL = 0x1AA,
    SPU_KEY_ON = 0x188,
    SPU_KEY_OFF = 0x18C
};
enum { ENGINE = 0, BEEP = 1, WAVES_AT = 0x1000 };

/* One ADPCM block of 28 samples that starts and ends its own loop. */
static void load_wave(int number, const u8 samples[14]) {
    SPU(SPU_TRANSFER_ADDRESS) = (u16)((WAVES_AT + 16 * number) / 8);
    SPU(SPU_CONTROL) = 0xC091;
    SPU(SPU_FIFO) = 0x0702; /* filter 0, shift 2; loop start, end and repeat */
    for (int i = 0; i < 14; i += 2) SPU(SPU_FIFO) = (u16)(samples[i] | samples[i + 1] << 8);
}

static void play(int voice, int wave, int pitch, int volume, u32 envelope) {
    VOICE(voice, VOLUME_LEFT) = VOICE(voice, VOLUME_RIGHT) = (u16)volume;
    VOICE(voice, PITCH) = (u16)pitch;
    VOICE(voice, START) = VOICE(voice, REPEAT) = (u16)((WAVES_AT + 16 * wave) / 8);
    VOICE(voice, ENVELOPE_LOW) = (u16)envelope;
    VOICE(voice, ENVELOPE_HIGH) = (u16)(envelope >> 16);
    SPU(SPU_KEY_ON + voice / 16 * 2) = (u16)(1 << voice % 16);
}

void sound_start(void) {
    static const u8 engine[14] = {0x10, 0x32, 0x54, 0x76, 0x77, 0x46, 0x23,
                                  0x01, 0xEF, 0xCD, 0xAB, 0x99, 0xA9, 0xDB};
    static const u8 bell[14] = {0x42, 0x66, 0x45, 0x01, 0xBD, 0x9A, 0xCB,
                                0x2F, 0x65, 0x46, 0x02, 0xAD, 0xA9, 0xEC};
    SPU(0x180) = SPU(0x182) = 0x3FFF; /* main volume */
    SPU(0x1A2) = 0xFFFE;              /* the echo writes behind everything else */
    load_wave(ENGINE, engine);
    load_wave(BEEP, bell);
    play(ENGINE, ENGINE, 0x100, 0x1000, 0x5FC080FF);
}

void sound_engine(int speed) { VOICE(ENGINE, PITCH) = (u16)(0x0C0 + speed); }

void sound_beep(void) { play(BEEP, BEEP, 0x1800, 0x2000, 0x5FC58AFF); }

void sound_engine_volume(int on) {
    VOICE(ENGINE, VOLUME_LEFT) = VOICE(ENGINE, VOLUME_RIGHT) = on ? 0x1000 : 0;
}

void sound_note(int voice, int pitch, int volume) { play(voice, BEEP, pitch, volume, 0x1FC980FF); }
void sound_release(int voice) { SPU(SPU_KEY_OFF + voice / 16 * 2) = (u16)(1 << voice % 16); }

void sound_read_back(u32 address, u32* target, int words) {
    SPU(SPU_TRANSFER_ADDRESS) = (u16)(address / 8);
    SPU(SPU_CONTROL) |= 0x30;
    DPCR |= 0x80000;
    DMA_ADDRESS(4) = (u32)target & 0xFFFFFF;
    DMA_BLOCKS(4) = (u32)words / 16 << 16 | 16;
    DMA_CONTROL(4) = 0x01000200;
    while (DMA_CONTROL(4) & DMA_BUSY) {
    }
    SPU(SPU_CONTROL) &= ~0x30;
}
