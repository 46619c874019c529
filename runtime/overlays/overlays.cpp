#include "overlays/overlays.h"

void setup_overlay_autocompile(const GameConfig&, u32, const char*) {}
void overlay_capture_frame_tick() {}
void overlay_autocompile_poll() {}
void overlay_shutdown() {}
