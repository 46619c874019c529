/* Music from the disc's own audio track. While it plays, no file can be read. */
#ifndef MUSIC_H
#define MUSIC_H

#define MUSIC_LOUD 0x6000
#define MUSIC_BEHIND 0x3000 /* other sounds */
void music_start(int track, int volume);
void music_keep(void); /* now and then: begins again at the end */
void music_pause(int paused);
void music_stop(void);

#endif
