// What surrounds the data of a sector on the disc: sync mark, address, and the codes that detect (EDC) and
// correct (ECC) reading errors.
#pragma once

#include "base/types.h"

// A Mode 2 sector of 2352 bytes holds its subheader (8 bytes, two equal halves) and data from byte 16 on.
// This adds everything else; bit 5 of the submode tells form 2, which has no ECC.
void complete_mode2_sector(u8* sector, u32 lba);
