// The menu of the save slots as the player sees it: each slot's picture and time.
#pragma once

#include "base/types.h"

void savestate_menu_set(bool open, i32 slot);
float savestate_menu_render(const u32** pixels, i32* width, i32* height); // an OsdMenuPicture
