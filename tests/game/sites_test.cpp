// Hooks and widened tests act at their place in the code, whether it runs compiled or interpreted.
#include "board/cpu_context.h"
#include "board/game_addresses.h"
#include "bus/memory_bus.h"
#include "game/sample_code.h"
#include "gpu/widescreen.h"
#include "processor/diagnostics_counters.h"
#include "processor/hook_registry.h"
#include "processor/hooks.h"
#include "processor/recompiled/code_guards.h"
#include "processor/recompiled/generated_module.h"
#include "support/bare_machine.h"
#include "widescreen/draw_distance.h"
#include "widescreen/sites.h"

#include <gtest/gtest.h>

#include <functional>

using namespace sample_code;
using namespace std::string_literals;

static std::function<int(CpuContext*, u32 pc)> function_hook;
static std::function<void(CpuContext*, u32 pc)> instruction_hook;

// Puts the two above into force at their places.
static void hook(u32 at_function, u32 at_instruction) {
    HookRegistryEntry entry;
    if (at_function)
        entry.functions = {{at_function, nullptr, [](auto* ctx, u32 pc) { return function_hook(ctx, pc); }}};
    if (at_instruction)
        entry.instructions = {{at_instruction, psx_read32(at_instruction),
                               [](auto* ctx, u32 pc) { instruction_hook(ctx, pc); }}};
    mod_hook_tables_clear();
    mod_hook_tables_add(entry, nullptr);
}

struct Sites : testing::TestWithParam<const char*> {
    void SetUp() override { load(); }
    u32 run(const char* name, u32 a0) {
        return (GetParam() == "compiled"s ? call : interpret)(function(name), a0, 0);
    }
};

TEST_P(Sites, a_wider_picture_shows_more) {
    const u32 left = function("on_screen"), right = left + 8;
    set_widescreen_branch_sites({&left, 1}, {}, {});
    set_widescreen_bias_slti_range_sites({}, {&right, 1}, {});
    const auto shown = [&](i32 x) { return run("on_screen", (u32)x); };
    for (const i32 wider : {0, 53}) {
        widescreen_set_margin_override(wider);
        EXPECT_EQ(shown(-wider), 1u);
        EXPECT_EQ(shown(-wider - 1), 0u);
        EXPECT_EQ(shown(319 + wider), 1u);
        EXPECT_EQ(shown(320 + wider), 0u);
    }
}

TEST_P(Sites, a_draw_distance_ends_at_its_site) {
    const u32 site = function("near_enough");
    const DrawDistanceClampSite clamp = {site, psx_read32(site), 4, 12};
    set_draw_distance_clamp_sites({&clamp, 1});
    for (const i32 enabled : {0, 1}) {
        set_draw_distance_clamp_enabled(enabled);
        EXPECT_EQ(run("near_enough", 15), 1u);
        EXPECT_EQ(run("near_enough", 16), (u32)enabled);
    }
}

TEST_P(Sites, an_instruction_hook_runs_before_its_instruction) {
    const u32 site = function("add_rewritten");
    u32 calls = 0;
    instruction_hook = [&](CpuContext* ctx, u32 pc) {
        EXPECT_EQ(pc, site);
        calls++;
        ctx->gpr[4] += 500;
    };
    EXPECT_EQ(run("add_rewritten", 1000), 1001u); // from now on the interpreter knows it
    hook(0, site);
    EXPECT_EQ(run("add_rewritten", 1000), 1501u);
    EXPECT_EQ(calls, 1u);
    hook(0, 0);
    EXPECT_EQ(run("add_rewritten", 1000), 1001u);
}

TEST_P(Sites, a_function_hook_runs_once_a_call) {
    const u32 race_step = function("race_step"), other_word = 0;
    psx_write32(0xA0, 0x03E00008);      // the BIOS answers every call by returning
    if (GetParam() == "interpreted"s) { // as if the game were compiled from other code
        text_image_refresh(race_step & guest_ram_mask, (const u8*)&other_word, 4);
        code_pages_clear_game_range();
    }
    const u32 plain = call(race_step);
    u32 calls = 0;
    hook(race_step, 0);
    for (const bool replaces : {false, true}) {
        function_hook = [&](CpuContext* ctx, u32 pc) {
            EXPECT_EQ(pc, race_step);
            calls++;
            if (replaces) ctx->gpr[2] = plain + 77;
            return replaces;
        };
        const u32 before = calls;
        EXPECT_EQ(call(race_step) == plain + 77, replaces);
        EXPECT_EQ(calls, before + 1);
    }
}

// A mod may have hooks where the description, from which the game was compiled, names none.
TEST_P(Sites, hooks_act_where_compiled_code_does_not_ask) {
    const u32 entry = function("direction");
    u32 calls = 0;
    instruction_hook = [&](CpuContext*, u32) { calls++; };
    function_hook = [&](CpuContext*, u32) { return calls += 100, 0; };
    const u32 plain = run("direction", 0x80100000);
    hook(0, entry + 4);
    EXPECT_EQ(run("direction", 0x80100000), plain);
    EXPECT_EQ(calls, 1u);
    hook(entry, 0);
    EXPECT_EQ(call(entry, 0x80100000), plain);
    EXPECT_EQ(calls, 101u);
    hook(0, 0);
    EXPECT_TRUE(game_entry_pristine(entry));
    EXPECT_EQ(run("direction", 0x80100000), plain);
    EXPECT_EQ(calls, 101u);
}

INSTANTIATE_TEST_SUITE_P(Code, Sites, testing::Values("compiled", "interpreted"),
                         [](const auto& info) { return std::string(info.param); });

TEST(FrameFunction, is_counted_for_each_frame) {
    load();
    psx_write32(0xA0, 0x03E00008); // the BIOS answers every call by returning
    EXPECT_EQ(function("race_step"), GAME_FRAME_FUNCTION);
    for (int i = 0; i < 3; i++) call(function("race_step"));
    EXPECT_EQ(dispatch_8001A954.current_count, 3u);
}
