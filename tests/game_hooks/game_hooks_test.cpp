// Each of the game's hooks at its place in the program, compiled and interpreted.
#include "board/clock.h"
#include "board/guest_memory.h"
#include "config/psx_exe.h"
#include "gpu/display.h"
#include "gpu/gpu.h"
#include "gpu/widescreen.h"
#include "mods/features.h"
#include "mods/game_hook_sites.h"
#include "mods/mods.h"
#include "processor/dispatch.h"
#include "processor/game_entry.h"
#include "processor/recompiled/code_guards.h"
#include "support/bare_machine.h"
#include "support/temp_folder.h"

#include <gtest/gtest.h>

#include <cstring>
#include <map>
#include <random>

enum Register {
    AT = 1,
    V0,
    V1,
    A0,
    A1,
    A2,
    A3,
    T0,
    T1,
    T2,
    T3,
    T4,
    T5,
    S1 = 17,
    S2,
    S3,
    S4,
    S6 = 22,
    T8 = 24,
    T9,
    GP = 28,
    RA = 31
};
using Registers = std::map<Register, u32>;

constexpr u32 RETURN_ADDRESS = 0x80000F00, DATA = 0x80100000;

static i32& margin = widescreen_margin_override; // columns by which the picture is wider on each side

static u32 word(u32 address) {
    u32 value;
    memcpy(&value, guest_ram + (address & guest_ram_mask), 4);
    return value;
}
static void put(u32 address, u32 value) { memcpy(guest_ram + (address & guest_ram_mask), &value, 4); }

static const char MANIFEST[] = R"(
format_version = 7
id = 'pindle.pc'
version = '1.0.0'
name = 'Game'
target = [{game_id = 'g'}]
feature = [{id = 'frame-rate', name = 'F', default_enabled = true},
           {id = 'draw-distance', name = 'D', default_enabled = true},
           {id = 'rest', name = 'R', default_enabled = true}]
plugin = [{feature = 'frame-rate', id = 'pindle.framerate'}, {feature = 'draw-distance', id = 'pindle.drawdistance'},
          {feature = 'rest', id = 'pindle.widescreen'}, {feature = 'rest', id = 'pindle.pc'}]
[[option]]
feature = 'frame-rate'
id = 'rate'
label = 'R'
type = 'choice'
default = 'RATE'
choice = [{value = '60fps', label = '60'}, {value = '30', label = '30'}]
[[option]]
feature = 'draw-distance'
id = 'distance'
label = 'D'
type = 'choice'
default = 'DISTANCE'
choice = [{value = 'original', label = 'O'}, {value = 'far', label = 'F'}, {value = 'farther', label = 'G'}]
)";

struct GameHooks : testing::TestWithParam<bool> {
    PsxExeImage exe;
    static inline std::map<std::string, u64> before; // of the counters

    void SetUp() override {
        std::string message;
        exe = psx_exe_load(HOOKED_PROGRAM, message);
        ASSERT_TRUE(exe.ok) << message;
        bare_machine_power_on();
        gpu_init();
        gpu_write_gp1(0x08000001); // 320 columns
        memcpy(guest_ram + 0x10000, exe.code.data(), exe.code.size());
        text_image_lo = 0x10000;
        overlay_region_floor = 0x10000 + (u32)exe.code.size();
        if (GetParam()) // as if the game had been compiled from something else
            for (u8& byte : exe.code) byte = ~byte;
        set_text_image_guard(0x10000, exe.code.data(), (u32)exe.code.size());
        set_game_entry_reached(1);
        margin = 0;
        enhancement_memory_len2 = 0;
        for (const char* name : {"pindle.near.kept", "pindle.track_cull.kept", "pindle.mask.side",
                                 "pindle.prim.peak", "pindle.prim.over_game_area"})
            before[name] = counted(name);
    }

    static void choose(std::string rate, std::string distance) {
        const TempFolder mods;
        std::string manifest = MANIFEST, error;
        manifest.replace(manifest.find("RATE"), 4, rate);
        manifest.replace(manifest.find("DISTANCE"), 8, distance);
        mods.write("bundled/pindle.pc/1.0.0/manifest.toml", manifest);
        ASSERT_TRUE(mod_runtime_init(mods.path, "g", 0x80010000, "", error)) << error;
        ASSERT_TRUE(mod_runtime_activate("", error)) << error;
        mod_start_features();
    }

    // Runs the function at a site; answers the registers behind it.
    static CpuContext run(u32 site, const Registers& registers) {
        for (const auto& [name, value] : registers) bare_cpu.gpr[name] = value;
        bare_cpu.gpr[RA] = RETURN_ADDRESS;
        for (u32 pc = site; pc != RETURN_ADDRESS; pc = bare_cpu.resume_pc)
            if (!psx_dispatch(&bare_cpu, pc, RETURN_ADDRESS)) {
                ADD_FAILURE() << "nothing runs at " << std::hex << pc;
                break;
            }
        return bare_cpu;
    }
    static u32 result(u32 site, const Registers& registers, Register wanted) {
        return run(site, registers).gpr[wanted];
    }
    // Behind a branch that is not taken.
    static bool goes_on(u32 site, Registers registers) {
        registers[S6] = 0;
        return result(site, registers, S6);
    }
    static u64 counted(const std::string& name) {
        ModCounter counters[MOD_COUNTERS];
        const i32 used = mod_counters_read(counters, MOD_COUNTERS, nullptr);
        for (i32 i = 0; i < used; i++)
            if (counters[i].name == name) return counters[i].value - before[name];
        return 0;
    }
};

TEST_P(GameHooks, the_game_waits_for_no_second_field_at_60_frames_a_second) {
    for (const auto& [site, fields] :
         {std::pair(0x80078A94u, 0x800B0DD8u), std::pair(0x80077B50u, 0x800B15C8u)})
        for (const bool fast : {false, true}) {
            choose(fast ? "60fps" : "30", "original");
            EXPECT_EQ(clock_percent, fast ? 300u : 100u);
            for (const i32 passed : {-1, 0, 1}) {
                put(fields, (u32)passed);
                EXPECT_EQ(goes_on(site, {{V0, 1}}), fast && passed > 0);
                EXPECT_TRUE(goes_on(site, {{V0, 0}}));
            }
        }
    const u32 record = DATA + 0x1000;
    for (const auto& [check, offset, store] :
         {std::tuple(0x800652A0u, 732, 0x80065324u), std::tuple(0x80062E28u, 1472, 0x80062EACu)})
        for (const u32 step : {1, 2}) {
            put(DATA + (u32)offset, record);
            put(record + 12, step);
            EXPECT_EQ(result(check, {{S1, DATA}, {S2, 3}}, V0), step == 1 ? 0u : 3u << 16);
            for (const u32 more : {step == 1, false}) {
                run(store, {{V0, 7}, {V1, record}});
                EXPECT_EQ(word(record + 12), 7 + more);
            }
        }
}

TEST_P(GameHooks, a_wide_picture_reaches_beyond_the_games_edges) {
    choose("30", "original");
    for (const i32 wide : {0, 53}) {
        margin = wide;
        run(0x800122C4, {{A0, 0}, {A1, 0x2000000}, {T9, DATA}});
        EXPECT_EQ(word(DATA + 0x60), (u32) - (wide * 65536));
        EXPECT_EQ(word(DATA + 0x64), 0x2000000u + (u32)wide * 65536);
        run(0x800122C4, {{A0, 1}, {A1, 0x1000000}, {T9, DATA}});
        EXPECT_EQ(word(DATA + 0x60), 1u);
        EXPECT_EQ(word(DATA + 0x64), 0x1000000u);

        for (const u32 site : {0x80011290, 0x800121BC}) {
            const u64 kept = counted("pindle.near.kept");
            const Registers left = {{T5, 1},       {S4, 1},      {A0, 0xFFFF},
                                    {A1, 0x1FF00}, {A2, 0x8000}, {T0, 0xFFF0}};
            Registers right = {{T5, 1}, {S4, 1}, {A0, 512}, {A1, 700}, {A2, 0x7FFF}, {T0, 600}};
            EXPECT_EQ(goes_on(site, left), wide > 0); // only the low halves count
            EXPECT_EQ(goes_on(site, right), wide > 0);
            right[T0] = 511;
            EXPECT_FALSE(goes_on(site, right));
            right[T0] = 600;
            right[S4] = 0;
            EXPECT_FALSE(goes_on(site, right));
            EXPECT_EQ(counted("pindle.near.kept"), kept + 2 * (wide > 0));
        }
    }
}

TEST_P(GameHooks, distances_grow_with_the_choice) {
    for (const auto& [choice, percent] :
         {std::pair("original", 100u), std::pair("far", 150u), std::pair("farther", 200u)}) {
        choose("30", choice);
        for (const u32 site : {0x80010070, 0x800100A4, 0x80011424, 0x80011458}) {
            EXPECT_EQ(result(site, {{T0, 1000}}, T8), 4 * 10 * percent);
            EXPECT_EQ(result(site, {{T0, (u32)-1001}}, T0), (u32)(-1001 * (i32)percent / 100));
        }
        EXPECT_EQ(result(0x800103CC, {{T8, 1000}}, T8), 4 * 10 * percent);
        for (const u32 site : {0x8001016C, 0x800115CC})
            EXPECT_EQ(result(site, {{T9, 0}, {S3, 1}}, S3),
                      0 - (u32)(0x600000ull * percent * percent / 10000));
        for (const auto& [site, unit] : {std::pair(0x80010454u, 160u), std::pair(0x8001164Cu, 200u)}) {
            EXPECT_EQ(goes_on(site, {{T0, 1}, {T1, percent * unit - 1}}), true);
            EXPECT_EQ(goes_on(site, {{T0, (u32)-1}, {T1, percent * unit + 1}}), false);
        }
    }
}

// What the loop would pass over is judged by the test behind it.
TEST_P(GameHooks, objects_beside_and_behind_the_old_picture_are_judged_again) {
    choose("30", "original");
    EXPECT_FALSE(goes_on(0x80010108, {{T9, 0}}));
    EXPECT_EQ(result(0x80010278, {{T0, 90}, {A1, 100}}, A1), (u32)-10);

    margin = 53; // the bound moves by 160 / (53 + 160)
    EXPECT_EQ(result(0x8001161C, {{T0, 90}, {A1, 100}}, A1), 90u - 75);
    EXPECT_EQ(result(0x80011700, {{T0, 90}, {A1, (u32)-100}}, A1), 190u);
    EXPECT_EQ(counted("pindle.track_cull.kept"), 1u);
    EXPECT_EQ(result(0x800101B4, {{T0, 90}, {A1, 100}}, T0), 90u - 75);

    const auto forced = [](Registers object) { // a1 behind the test: below 0 = gone
        EXPECT_TRUE(goes_on(0x80010108, {{T9, 0}}));
        return (i32)result(0x80010278, object, A1);
    };
    EXPECT_EQ(forced({{T0, 90}, {A1, 100}, {T4, 0x10000}}), 15); // at the side
    EXPECT_EQ(forced({{T0, 90}, {A1, 80}, {T4, 0x10000}}), -1);  // was there before
    EXPECT_EQ(forced({{T0, 70}, {A1, 100}, {T4, 0x10000}}), -1); // beyond the new edge too
    EXPECT_EQ(counted("pindle.mask.side"), 1u);
    EXPECT_EQ(result(0x80010278, {{T0, 90}, {A1, 100}}, A1), 15u); // the loop had its reasons this time

    choose("30", "farther");
    margin = 0;
    run(0x80010070, {{T0, 1600}}); // squares of 500 and 600
    run(0x800100A4, {{T0, 1920}});
    const auto far = [](u32 t9, u32 t1, u32 kind) {
        EXPECT_TRUE(goes_on(0x80010108, {{T9, 0}}));
        return (i32)result(0x80010278, {{T0, 90}, {A1, 80}, {T9, t9}, {T1, t1}, {T3, kind}, {T4, 0}}, A1) > 0;
    };
    EXPECT_FALSE(far(249999, 0, 0));
    EXPECT_TRUE(far(250000, 0, 0));
    EXPECT_FALSE(far(250000, 0, 0x40));
    EXPECT_TRUE(far(360000, 0, 0x40));
    EXPECT_TRUE(far(0, 4 * 1920, 0x40));
    run(0x800103CC, {{T8, 500}});
    const auto far_from_second = [](u32 t1, u32 kind) {
        EXPECT_TRUE(goes_on(0x800103F4, {{T9, 0}}));
        return (i32)result(0x80010484, {{T0, 90}, {A1, 80}, {T1, t1}, {T3, kind}, {T4, 100}}, A1) > 0;
    };
    EXPECT_FALSE(far_from_second(2099, 0));
    EXPECT_TRUE(far_from_second(2100, 0));
    EXPECT_FALSE(far_from_second(16000, 0x80));
    EXPECT_TRUE(far_from_second(16001, 0x80));
}

TEST_P(GameHooks, frames_are_built_in_larger_buffers) {
    choose("30", "original");
    const struct {
        u32 start, end, first_buffer, pointer;
        Register base;
        i32 start_offset, end_offset;
    } groups[] = {{0x8002AD14, 0x8002AD24, 0x801AEDE0, 0x800B0EEC, AT, 0xEEC, 0xD68},
                  {0x80043440, 0x8004344C, 0x801AEDE0, 0x800B0EEC, GP, 0x1024, 0xEA0},
                  {0x8002D594, 0x8002D5A4, 0x801AFA60, 0x800B16F0, AT, 0x16F0, 0x1554},
                  {0x80045A70, 0x80045A7C, 0x801AFA60, 0x800B16F0, GP, 0x10C0, 0xF24}};
    u32 buffers[2] = {};
    for (const auto& group : groups)
        for (const u32 second : {0, 1}) {
            const Registers registers = {
                {group.base, DATA}, {A0, group.first_buffer + second}, {V0, 1}, {V1, 2}};
            run(group.start, registers);
            run(group.end, registers);
            u32& buffer = buffers[second];
            if (!buffer) buffer = word(DATA + (u32)group.start_offset);
            EXPECT_EQ(word(DATA + (u32)group.start_offset), buffer);
            EXPECT_EQ(word(DATA + (u32)group.end_offset), buffer + 0x40000);
            put(group.pointer, buffer + 54601);
        }
    EXPECT_GE(buffers[0], 0x80800000u);
    EXPECT_EQ(buffers[1], buffers[0] + 0x40000);
    EXPECT_EQ(counted("pindle.prim.peak"), 54601u);
    EXPECT_GE(counted("pindle.prim.over_game_area"), 4u);
}

TEST_P(GameHooks, a_function_that_only_sets_a_flag_is_replaced) {
    for (const u32 function : {0x80093360, 0x800939B4}) {
        choose("30", "original");
        put(DATA, 0x1234);
        EXPECT_EQ(result(function, {{A0, DATA + 4}, {V0, 5}}, V0), 5u);
        EXPECT_EQ(word(DATA), 0x1235u);
        std::string error;
        mod_runtime_clear_for_netplay(error);
        EXPECT_EQ(result(function, {{A0, DATA + 4}, {V0, 5}}, V0), 99u);
    }
}

// Without the words that they were written for, the hooks change nothing: the program is another one.
TEST_P(GameHooks, leave_other_programs_alone) {
    choose("60fps", "farther");
    margin = 53;
    std::mt19937 random(3);
    for (const GameHookSite& site : game_hook_sites) {
        if (site.word)
            put(site.address, 0x00000025); // or zero, zero, zero
        else
            put(game_hook_sites[std::size(game_hook_sites) - 1].address, 0);
        mark_code_pages_written(site.address & guest_ram_mask, 4);
        CpuContext before = bare_cpu;
        for (u32 n = AT; n < RA; n++)
            before.gpr[n] = bare_cpu.gpr[n] = n < T0 || n >= S1 ? DATA + 64 * n : (u32)random();
        const CpuContext after = run(site.address, {});
        const u32 written = site.word ? S6 : V0; // by the program
        for (u32 n = AT; n < RA; n++)
            EXPECT_TRUE(n == written || after.gpr[n] == before.gpr[n])
                << std::hex << site.address << " " << n;
    }
}

INSTANTIATE_TEST_SUITE_P(Code, GameHooks, testing::Bool(), [](const auto& info) {
    return std::string(info.param ? "interpreted" : "compiled");
});
