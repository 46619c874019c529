// The last step of a frame: the game's picture goes into the window, with what the program draws over it.
#pragma once

#include "base/types.h"

bool sw_presenter_ensure(); // makes what is missing of renderer and texture; false after a message
void close_software_presenter();

bool present_frame(); // whether something was shown
bool show_black();
// While a menu holds the guest: the last picture again, under the menu as it looks now.
void modal_menu_redraw();
void follow_display_aspect(); // the selected aspect has changed

// Where a point of the window lies in the game's picture, as fractions of it; false when outside.
bool window_to_display(float window_x, float window_y, float* x, float* y);
