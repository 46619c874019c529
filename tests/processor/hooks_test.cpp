// Code that registers under a key, and the tables that it enters when a mod switches the key on.
#include "base/fatal_halt.h"
#include "board/guest_memory.h"
#include "processor/hook_registry.h"
#include "processor/hooks.h"
#include "support/bare_machine.h"

#include <gtest/gtest.h>

#include <cstdio>
#include <cstring>

static std::string calls; // of the hooks below, one letter each
static const ModPlanActiveFeature* const OWNERS[] = {(const ModPlanActiveFeature*)1,
                                                     (const ModPlanActiveFeature*)2};

template <char NAME, int RESULT = 0> static int function_hook(CpuContext* ctx, u32) {
    calls += NAME;
    EXPECT_EQ(mod_function_hook_running, 1);
    EXPECT_EQ(mod_current_feature.ctx, ctx);
    EXPECT_EQ(mod_current_feature.feature, OWNERS[NAME > 'b']);
    return RESULT;
}
template <char NAME> static void callback(CpuContext*, u32) { calls += NAME; }

struct Hooks : testing::Test {
    void SetUp() override {
        bare_machine_power_on();
        mod_hook_tables_clear();
        calls.clear();
    }
    std::string call(u32 pc, int handled) {
        calls.clear();
        bare_cpu.gpr[31] = 0x80001234;
        bare_cpu.resume_pc = 0;
        EXPECT_EQ(mod_dispatch_function_hook(&bare_cpu, pc), handled);
        EXPECT_EQ(bare_cpu.resume_pc, handled ? 0x80001234 : 0);
        EXPECT_EQ(mod_current_feature.feature, nullptr);
        return calls;
    }
};

TEST_F(Hooks, take_keys_and_places_once) {
    const auto resolver = [](const char* key) { return mod_register_resolver(key, [] {}); };
    for (const std::string& key : {std::string(96, 'k'), std::string("ab.cd"), std::string("-_9")}) {
        EXPECT_TRUE(resolver(key.c_str())) << key;
        EXPECT_TRUE(mod_registry_usable(key)) << key;
        EXPECT_FALSE(resolver(key.c_str())) << key;
    }
    for (const std::string& key : {std::string(97, 'k'), std::string(), std::string(".a"), std::string("a."),
                                   std::string("aB"), std::string("a b"), std::string("a/b")}) {
        EXPECT_FALSE(resolver(key.c_str())) << key;
        EXPECT_FALSE(mod_registry_usable(key)) << key;
    }
    EXPECT_FALSE(mod_register_resolver(nullptr, [] {}));
    EXPECT_FALSE(mod_register_resolver("empty", nullptr));

    EXPECT_FALSE(mod_register_function_hook("one", 0, function_hook<'a'>));
    EXPECT_FALSE(mod_register_function_hook("one", 0x80010000, nullptr));
    EXPECT_TRUE(mod_register_function_hook("one", 0x80010000, function_hook<'a'>));
    EXPECT_FALSE(mod_register_function_hook("one", 0xA0010000, function_hook<'a'>));
    EXPECT_TRUE(mod_register_function_hook("two", 0x80010000, function_hook<'a'>));

    const auto at = [](u32 address) {
        return mod_register_instruction_hook("one", address, 0, callback<'a'>);
    };
    for (const u32 nowhere : {0x80010002u, 0xC0000000u, 0x80800000u}) EXPECT_FALSE(at(nowhere)) << nowhere;
    for (const u32 place : {0u, 0x807FFFFCu, 0xA0010000u}) EXPECT_TRUE(at(place)) << place;
    EXPECT_FALSE(at(0x00010000));
}

TEST_F(Hooks, of_one_function_run_in_order_until_one_has_done_its_work) {
    EXPECT_EQ(call(0x80093360, 0), "");
    HookRegistryEntry first, second;
    first.functions = {{0x80093360, nullptr, function_hook<'a'>},
                       {0x80010000, nullptr, function_hook<'b', 1>}};
    second.functions = {{0xA0093360, nullptr, function_hook<'c', 1>},
                        {0x80010000, nullptr, function_hook<'d'>},
                        {0x80020000, [](CpuContext*, u32) { mod_hook_handled = 1; }, function_hook<'e'>}};
    mod_hook_tables_add(first, OWNERS[0]);
    mod_hook_tables_add(second, OWNERS[1]);
    EXPECT_EQ(call(0xA0093360, 1), "ac");
    EXPECT_EQ(call(0x00010000, 1), "b");
    EXPECT_EQ(call(0x80020000, 1), "");
    EXPECT_EQ(call(0x80093364, 0), "");
    mod_hook_tables_clear();
    EXPECT_EQ(call(0x80093360, 0), "");
}

TEST_F(Hooks, may_replace_functions_of_the_bios) {
    HookRegistryEntry first, second;
    first.replacements = {{0x80000500, callback<'a'>}};
    second.replacements = {{0x00000500, callback<'b'>}};
    mod_hook_tables_add(first, OWNERS[0]);
    mod_hook_tables_add(second, OWNERS[1]);
    bare_cpu.gpr[31] = 0xBFC00100;
    EXPECT_TRUE(mod_dispatch_function_replacement(&bare_cpu, 0xA0000500));
    EXPECT_EQ(calls, "a");
    EXPECT_EQ(bare_cpu.resume_pc, 0xBFC00100);
    EXPECT_FALSE(mod_dispatch_function_replacement(&bare_cpu, 0xC0000500));
    EXPECT_FALSE(mod_dispatch_function_replacement(&bare_cpu, 0x80000504));
}

TEST_F(Hooks, at_an_instruction_run_only_where_it_stands) {
    const u32 word = 0xAC62000C, other = 0xAC62000D;
    HookRegistryEntry entry;
    entry.instructions = {{0x10000, word, callback<'a'>}, {0x10000, other, callback<'b'>}};
    entry.instructions.push_back({0x10000, word, [](CpuContext* ctx, u32) { ctx->gpr[0] = 5; }});
    mod_hook_tables_add(entry, OWNERS[0]);
    EXPECT_TRUE(mod_hook_expects(word));
    const auto passes = [&](u32 live, u32 passed) {
        calls.clear();
        memcpy(guest_ram + 0x10000, &live, 4);
        mod_dispatch_instruction_hook(&bare_cpu, 0x80010000, passed);
        EXPECT_EQ(bare_cpu.gpr[0], 0u);
        return calls;
    };
    EXPECT_EQ(passes(word, word), "a");
    EXPECT_EQ(passes(other, other), "b");
    EXPECT_EQ(passes(word, other), "");
    EXPECT_EQ(passes(other, word), "");
}

TEST_F(Hooks, must_not_move_the_program_counter) {
    HookRegistryEntry entry;
    entry.instructions = {{0x10000, 0, [](CpuContext* ctx, u32) { ctx->resume_pc += 4; }}};
    mod_hook_tables_add(entry, OWNERS[0]);
    fatal_report = [](const char* reason) { fputs(reason, stderr); };
    EXPECT_EXIT(mod_dispatch_instruction_hook(&bare_cpu, 0x80010000, 0), testing::ExitedWithCode(1),
                "moved the program counter");
}

TEST_F(Hooks, watchers_may_leave_while_they_are_called) {
    static FunctionEntryWatcher* const once = [](CpuContext*, u32) {
        calls += '1';
        unwatch_function_entries(once);
    };
    FunctionEntryWatcher* const always = callback<'a'>;
    watch_function_entries(once);
    watch_function_entries(always);
    watch_function_entries(always);
    for (int i = 0; i < 2; i++) function_entry_watcher(&bare_cpu, 0);
    EXPECT_EQ(calls, "1aa");
    unwatch_function_entries(always);
    EXPECT_EQ(function_entry_watcher, nullptr);
}
