/* What is plugged into the two controller ports, asked once a picture, and the motors of pads that have them.
 */
#ifndef PADS_H
#define PADS_H

#include "bios_calls.h"

enum pad_kind { PAD_NONE = 0, PAD_DIGITAL = 0x41, PAD_ANALOG = 0x73, PAD_GUN = 0x63 };

struct pad {
    u8 kind;                             /* as it names itself */
    u16 buttons;                         /* held ones are 1 */
    u16 pressed;                         /* since the last picture */
    u8 right_x, right_y, left_x, left_y; /* 128 in the middle */
    u16 aim_x, aim_y; /* of a light gun: clocks after the line's start, line; 1 and 10 mean nothing seen */
    u8 small_motor, large_motor; /* set by the game: off or on, 0 to 255 */
};
extern struct pad pads[2];

/* This is a game for one, who plays with whatever is plugged in, on either port. */
struct player {
    u16 buttons, pressed;
    u8 unplugged; /* a pad was there at the last picture and has gone */
};
extern struct player player;
void player_rumble(int small, int large);

void pads_read(void);

enum {
    BUTTON_SELECT = 1 << 0,
    BUTTON_L3 = 1 << 1,
    BUTTON_R3 = 1 << 2,
    BUTTON_START = 1 << 3,
    BUTTON_UP = 1 << 4,
    BUTTON_RIGHT = 1 << 5,
    BUTTON_DOWN = 1 << 6,
    BUTTON_LEFT = 1 << 7,
    BUTTON_L2 = 1 << 8,
    BUTTON_R2 = 1 << 9,
    BUTTON_L1 = 1 << 10,
    BUTTON_R1 = 1 << 11,
    BUTTON_TRIANGLE = 1 << 12,
    BUTTON_CIRCLE = 1 << 13,
    BUTTON_CROSS = 1 << 14,
    BUTTON_SQUARE = 1 << 15
};

#endif
