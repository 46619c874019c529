// Switches the layer of compiled overlays on: reads its environment and looks through the cache of libraries.
#pragma once

#include "base/types.h"

void native_runtime_init(const char* cache_root, const char* game, u32 config_hash);
