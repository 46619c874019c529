// Where other parts of the program step in while guest code runs: mods at functions and instructions, and
// whoever waits for the game to begin.
#pragma once

#include "board/cpu_context.h"

C_LINKAGE_BEGIN

// Hooks of the mods that are switched on. Each count is 0 where nobody needs to be asked.
extern i32 mod_function_hooks_active;
extern i32 mod_instruction_hooks_active;
extern i32 mod_replacement_hooks_active;
extern i32 mod_function_hook_running; // so many, one within the other

// For a function that is called, before anything of it runs. 1 = a hook has done its work, resume_pc = ra.
// Compiled code asks by itself, the dispatchers ask for what they interpret.
int mod_dispatch_function_hook(CpuContext* ctx, u32 pc);
int mod_dispatch_function_replacement(CpuContext* ctx, u32 pc);
// Before the instruction `word` at `pc` runs.
void mod_dispatch_instruction_hook(CpuContext* ctx, u32 pc, u32 word);

// Called with every dispatched function; null = nobody watches.
extern void (*function_entry_watcher)(CpuContext* ctx, u32 pc);
// Called once, when the game's own code is about to start at `pc`; null = nobody waits.
extern void (*game_started)(CpuContext* ctx, u32 pc);
// A loaded state stands in memory, and the game is about to go on with it.
void tell_state_loaded(void);

C_LINKAGE_END

#ifdef __cplusplus
struct HookRegistryEntry;
struct ModPlanActiveFeature; // mods/packages/plan.h

// Whose code is running. `ctx` is set for function hooks only.
struct ModCurrentFeature {
    const ModPlanActiveFeature* feature;
    CpuContext* ctx;
};
extern ModCurrentFeature mod_current_feature;
extern u8 mod_hook_handled;

// Names the feature for as long as its code runs.
class ModFeatureScope {
  public:
    explicit ModFeatureScope(const ModPlanActiveFeature* feature, CpuContext* ctx = nullptr);
    ~ModFeatureScope();
    ModFeatureScope(const ModFeatureScope&) = delete;

  private:
    ModCurrentFeature outer;
    u8 outer_handled;
};

void mod_hook_tables_clear();
// Hooks at one place run in the order in which they came here.
void mod_hook_tables_add(const HookRegistryEntry& entry, const ModPlanActiveFeature* owner);
// Whether a hook waits for this instruction anywhere.
bool mod_hook_expects(u32 word);

// Several may watch the functions: each is called, in the order in which they began.
using FunctionEntryWatcher = void(CpuContext* ctx, u32 pc);
void watch_function_entries(FunctionEntryWatcher* watcher);
void unwatch_function_entries(FunctionEntryWatcher* watcher);

using StateLoadWatcher = void();
void watch_state_loads(StateLoadWatcher* watcher);
void unwatch_state_loads(StateLoadWatcher* watcher);
#endif
