/* The sounds of the race, made of one short wave each. */
#ifndef SOUND_H
#define SOUND_H

void sound_start(void);
void sound_engine(int speed);
void sound_beep(void);

#endif
