/* COURSE.BIN: loaded from the disc to 0x800C0000 while the game runs, and called there. */
#include "course.h"

__attribute__((section(".start"))) void shape(const struct course_services* services, int number, int angle,
                                              int position[3]) {
    int (*const sine_of)(int) = services->sine;
    int radius, height;
    if (number == 0) { /* along the coast: long bends, gentle slopes */
        radius = 6000 + sine_of(3 * angle) * 3 / 10 + sine_of(2 * angle + 700) / 5;
        height = sine_of(2 * angle + 300) / 12 + sine_of(5 * angle) / 40;
    } else { /* in the hills */
        radius = 5800 + sine_of(2 * angle) / 4 + sine_of(5 * angle + 900) / 9;
        height = sine_of(3 * angle + 100) / 9 + sine_of(7 * angle) / 40;
    }
    position[0] = sine_of(angle) * radius >> 12;
    position[1] = height;
    position[2] = sine_of(angle + FULL_TURN / 4) * radius >> 12;
}
