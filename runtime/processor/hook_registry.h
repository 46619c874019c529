// Code of this program that mods switch on. Each piece stands under a key and registers itself before
// main runs; it does nothing until the player's mods name its key, which enters its hooks into the
// tables of hooks.h.
#pragma once

#include "board/cpu_context.h"

#include <string>
#include <vector>

// Each answers 1, or 0 for what it refuses: a key that is none (a-z 0-9 - . _ only, at most 96 letters, no
// dot at its ends), a second resolver, a second hook of this key at the same place.
int mod_register_resolver(const char* key, void (*resolver)()); // runs when a mod switches the key on
// `hook` runs when the function is called; nonzero = it has done the function's work.
int mod_register_function_hook(const char* key, u32 guest_address, int (*hook)(CpuContext* ctx, u32 pc));
// `callback` runs before the instruction, as long as that is `expected_word`. It may change registers, not
// where the code goes on; and where the instruction belongs to a loop that waits, it may only look at memory.
int mod_register_instruction_hook(const char* key, u32 guest_address, u32 expected_word,
                                  void (*callback)(CpuContext* ctx, u32 pc));

struct FunctionEntryHook {
    u32 address;
    void (*before)(CpuContext* ctx, u32 pc); // sets mod_hook_handled when nothing else is to run; may be null
    int (*hook)(CpuContext* ctx, u32 pc);
};
struct FunctionReplacementHook {
    u32 address;
    void (*replacement)(CpuContext* ctx, u32 pc);
};
struct InstructionSiteHook {
    u32 address; // physical
    u32 word;
    void (*callback)(CpuContext* ctx, u32 pc);
};

struct HookRegistryEntry {
    void (*resolver)() = nullptr;
    void (*frame_callback)() = nullptr; // once a frame
    std::vector<FunctionEntryHook> functions;
    std::vector<FunctionReplacementHook> replacements;
    std::vector<InstructionSiteHook> instructions;
};
HookRegistryEntry& mod_registry_entry(const std::string& key); // made when it isn't there
const HookRegistryEntry* mod_registry_find(const std::string& key);
bool mod_registry_usable(const std::string& key); // somebody has registered anything under it
