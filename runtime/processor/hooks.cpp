#include "processor/hooks.h"

i32 mod_function_hooks_active;
i32 mod_instruction_hooks_active;
i32 mod_replacement_hooks_active;
i32 mod_function_hook_running;
int mod_dispatch_function_hook(CpuContext*, u32) { return 0; }
int mod_dispatch_function_replacement(CpuContext*, u32) { return 0; }
void mod_dispatch_instruction_hook(CpuContext*, u32, u32) {}

void (*function_entry_watcher)(CpuContext* ctx, u32 pc);
void (*game_started)(CpuContext* ctx);
