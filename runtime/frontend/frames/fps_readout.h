// How fast the game runs: in the window's title, on the screen and in the log, once a second while it is on.
#pragma once

void fps_readout_toggle();  // settings and PSX_FPS_TELEMETRY give the first state
void fps_readout_frame();   // once a frame
void fps_readout_restart(); // the time since its last report counts for nothing
