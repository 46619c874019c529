/* DRIVERS2.BIN: how the rivals drive in the hills: by temper, which changes every few seconds. Loaded while
 * the game runs, to the address where the other course's drivers were. */
#include "course.h"
#include "race.h"

enum temper { CALM, EAGER, BLOCKING, WEAVING, TIRED, SHY, TEMPERS };

static struct driver { int temper, steps_left; } drivers[CARS];
static u32 changes; /* of temper, of all drivers */

static void change_temper(struct driver* driver) {
    driver->temper = (int)(race_random() >> 8) % TEMPERS;
    driver->steps_left = 60 + (int)(race_random() >> 26);
    changes++;
}

/* Distance from the nearest other car, as the crow flies. */
static int room_around(const struct race* race, const struct car* car) {
    const struct place here = course_place(car->place, car->aside);
    int least = 0x7FFF;
    for (int i = 0; i < CARS; i++) {
        const struct car* other = &race->cars[i];
        if (other == car) continue;
        const struct place there = course_place(other->place, other->aside);
        if (abs(there.x - here.x) > 0x1FFF || abs(there.z - here.z) > 0x1FFF) continue;
        GTE_SET(9, there.x - here.x);
        GTE_SET(10, there.y - here.y);
        GTE_SET(11, there.z - here.z);
        GTE_COMMAND(GTE_SQUARE);
        const int distance = square_root(GTE_GET(25) + GTE_GET(26) + GTE_GET(27));
        if (distance < least) least = distance;
    }
    return least;
}

static void drive(struct race* race, struct car* car, struct driver* driver) {
    const struct car* player = &race->cars[0];
    int lane = 120 * (int)(car - player) - 240, pace = 800;
    if (driver->steps_left-- <= 0) change_temper(driver);
    switch (driver->temper) {
    case EAGER: pace = 890; break;
    case BLOCKING: lane = player->aside; break;
    case WEAVING: lane = sine((int)race->steps * 50) / 16; break;
    case TIRED: pace = 740; break;
    case SHY: lane = room_around(race, car) < 600 ? (player->aside > 0 ? -300 : 300) : lane; break;
    default: break;
    }
    const int bend = course[((car->place >> 8) + 1) % COURSE_POINTS].bend;
    const int sharp = abs(course[((car->place >> 8) + 3) % COURSE_POINTS].bend) > 80;
    car_steer(car, (lane - car->aside) * 2 + bend * 3 * car->speed / TOP_SPEED);
    car_move(car, sharp && car->speed > 720 ? -14 : car->speed < pace ? 10 : 0);
}

__attribute__((section(".start"))) void drive_rivals(struct race* race, int first) {
    for (int i = first; i < CARS; i++) drive(race, &race->cars[i], &drivers[i]);
}
