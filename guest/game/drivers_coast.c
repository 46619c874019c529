/* DRIVERS1.BIN: how the rivals drive along the coast: with foresight, and out of everybody's way. Loaded
 * while the game runs, to the address where the other course's drivers were. */
#include "course.h"
#include "race.h"

enum mood { CRUISING, FOLLOWING, PASSING_LEFT, PASSING_RIGHT, BRAKING, TOUCHED };

static struct driver {
    int mood, steps;
    int lane;
} drivers[CARS] = {{CRUISING, 0, -150}, {CRUISING, 0, 150}, {CRUISING, 0, -60}, {CRUISING, 0, 240}};

/* How far ahead the other car is, seen from this one; *right is how far it stands to the right. */
static int ahead_of(const struct car* car, const struct car* other, int* right) {
    const struct place here = course_place(car->place, car->aside),
                       there = course_place(other->place, other->aside);
    const int s = sine(here.heading), c = cosine(here.heading);
    GTE_SET_CONTROL(0, PAIR(c, 0));
    GTE_SET_CONTROL(1, PAIR(-s, 0));
    GTE_SET_CONTROL(2, PAIR(4096, 0));
    GTE_SET_CONTROL(3, PAIR(s, 0));
    GTE_SET_CONTROL(4, c);
    GTE_SET_CONTROL(5, 0);
    GTE_SET_CONTROL(6, 0);
    GTE_SET_CONTROL(7, 0);
    GTE_SET(0, PAIR(there.x - here.x, there.y - here.y));
    GTE_SET(1, there.z - here.z);
    GTE_COMMAND(GTE_ROTATE);
    *right = (int)GTE_GET(25);
    return (int)GTE_GET(27);
}

static enum mood mood_of(const struct race* race, const struct car* car) {
    if (car->touched) return TOUCHED;
    if (abs(course[((car->place >> 8) + 3) % COURSE_POINTS].bend) > 70 && car->speed > 740) return BRAKING;
    for (int i = 0; i < CARS; i++) {
        const struct car* other = &race->cars[i];
        int right;
        const int distance = other == car ? 0 : ahead_of(car, other, &right);
        if (distance <= 0 || distance > 900 || abs(right) > 220 || other->speed > car->speed + 40) continue;
        return distance > 600 ? FOLLOWING : other->aside > 0 ? PASSING_LEFT : PASSING_RIGHT;
    }
    return CRUISING;
}

static void drive(struct race* race, struct car* car, struct driver* driver, int pace) {
    const int mood = (int)mood_of(race, car);
    driver->steps = mood == driver->mood ? driver->steps + 1 : 0;
    driver->mood = mood;
    int lane = driver->lane, throttle = car->speed < pace ? 9 : 0;
    switch (mood) {
    case FOLLOWING: throttle = 2; break;
    case PASSING_LEFT: lane = -260; break;
    case PASSING_RIGHT: lane = 260; break;
    case BRAKING: throttle = -12; break;
    case TOUCHED: lane = car->aside, throttle = 10; break; /* away from whoever it was */
    default: lane += (int)(race_random() >> 27) - 16; break;
    }
    const int bend = course[((car->place >> 8) + 1) % COURSE_POINTS].bend;
    car_steer(car, (lane - car->aside) * 2 + bend * 3 * car->speed / TOP_SPEED);
    car_move(car, throttle);
}

__attribute__((section(".start"))) void drive_rivals(struct race* race, int first) {
    for (int i = first; i < CARS; i++) drive(race, &race->cars[i], &drivers[i], 880 - 14 * i);
}
