/* Another shape for the game's courses: a ring with five corners. */
#include "../course.h"

__attribute__((section(".start"))) void shape(const struct course_services* services, int number, int angle,
                                              int position[3]) {
    int (*const sine_of)(int) = services->sine;
    const int radius = 6000 + sine_of(5 * angle) / 4;
    position[0] = sine_of(angle) * radius >> 12;
    position[1] = sine_of(5 * angle + 512) / 32;
    position[2] = sine_of(angle + FULL_TURN / 4) * radius >> 12;
}
