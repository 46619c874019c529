/* The race: the player's car and its rivals on the course, moved by one step a picture. */
#ifndef RACE_H
#define RACE_H

#include "vectors.h"

#define LAPS 3
#define CARS 4
#define STEPS_A_SECOND 30
#define TOP_SPEED 900

struct car {
    int place; /* along the course: point * 256 + part of the way to the next */
    int aside; /* from the middle of the road, right is positive */
    int speed; /* of place, a step, times 16 */
    int steer; /* -256 to 256 */
    int laps;
    int touched; /* steps since another car was in the way, counting down */
    u32 colour;
};

enum race_state { RACE_DEMO, RACE_GRID, RACE_DRIVING, RACE_FINISHED };

/* All that decides how the race goes on; its checksum tells whether two runs went the same way. */
struct race {
    u32 steps;
    u32 random;
    struct car cars[CARS]; /* the player's first */
    int state, state_steps;
    int course;
    int time, lap_steps, best_lap; /* of the player, in steps; 0 = none yet */
    int position;                  /* 1 = first; stays, as the time does, once the race is over */
};

extern struct race race;

void race_load(int course);           /* from the disc: the course and its drivers */
void race_start(int state);           /* on the course that was loaded */
void race_step(u32 buttons);          /* held ones are 1 */
int race_kerb(const struct car* car); /* 1 on the kerb, 2 beside the road */
u32 race_checksum(void);

void race_draw(void);
void race_draw_panel(void);
void race_draw_time(int x, int y, u32 colour, int steps); /* 0 = none yet */

/* What the drivers' code calls. */
void car_steer(struct car* car, int wanted); /* -256 to 256 */
void car_move(struct car* car, int throttle);
u32 race_random(void);

/* The drivers' code comes from the disc, a file for each course, all to one address. It drives every car from
 * `first` on. */
#define DRIVERS_CODE_ADDRESS 0x800C8000
typedef void drivers_code(struct race* race, int first);

#endif
