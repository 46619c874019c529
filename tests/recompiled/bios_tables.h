// The dispatch table of the built-in BIOS module, which its generated file keeps to itself.
#pragma once

#include "recompiled/generated_module.h"

C_LINKAGE_BEGIN

u32 bios_entry_count(void);
u32 bios_entry_address(u32 index);        // where its code runs
GeneratedFunction* bios_function(u32 pc); // null = the module has no entry there

C_LINKAGE_END
