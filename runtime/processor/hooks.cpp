// Three tables, sorted by physical address, each with the feature that a hook belongs to.
#include "processor/hooks.h"

#include "base/fatal_halt.h"
#include "board/clock.h"
#include "processor/hook_registry.h"
#include "processor/interpreter.h"
#include "processor/interpreter_calls.h"
#include "processor/recompiled/code_guards.h"

#include <algorithm>
#include <vector>

i32 mod_function_hooks_active;
i32 mod_instruction_hooks_active;
i32 mod_replacement_hooks_active;
i32 mod_function_hook_running;
ModCurrentFeature mod_current_feature;
u8 mod_hook_handled;

void (*function_entry_watcher)(CpuContext* ctx, u32 pc);
void (*game_started)(CpuContext* ctx, u32 pc);

ModFeatureScope::ModFeatureScope(const ModPlanActiveFeature* feature, CpuContext* ctx)
    : outer(mod_current_feature), outer_handled(mod_hook_handled) {
    mod_current_feature = {feature, ctx};
    mod_hook_handled = 0;
}

ModFeatureScope::~ModFeatureScope() {
    mod_current_feature = outer;
    mod_hook_handled = outer_handled;
}

template <typename Hook> struct HookSlot {
    u32 address; // physical
    Hook hook;
    const ModPlanActiveFeature* owner;
};

template <typename Hook> struct HookTable {
    std::vector<HookSlot<Hook>> slots;
    i32* count;

    void clear() {
        slots.clear();
        *count = 0;
    }
    void add(const std::vector<Hook>& hooks, const ModPlanActiveFeature* owner) {
        for (const Hook& hook : hooks) {
            const u32 address = hook.address & 0x1FFFFFFF;
            const auto behind = std::ranges::upper_bound(slots, address, {}, &HookSlot<Hook>::address);
            slots.insert(behind, {address, hook, owner});
        }
        *count = (i32)slots.size();
    }
    auto at(u32 pc) const {
        return std::ranges::equal_range(slots, pc & 0x1FFFFFFF, {}, &HookSlot<Hook>::address);
    }
};

static HookTable<FunctionEntryHook> functions{{}, &mod_function_hooks_active};
static HookTable<FunctionReplacementHook> replacements{{}, &mod_replacement_hooks_active};
static HookTable<InstructionSiteHook> instructions{{}, &mod_instruction_hooks_active};

static void tables_changed() {
    std::vector<GuestHook> all;
    for (const auto& slot : functions.slots) all.push_back({slot.address, ASKS_AT_FUNCTION, 0});
    for (const auto& slot : instructions.slots)
        all.push_back({slot.address, ASKS_AT_INSTRUCTION, slot.hook.word});
    code_guards_note_hooks(all.data(), (u32)all.size());
    interp_forget_decoded();
    end_quiet_time();
}

void mod_hook_tables_clear() {
    functions.clear();
    replacements.clear();
    instructions.clear();
    tables_changed();
}

void mod_hook_tables_add(const HookRegistryEntry& entry, const ModPlanActiveFeature* owner) {
    functions.add(entry.functions, owner);
    replacements.add(entry.replacements, owner);
    instructions.add(entry.instructions, owner);
    tables_changed();
}

bool mod_hook_expects(u32 word) {
    return std::ranges::any_of(instructions.slots, [=](const auto& slot) { return slot.hook.word == word; });
}

static bool run_function_hook(const FunctionEntryHook& hook, CpuContext* ctx, u32 pc) {
    if (hook.before) hook.before(ctx, pc);
    return mod_hook_handled || (hook.hook && hook.hook(ctx, pc));
}

int mod_dispatch_function_hook(CpuContext* ctx, u32 pc) {
    if (!ctx || !mod_function_hooks_active) return 0;
    for (const auto& slot : functions.at(pc)) {
        const ModFeatureScope scope(slot.owner, ctx);
        mod_function_hook_running++;
        const bool handled = run_function_hook(slot.hook, ctx, pc);
        mod_function_hook_running--;
        if (!handled) continue;
        ctx->resume_pc = ctx->gpr[31];
        return 1;
    }
    return 0;
}

int mod_dispatch_function_replacement(CpuContext* ctx, u32 pc) {
    if (!ctx || !mod_replacement_hooks_active || pc >= 0xC0000000) return 0;
    const auto found = replacements.at(pc);
    if (found.empty()) return 0;
    const ModFeatureScope scope(found.front().owner, ctx);
    found.front().hook.replacement(ctx, pc);
    ctx->resume_pc = ctx->gpr[31];
    return 1;
}

void mod_dispatch_instruction_hook(CpuContext* ctx, u32 pc, u32 word) {
    if (!ctx || !mod_instruction_hooks_active || pc >= 0xC0000000) return;
    for (const auto& slot : instructions.at(pc)) {
        if (slot.hook.word != word || interp_fetch(pc) != word) continue;
        const ModFeatureScope scope(slot.owner);
        const u32 resume_pc = ctx->resume_pc;
        slot.hook.callback(ctx, pc);
        if (ctx->resume_pc != resume_pc)
            psx_fatal_halt("a mod's instruction hook has moved the program counter");
        ctx->gpr[0] = 0;
    }
}

static std::vector<FunctionEntryWatcher*> watchers;

static void tell_watchers(CpuContext* ctx, u32 pc) {
    const std::vector<FunctionEntryWatcher*> now = watchers; // one may leave
    for (FunctionEntryWatcher* watcher : now) watcher(ctx, pc);
}

static void choose_watcher() {
    end_quiet_time();
    function_entry_watcher = watchers.empty() ? nullptr : watchers.size() == 1 ? watchers[0] : tell_watchers;
}

void watch_function_entries(FunctionEntryWatcher* watcher) {
    if (std::ranges::count(watchers, watcher)) return;
    watchers.push_back(watcher);
    choose_watcher();
}

void unwatch_function_entries(FunctionEntryWatcher* watcher) {
    std::erase(watchers, watcher);
    choose_watcher();
}

static std::vector<StateLoadWatcher*> state_load_watchers;

void tell_state_loaded() {
    for (StateLoadWatcher* watcher : std::vector(state_load_watchers)) watcher(); // one may leave
}

void watch_state_loads(StateLoadWatcher* watcher) {
    if (!std::ranges::count(state_load_watchers, watcher)) state_load_watchers.push_back(watcher);
}

void unwatch_state_loads(StateLoadWatcher* watcher) { std::erase(state_load_watchers, watcher); }
