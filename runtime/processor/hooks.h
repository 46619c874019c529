// Where other parts of the program step in while guest code runs: mods at functions and instructions, and
// whoever waits for the game to begin.
#pragma once

#include "board/cpu_context.h"

C_LINKAGE_BEGIN

extern i32 mod_function_hooks_active;
extern i32 mod_instruction_hooks_active;
extern i32 mod_replacement_hooks_active;
extern i32 mod_function_hook_running;
int mod_dispatch_function_hook(CpuContext* ctx, u32 pc); // 1 = handled, resume_pc = ra
int mod_dispatch_function_replacement(CpuContext* ctx, u32 pc);
void mod_dispatch_instruction_hook(CpuContext* ctx, u32 pc, u32 word);

// Called with every dispatched function; null = nobody watches.
extern void (*function_entry_watcher)(CpuContext* ctx, u32 pc);
// Called once, when the game's own code is about to start; null = nobody waits.
extern void (*game_started)(CpuContext* ctx);

C_LINKAGE_END
