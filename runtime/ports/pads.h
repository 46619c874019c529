// What the host puts into the two controller ports (buttons, sticks, light-gun aim) and reads back (rumble).
// Button words are active low; stick bytes run 0 to 255 with 0x80 as centre. Ports above 1 don't exist.
#pragma once

#include "base/types.h"

void pad_set_buttons(u32 port, u16 buttons);
void pad_set_sticks(u32 port, u8 lx, u8 ly, u8 rx, u8 ry);
void pad_set_analog_mode(u32 port, int analog, u8 lx, u8 ly, u8 rx, u8 ry);
void pad_request_analog_mode(u32 port, int analog); // the ANALOG button; taken at the next transfer
void pad_set_analog_capable(u32 port, int capable);
void pad_set_connected(u32 port, int connected);
void pad_set_light_gun(u32 port, int light_gun);
void pad_set_light_gun_position(u32 port, u16 x, u16 y);
void pad_set_fixed_mode(int fixed);
void pad_reset_ports();

void pad_get_rumble(u32 port, u8* small, u8* large);
u16 pad_get_buttons(u32 port);
int pad_is_connected(u32 port);
int pad_get_analog_mode(u32 port);
int pad_get_wanted_analog_mode(u32 port);  // after the next transfer
void pad_get_sticks(u32 port, u8* sticks); // LX, LY, RX, RY
int pad_is_light_gun(u32 port);
