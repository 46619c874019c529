// One JSON file with the machine's state, written when a run dies. Callable from a crash signal.
#pragma once

#include "base/types.h"

C_LINKAGE_BEGIN

void write_freeze_dump(const char* reason);
int freeze_dump_name(char* buffer, int size, const char* backend, i64 epoch, u32 sequence);
void freeze_dump_set_backend(const char* name);

C_LINKAGE_END
