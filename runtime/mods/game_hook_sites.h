// Where the game's own hooks act in its executable. The mods register them from here, and the code generator,
// which needs nothing else of mods, lets compiled code ask for them.
#pragma once

#include "base/types.h"

enum class GameHook : u8 {
    frame_wait_skip,
    frame_step_check,
    frame_step_bump,
    flag_entry,
    viewport_widen,
    cull_test_widen,
    cull_loop_continue,
    draw_distance_scale,
    prim_buffer_redirect,
    near_cull_keep
};

struct GameHookSite {
    const char* key; // of the feature that switches it on
    u32 address;
    u32 word; // the instruction that must stand there; 0 = a function begins there
    GameHook hook;
};

inline constexpr const char FRAMERATE_KEY[] = "pindle.framerate", PC_KEY[] = "pindle.pc",
                            WIDESCREEN_KEY[] = "pindle.widescreen",
                            DRAW_DISTANCE_KEY[] = "pindle.drawdistance";

inline constexpr GameHookSite game_hook_sites[] = {
    {FRAMERATE_KEY, 0x80078A94, 0x1440FFF7, GameHook::frame_wait_skip},  // bnez v0, back
    {FRAMERATE_KEY, 0x80077B50, 0x1440FFF7, GameHook::frame_wait_skip},  // the same
    {FRAMERATE_KEY, 0x800652A0, 0x00121400, GameHook::frame_step_check}, // sll v0, s2, 16
    {FRAMERATE_KEY, 0x80065324, 0xAC62000C, GameHook::frame_step_bump},  // sw v0, 12(v1)
    {FRAMERATE_KEY, 0x80062E28, 0x00121400, GameHook::frame_step_check},
    {FRAMERATE_KEY, 0x80062EAC, 0xAC62000C, GameHook::frame_step_bump},
    {PC_KEY, 0x80093360, 0, GameHook::flag_entry},
    {PC_KEY, 0x800939B4, 0, GameHook::flag_entry},
    {WIDESCREEN_KEY, 0x800122C4, 0xAF240060, GameHook::viewport_widen}, // sw a0, 0x60(t9)
    {WIDESCREEN_KEY, 0x800122C8, 0xAF250064, GameHook::viewport_widen}, // sw a1, 0x64(t9)
    {PC_KEY, 0x800101B4, 0x01054022, GameHook::cull_test_widen},        // sub t0, t0, a1
    {PC_KEY, 0x80010278, 0x01052822, GameHook::cull_test_widen},        // sub a1, t0, a1
    {PC_KEY, 0x80010484, 0x01052822, GameHook::cull_test_widen},
    {PC_KEY, 0x8001161C, 0x01052822, GameHook::cull_test_widen},
    {PC_KEY, 0x80011700, 0x01052822, GameHook::cull_test_widen},
    {PC_KEY, 0x80011998, 0x01052822, GameHook::cull_test_widen},
    {PC_KEY, 0x80010108, 0x1320FFF6, GameHook::cull_loop_continue}, // beqz t9, back
    {PC_KEY, 0x800103F4, 0x1320FFF6, GameHook::cull_loop_continue},
    {PC_KEY, 0x80010070, 0x0008C080, GameHook::draw_distance_scale}, // sll t8, t0, 2
    {PC_KEY, 0x800100A4, 0x0008C080, GameHook::draw_distance_scale},
    {PC_KEY, 0x8001016C, 0x03339822, GameHook::draw_distance_scale}, // sub s3, t9, s3
    {PC_KEY, 0x800103CC, 0x0018C080, GameHook::draw_distance_scale}, // sll t8, t8, 2
    {PC_KEY, 0x80010454, 0x1D00FFDE, GameHook::draw_distance_scale}, // bgtz t0, back
    {PC_KEY, 0x80011424, 0x0008C080, GameHook::draw_distance_scale},
    {PC_KEY, 0x80011458, 0x0008C080, GameHook::draw_distance_scale},
    {PC_KEY, 0x800115CC, 0x03339822, GameHook::draw_distance_scale},
    {PC_KEY, 0x8001164C, 0x0501FFC2, GameHook::draw_distance_scale},    // bgez t0, back
    {PC_KEY, 0x8002AD14, 0xAC220EEC, GameHook::prim_buffer_redirect},   // sw v0, 0xEEC(at)
    {PC_KEY, 0x8002AD24, 0xAC230D68, GameHook::prim_buffer_redirect},   // sw v1, 0xD68(at)
    {PC_KEY, 0x80043440, 0xAF821024, GameHook::prim_buffer_redirect},   // sw v0, 0x1024(gp)
    {PC_KEY, 0x8004344C, 0xAF830EA0, GameHook::prim_buffer_redirect},   // sw v1, 0xEA0(gp)
    {PC_KEY, 0x8002D594, 0xAC2216F0, GameHook::prim_buffer_redirect},   // sw v0, 0x16F0(at)
    {PC_KEY, 0x8002D5A4, 0xAC231554, GameHook::prim_buffer_redirect},   // sw v1, 0x1554(at)
    {PC_KEY, 0x80045A70, 0xAF8210C0, GameHook::prim_buffer_redirect},   // sw v0, 0x10C0(gp)
    {PC_KEY, 0x80045A7C, 0xAF830F24, GameHook::prim_buffer_redirect},   // sw v1, 0xF24(gp)
    {WIDESCREEN_KEY, 0x80011290, 0x15A00026, GameHook::near_cull_keep}, // bnez t5, skip
    {WIDESCREEN_KEY, 0x800121BC, 0x15A0002C, GameHook::near_cull_keep}, // bnez t5, skip
};

// Is it one of them? `word` = 0 asks for the beginning of a function.
constexpr bool is_game_hook_site(u32 address, u32 word) {
    for (const GameHookSite& site : game_hook_sites)
        if (!((site.address ^ address) & 0x1FFFFFFF) && site.word == word) return true;
    return false;
}
