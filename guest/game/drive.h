/* The disc drive without the BIOS, for music and movies: while the game has it, no file can be read. */
#ifndef DRIVE_H
#define DRIVE_H

#include "bios_calls.h"

enum drive_answer {
    DRIVE_SECTOR = 1,
    DRIVE_COMPLETE = 2,
    DRIVE_ACKNOWLEDGED = 3,
    DRIVE_END = 4,
    DRIVE_ERROR = 5
};

void drive_take(void);
void drive_command(u8 code, int count, const u8* parameters); /* and waits for the first answer */
int drive_answer(void);                                       /* 0 = none */
void drive_forget_answer(void);
void drive_give_back(void); /* stops it first */

#endif
