/* Test scenes: each exercises one part of the console and ends in a checksum, on the screen and in memory. */
#ifndef SCENES_H
#define SCENES_H

#include "bios_calls.h"

/* Outside programs write a scene's number plus 1 into `request`; the game answers in the rest. */
struct scene_status {
    u32 request;
    u32 finished; /* how many scenes have ended */
    u32 scene;
    u32 checksum;
};
extern struct scene_status scene_status;

int scene_count(void);
void scene_run(int number);

/* The scenes, each in the file of its subject. */
u32 scene_compute(void);
u32 scene_picture(void);
u32 scene_disc(void);
u32 scene_cards(void);
u32 scene_sound(void);
u32 scene_movie(void);

static inline u32 checksum_add(u32 sum, u32 value) { return (sum ^ value) * 16777619u; }
#define CHECKSUM_START 2166136261u

#endif
