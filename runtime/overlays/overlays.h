// Native code for what the game loads while it runs: recorded as it comes, compiled in the background, loaded
// when it is ready.
#pragma once

#include "base/types.h"

struct GameConfig;

// Throws when captures could be written nowhere.
void setup_overlay_autocompile(const GameConfig& game, u32 codegen_hash, const char* program);
void overlay_capture_frame_tick();
void overlay_autocompile_poll();
void overlay_shutdown(); // stops the compiler, writes what was captured
