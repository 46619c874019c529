#include "frontend/widescreen_setup.h"

void hand_over_widescreen(const GameConfig&) {}
