// The sound processor's register port.
#pragma once

#include "core/types.h"

C_LINKAGE_BEGIN

u32 spu_control(void); // 0x1F801DAA as last written; bit 6 runs the sample clock
u32 spu_read(u32 address);
void spu_write(u32 address, u32 value);

C_LINKAGE_END
