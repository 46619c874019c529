// A scene may have ended while the display still shows its last picture: that stays wide until the game shows
// another one. So each part of VRAM remembers whether it holds a picture of a scene.
#pragma once

#include "base/types.h"

void note_drawing(); // onto the drawing area, by any packet
void note_scene();   // and what is drawn there reaches far beyond the screen's sides
void note_flat_pixels(int x, int y, int width, int height); // filled, copied or uploaded
void forget_drawn_scenes();

// widescreen_is_2d_screen and widescreen_extra_width tell how the game draws now, these what the display
// shows.
bool display_shows_2d();
i32 displayed_extra_width();
