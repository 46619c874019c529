// How much memory the program used over the run: a sample every 128th frame, shown by the last-run report.
#pragma once

#include "base/types.h"

C_LINKAGE_BEGIN

void memory_sample_tick(void); // once per frame; samples when frame_number says so

// The newest samples, oldest first; returns the text's length. The buffer holds at least 128 bytes.
int mem_samples_json(char* buffer, int size);

C_LINKAGE_END
