// Draws the on-screen display with SDL's renderer, over the game's picture.
#pragma once

void osd_compose();
void close_osd_overlay(); // before the renderer goes
