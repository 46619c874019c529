#include "processor/hook_registry.h"

#include "board/guest_memory.h"

#include <algorithm>
#include <map>

// Made by the first who registers: that may come before any other object of the program.
static std::map<std::string, HookRegistryEntry>& registry() {
    static std::map<std::string, HookRegistryEntry> entries;
    return entries;
}

static bool valid_key(const char* key) {
    const std::string text = key ? key : "";
    const auto allowed = [](char c) {
        return (c >= 'a' && c <= 'z') || (c >= '0' && c <= '9') || c == '-' || c == '.' || c == '_';
    };
    return !text.empty() && text.size() <= 96 && std::ranges::all_of(text, allowed) && text.front() != '.' &&
           text.back() != '.';
}

// A key has one hook at most at each place, whatever segment names it.
template <typename Hook> static int add_once(std::vector<Hook>& hooks, const Hook& hook) {
    const auto same_place = [&](const Hook& other) { return !((other.address ^ hook.address) & 0x1FFFFFFF); };
    if (std::ranges::any_of(hooks, same_place)) return 0;
    hooks.push_back(hook);
    return 1;
}

HookRegistryEntry& mod_registry_entry(const std::string& key) { return registry()[key]; }

const HookRegistryEntry* mod_registry_find(const std::string& key) {
    const auto found = registry().find(key);
    return found == registry().end() ? nullptr : &found->second;
}

bool mod_registry_usable(const std::string& key) {
    const HookRegistryEntry* const entry = mod_registry_find(key);
    return entry && (entry->resolver || entry->frame_callback || !entry->functions.empty() ||
                     !entry->replacements.empty() || !entry->instructions.empty());
}

int mod_register_resolver(const char* key, void (*resolver)()) {
    if (!resolver || !valid_key(key) || mod_registry_entry(key).resolver) return 0;
    mod_registry_entry(key).resolver = resolver;
    return 1;
}

int mod_register_function_hook(const char* key, u32 guest_address, int (*hook)(CpuContext* ctx, u32 pc)) {
    if (!guest_address || !hook || !valid_key(key)) return 0;
    return add_once(mod_registry_entry(key).functions, {guest_address, nullptr, hook});
}

int mod_register_instruction_hook(const char* key, u32 guest_address, u32 expected_word,
                                  void (*callback)(CpuContext* ctx, u32 pc)) {
    const u32 physical = guest_address & 0x1FFFFFFF;
    const bool in_ram = guest_address % 4 == 0 && guest_address < 0xC0000000 && physical < RAM_BYTES_MAX;
    if (!in_ram || !callback || !valid_key(key)) return 0;
    return add_once(mod_registry_entry(key).instructions, {physical, expected_word, callback});
}
