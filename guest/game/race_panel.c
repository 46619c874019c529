/* What stands in front of the race: place, lap, time and speed, in the table's nearest slot, where nothing
 * else is. Fewer than 32 pieces, so that they are told apart from a screen full of writing. */
#include "letters.h"
#include "race.h"

static const u32 white = RGB(128, 128, 128), yellow = RGB(128, 120, 20);

void race_draw_time(int x, int y, u32 colour, int steps) {
    const int hundredths = steps * 100 / STEPS_A_SECOND;
    if (steps)
        draw_text(x, y, colour, "%d:%02d.%02d", hundredths / 6000, hundredths / 100 % 60, hundredths % 100);
    else
        draw_text(x, y, colour, "-:--.--");
}

void race_draw_panel(void) {
    const struct car* car = &race.cars[0];
    const int lap = car->laps < 0 ? 1 : car->laps >= LAPS ? LAPS : car->laps + 1;
    draw_text(12, 10, yellow, "POS");
    draw_text(40, 10, white, "%d/%d", race.position, CARS);
    draw_text(12, 20, yellow, "LAP");
    draw_text(40, 20, white, "%d/%d", lap, LAPS);
    draw_glass(0, 8, 7, 60, 24, RGB(0, 0, 30));

    race_draw_time(252, 10, white, race.lap_steps);
    draw_glass(0, 248, 7, 64, 14, RGB(0, 0, 30));

    if (race.state == RACE_GRID) return; /* the buttons are named there */
    draw_text(252, 216, white, "%d", car->speed / 4);
    draw_text(280, 216, yellow, "KM/H");
    draw_rectangle(0, 252, 226, car->speed / 16, 4, RGB(255, 160, 40));
    draw_glass(0, 248, 213, 68, 20, RGB(0, 0, 30));
}
