// The state of memories and processor when the console is switched on.
#pragma once

#include "board/cpu_context.h"

C_LINKAGE_BEGIN

// Power-on reset of the memories, then reads the ROM image. Ends the program when it can't.
void load_bios_file(const char* path);
void guest_memory_reset(void); // the reset alone

// Clears the record to the state after reset (pc 0xBFC00000, exceptions into the ROM), installs the bus
// callbacks, and lets bus, interrupt controller and reports find it.
void cpu_context_init(CpuContext* ctx);

C_LINKAGE_END
