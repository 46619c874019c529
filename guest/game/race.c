/* Moves the cars: throttle, brake and steering against the pull of the bends and the grass beside the road.
 */
#include "race.h"

#include "course.h"
#include "sound.h"

#define TOP_SPEED 900
#define LAP (COURSE_POINTS * 256)

struct race race;

u32 race_checksum(void) {
    const u8* byte = (const u8*)&race;
    u32 sum = 2166136261u;
    for (u32 i = 0; i < sizeof race; i++) sum = (sum ^ byte[i]) * 16777619u;
    return sum;
}

void race_start(void) {
    memset(&race, 0, sizeof race);
    race.random = 0x1234567;
    race.player.colour = 0x2030D0;
    race.player.aside = -150;
    race.rival.colour = 0xC09020;
    race.rival.aside = 150;
    race.rival.place = 400;
    race.demo = 1;
}

static int limited(int value, int limit) { return value < -limit ? -limit : value > limit ? limit : value; }

static const struct course_point* point_of(const struct car* car) { return &course[car->place >> 8]; }

static void turn_wheel(struct car* car, int wanted) { car->steer += limited(wanted - car->steer, 32); }

static void move(struct car* car, int throttle) {
    const int off_road = abs(car->aside) > ROAD_HALF_WIDTH;
    const int top = off_road ? TOP_SPEED / 3 : TOP_SPEED;
    car->speed += throttle - car->speed / 128;
    if (car->speed > top) car->speed -= (car->speed - top) / 8 + 1;
    if (car->speed < 0) car->speed = 0;

    const int drift = point_of(car)->bend * car->speed / 1024;
    car->aside = limited(car->aside + car->steer * car->speed / 12000 - drift * car->speed / 2048, 900);
    car->place += car->speed / 16;
    if (car->place >= LAP) {
        car->place -= LAP;
        car->laps++;
    }
}

/* Looks a few points ahead and steers against the bend, toward its own side of the road. */
static void drive(struct car* car, int own_side, int pace) {
    const int bend = course[((car->place >> 8) + 2) % COURSE_POINTS].bend;
    race.random = race.random * 1103515245 + 12345;
    const int wobble = (int)(race.random >> 24) % 16;
    turn_wheel(car, limited((own_side - car->aside + wobble) * 2 + bend * 3, 256));
    move(car, abs(bend) > 150 && car->speed > pace / 2 ? -6 : car->speed < pace ? 8 : 0);
}

static void drive_player(u32 buttons) {
    const int wanted = buttons & PAD_LEFT ? -256 : buttons & PAD_RIGHT ? 256 : 0;
    turn_wheel(&race.player, wanted);
    move(&race.player, buttons & PAD_CROSS ? 10 : buttons & PAD_SQUARE ? -20 : -2);
}

static void count_lap(int laps_before) {
    race.lap_steps++;
    if (race.player.laps == laps_before) return;
    if (!race.best_lap || race.lap_steps < race.best_lap) race.best_lap = race.lap_steps;
    race.lap_steps = 0;
    sound_beep();
}

/* Stands where the runtime counts the calls of a game's function for each frame. */
asm(".globl __placed_offset\n__placed_offset = 0xA954");
__attribute__((section(".placed"))) void race_step(u32 buttons) {
    const int laps_before = race.player.laps;
    race.steps++;
    if (race.demo && buttons & (PAD_START | PAD_CROSS)) {
        race_start();
        race.demo = 0;
    }
    if (race.demo) {
        drive(&race.player, -150, 800);
    } else {
        drive_player(buttons);
    }
    drive(&race.rival, 150, 760);
    count_lap(laps_before);
    sound_engine(race.player.speed);
}
