/* The race: the player's car and a rival on the course, moved by one step a picture. */
#ifndef RACE_H
#define RACE_H

#include "vectors.h"

#define LAPS 3

struct car {
    int place; /* along the course: point * 256 + part of the way to the next */
    int aside; /* from the middle of the road, right is positive */
    int speed; /* of place, a step, times 16 */
    int steer; /* -256 to 256 */
    int laps;
    u32 colour;
};

/* All that decides how the race goes on; its checksum tells whether two runs went the same way. */
struct race {
    u32 steps;
    u32 random;
    struct car player, rival;
    int lap_steps, best_lap;
    int demo; /* the game drives until a button is pressed */
};

extern struct race race;

void race_start(void);
void race_step(u32 buttons); /* pressed ones are 1 */
void race_draw(void);
u32 race_checksum(void);

/* As the pad sends them. */
enum {
    PAD_SELECT = 1 << 0,
    PAD_START = 1 << 3,
    PAD_UP = 1 << 4,
    PAD_RIGHT = 1 << 5,
    PAD_DOWN = 1 << 6,
    PAD_LEFT = 1 << 7,
    PAD_TRIANGLE = 1 << 12,
    PAD_CIRCLE = 1 << 13,
    PAD_CROSS = 1 << 14,
    PAD_SQUARE = 1 << 15
};

#endif
