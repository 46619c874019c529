// What bios_tables.c opens up of a module.
#pragma once

#include "processor/recompiled/generated_module.h"

C_LINKAGE_BEGIN

u32 bios_entry_count(void);
u32 bios_entry_address(u32 index);        // where its code runs
GeneratedFunction* bios_function(u32 pc); // null = the module has no entry there
void bios_forget_cycles(void);            // after a run that was cut off

C_LINKAGE_END
