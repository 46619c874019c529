/* A race as the player meets it, from the loading screen to the result. */
#ifndef RACE_SCREEN_H
#define RACE_SCREEN_H

/* Returns when the player goes back to the title. */
void race_play(int course);

/* The game drives by itself, on one course after the other, until somebody presses a button. */
void race_demo(void);

extern const char* const course_names[];

#endif
