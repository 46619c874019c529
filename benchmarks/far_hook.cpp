// With RACE_HOOK set a mod has hooks where nothing ever runs; what they cost the rest is measured.
#include "processor/hook_registry.h"
#include "processor/hooks.h"

#include <cstdlib>

__attribute__((constructor)) static void hook_nothing() {
    if (!getenv("RACE_HOOK")) return;
    constexpr u32 NOWHERE = 0x801E0000, STORE = 0xAC62000C; // sw v0, 12(v1)
    HookRegistryEntry entry;
    entry.functions = {{NOWHERE, nullptr, [](CpuContext*, u32) { return 0; }}};
    entry.instructions = {{NOWHERE, STORE, [](CpuContext*, u32) {}}};
    mod_hook_tables_add(entry, nullptr);
}
