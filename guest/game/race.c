/* Moves the cars: throttle, brake and steering against the pull of the bends, the kerb, the grass beside the
 * road and each other. */
#include "race.h"

#include "course.h"
#include "pads.h"
#include "sound.h"

#define CAR_LENGTH 290 /* along the course */
#define CAR_WIDTH 190
#define GRID_STEPS (3 * STEPS_A_SECOND + STEPS_A_SECOND / 2)

struct race race;
static drivers_code* drive_rivals;

u32 race_checksum(void) {
    const u8* byte = (const u8*)&race;
    u32 sum = 2166136261u;
    for (u32 i = 0; i < sizeof race; i++) sum = (sum ^ byte[i]) * 16777619u;
    return sum;
}

u32 race_random(void) { return race.random = race.random * 1103515245 + 12345; }

void race_load(int number) {
    static const char* const files[COURSES] = {"cdrom:\\DRIVERS1.BIN;1", "cdrom:\\DRIVERS2.BIN;1"};
    course_build(number);
    race.course = number;
    const int file = open(files[number], OPEN_READ);
    const int bytes = file < 0 ? 0 : read(file, (void*)DRIVERS_CODE_ADDRESS, 4096);
    if (file >= 0) close(file);
    FlushCache();
    drive_rivals = bytes > 0 ? (drivers_code*)DRIVERS_CODE_ADDRESS : 0;
}

/* The player starts last. The line lies ahead, which begins the first lap. */
void race_start(int state) {
    static const u32 colours[CARS] = {0x2030D0, 0xC09020, 0x30A050, 0xB040A0};
    const int number = race.course;
    memset(&race, 0, sizeof race);
    race.random = 0x1234567;
    race.course = number;
    race.state = state;
    race.position = CARS;
    for (int i = 0; i < CARS; i++) {
        struct car* car = &race.cars[i];
        car->place = LAP - 1000 + (i ? 240 * (CARS - i) : 0);
        car->aside = i & 1 ? 170 : -170;
        car->laps = -1;
        car->colour = colours[i];
    }
}

static int limited(int value, int limit) { return value < -limit ? -limit : value > limit ? limit : value; }

static const struct course_point* point_of(const struct car* car) { return &course[car->place >> 8]; }

int race_kerb(const struct car* car) {
    const int beside = abs(car->aside) + CAR_WIDTH / 4;
    return beside > ROAD_HALF_WIDTH + KERB_WIDTH ? 2 : beside > ROAD_HALF_WIDTH;
}

void car_steer(struct car* car, int wanted) { car->steer += limited(limited(wanted, 256) - car->steer, 40); }

void car_move(struct car* car, int throttle) {
    const int top = race_kerb(car) == 2 ? TOP_SPEED / 3 : TOP_SPEED;
    car->speed += throttle - car->speed / 128;
    if (car->speed > top) car->speed -= (car->speed - top) / 8 + 1;
    if (car->speed < 0) car->speed = 0;

    const int drift = point_of(car)->bend * car->speed / 1024;
    car->aside = limited(car->aside + car->steer * car->speed / 9000 - drift * car->speed / 1900, 900);
    car->place += car->speed / 16;
    if (car->place >= LAP) {
        car->place -= LAP;
        car->laps++;
    }
    if (car->touched) car->touched--;
}

/* Who lets go of the wheel is carried round gentle bends; sharp ones have to be steered, or taken slowly. */
static void drive_player(u32 buttons) {
    struct car* car = &race.cars[0];
    const int follow = limited(point_of(car)->bend * 4, 170);
    const int wanted = buttons & BUTTON_LEFT ? -256 : buttons & BUTTON_RIGHT ? 256 : follow;
    car_steer(car, wanted);
    car_move(car, buttons & BUTTON_CROSS ? 10 : buttons & BUTTON_SQUARE ? -20 : -2);
}

/* Contact */

static int distance_to(const struct car* from, const struct car* to) {
    const int distance = (to->place - from->place) & (LAP - 1);
    return distance < LAP / 2 ? distance : distance - LAP;
}

/* Side by side the cars push each other away; from behind the faster one gives its speed to the other. */
static void touch(struct car* a, struct car* b) {
    const int distance = distance_to(a, b), between = b->aside - a->aside;
    if (abs(distance) >= CAR_LENGTH || abs(between) >= CAR_WIDTH) return;
    const int from_behind = abs(distance) > CAR_LENGTH * 2 / 3;
    if (from_behind) {
        struct car *behind = distance > 0 ? a : b, *front = distance > 0 ? b : a;
        if (behind->speed > front->speed) {
            const int speed = behind->speed;
            behind->speed = front->speed * 7 / 8;
            front->speed = speed;
        }
    } else {
        const int push = (CAR_WIDTH - abs(between)) / 2 + 4;
        a->aside = limited(a->aside + (between > 0 ? -push : push), 900);
        b->aside = limited(b->aside + (between > 0 ? push : -push), 900);
    }
    const int player = a == &race.cars[0] && race.state != RACE_DEMO;
    if (player && !a->touched) sound_bump();
    a->touched = b->touched = 8;
}

/* Counting */

static int progress_of(const struct car* car) { return car->laps * LAP + car->place; }

static void find_position(void) {
    race.position = 1;
    for (int i = 1; i < CARS; i++) race.position += progress_of(&race.cars[i]) > progress_of(&race.cars[0]);
}

static void count_lap(int laps_before) {
    const int laps = race.cars[0].laps;
    race.lap_steps++;
    if (laps == laps_before || laps == 0) return;
    if (!race.best_lap || race.lap_steps < race.best_lap) race.best_lap = race.lap_steps;
    race.lap_steps = 0;
    if (race.state == RACE_DRIVING) sound_beep(laps == LAPS ? 0x2000 : 0x1800);
}

static void change_state(void) {
    race.state_steps++;
    if (race.state == RACE_GRID) {
        if (race.state_steps % STEPS_A_SECOND == STEPS_A_SECOND / 2)
            sound_beep(race.state_steps == GRID_STEPS ? 0x1800 : 0x0C00);
        if (race.state_steps < GRID_STEPS) return;
    } else if (race.state != RACE_DRIVING || race.cars[0].laps < LAPS) {
        return;
    }
    race.state++;
    race.state_steps = 0;
}

/* Five gears: the revolutions fall at each change. */
static void sound_player(u32 buttons) {
    const struct car* car = &race.cars[0];
    const int gear = car->speed / 190, within = car->speed % 190;
    const int revving = race.state == RACE_GRID && buttons & BUTTON_CROSS ? 1800 : 0;
    sound_engine(gear ? 1700 + 180 * gear + within * 8 : 500 + within * 14 + revving,
                 (buttons & BUTTON_CROSS) != 0);
}

static void shake_pad(void) {
    const struct car* car = &race.cars[0];
    const int drives = race.state == RACE_DRIVING && car->speed > 60;
    const int kerb = race_kerb(car), rough = car->touched ? 220 : kerb == 2 ? 90 : 0;
    player_rumble(drives && kerb == 1, drives ? rough : 0);
}

/* Stands where the runtime counts the calls of a game's function for each frame. */
__attribute__((section(".placed"))) void race_step(u32 buttons) {
    const int laps_before = race.cars[0].laps;
    race.steps++;
    change_state();
    if (race.state != RACE_GRID && drive_rivals) {
        const int self_driving = race.state != RACE_DRIVING;
        if (!self_driving) drive_player(buttons);
        drive_rivals(&race, !self_driving);
        for (int a = 0; a < CARS; a++)
            for (int b = a + 1; b < CARS; b++) touch(&race.cars[a], &race.cars[b]);
        if (race.state != RACE_FINISHED) {
            race.time++;
            count_lap(laps_before);
            find_position();
        }
    }
    sound_player(buttons);
    shake_pad();
}
