#pragma once

#include "board/cpu_context.h"

// psx_cps_exit_trace.json in the working folder: where the guest stood, its stack, and the functions
// it entered last.
void write_exit_trace(const CpuContext& ctx);
