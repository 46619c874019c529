// What is known of compiled overlays, as JSON: the loaded functions, the cache's libraries, the last calls,
// and what the comparison with the interpreter has found. Each answers with the text's length; elements that
// don't fit are left out.
#pragma once

#include "base/types.h"

int native_overlay_status_json(char* buffer, int size);
int native_overlay_candidates_json(char* buffer, int size);
int native_overlay_candidates_at_json(u32 address, char* buffer, int size);
int native_overlay_index_json(u32 address, char* buffer, int size); // functions of the cache at this address
int native_overlay_divergence_regs_json(char* buffer, int size);    // of the run's first one
int native_overlay_shadow_json(char* buffer, int size);
