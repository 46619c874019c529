/* The sounds of the race, made of one short wave each. */
#ifndef SOUND_H
#define SOUND_H

#include "hardware.h"

#define SPU(offset) REGISTER16(0x1F801C00 + (offset))

void sound_start(void);
void sound_engine(int speed);
void sound_engine_volume(int on);
void sound_beep(void);

/* A note of the beep's wave on any voice, until it is released. */
void sound_note(int voice, int pitch, int volume);
void sound_release(int voice);

/* Words of sound RAM, by DMA. */
void sound_read_back(u32 address, u32* target, int words);

#endif
