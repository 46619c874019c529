// The part of RAM around the guest's stack pointer in which nobody needs to hear of stores, as one stretch:
// compiled functions look once for all that they keep there.
#pragma once

#include "base/types.h"

C_LINKAGE_BEGIN

enum { STACK_ROW_BYTES = 512 }; // at most, from the place that was looked at

extern u32 quiet_stack;       // guest address
extern u32 quiet_stack_words; // where a row may begin; 0 = not known
extern u8* quiet_stack_place; // its memory

// Looks for it around an address, if that lies outside.
void find_quiet_stack(u32 address);

// For whoever begins to watch some memory.
static inline void forget_quiet_stack(void) { quiet_stack_words = 0; }

C_LINKAGE_END
