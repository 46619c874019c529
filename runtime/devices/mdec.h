// The movie decoder's two registers.
#pragma once

#include "core/types.h"

C_LINKAGE_BEGIN

u32 mdec_read(u32 address);
void mdec_write(u32 address, u32 value);

C_LINKAGE_END
