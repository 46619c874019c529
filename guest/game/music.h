/* Music from the disc's own audio track. While it plays, no file can be read. */
#ifndef MUSIC_H
#define MUSIC_H

void music_start(int track);
void music_keep(void); /* now and then: begins again at the end */
void music_pause(int paused);
void music_stop(void);

#endif
