/* The game's own sounds: short looping waves on a few voices. Music comes from the disc (music.h). */
#ifndef SOUND_H
#define SOUND_H

#include "hardware.h"

#define SPU(offset) REGISTER16(0x1F801C00 + (offset))
#define SPU_CD_VOLUME 0x1B0 /* left, then right */

void sound_make_waves(void); /* before sound_start */
void sound_start(void);

/* The engine's revolutions in 4096ths of full speed, and whether it pulls. */
void sound_engine(int revolutions, int pulls);
void sound_engine_off(void);
void sound_beep(int pitch); /* 0x1000 is the wave's own */
void sound_bump(void);

/* A sine of 1000 Hz, until it is switched off. */
void sound_tone(int on);

/* A note of the beep's wave on any voice, until it is released. */
void sound_note(int voice, int pitch, int volume);
void sound_release(int voice);
int sound_level(int voice); /* of the envelope, up to 0x7FFF */

/* Words of sound RAM, by DMA. */
void sound_read_back(u32 address, u32* target, int words);

#endif
