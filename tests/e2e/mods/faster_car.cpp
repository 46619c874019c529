// A hook that makes the player's car faster, for the program in which mods find it; and what a run leaves: a
// text of the game, how far the car came, one point of the course, and whether the disc's music plays.
// SAMPLE_TITLE, SAMPLE_RACE and SAMPLE_COURSE hold the addresses in the game. A state is saved and loaded in
// the frames that SAVE_IN_FRAME and LOAD_IN_FRAME name.
#include "base/host_services.h"
#include "board/guest_memory.h"
#include "processor/hook_registry.h"
#include "processor/interpreter.h"
#include "sound/spu.h"
#include "states/save_states.h"

#include <algorithm>
#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <string>

enum : u32 { RACE_STEP = 0x8001A954, PLACE = 8, SPEED = 16, LAPS = 24, POINT = 32 * 20 };

static u32 variable(const char* name) { return (u32)strtoul(getenv(name), nullptr, 16); }

static i32 guest_value(u32 address) {
    i32 value;
    memcpy(&value, guest_ram + (address & guest_ram_mask), 4);
    return value;
}

static int push_car(CpuContext* ctx, u32) {
    const u32 speed = variable("SAMPLE_RACE") + SPEED;
    const u32 now = ctx->read32(speed);
    if (now > 0) ctx->write32(speed, now + 60);
    return 0;
}

static void tell() {
    const u32 race = variable("SAMPLE_RACE"), point = variable("SAMPLE_COURSE") + POINT;
    constexpr u32 CD_CAPTURE_BYTES = 1024; // sound RAM begins with the newest samples from the disc
    const auto silent = std::count(spu_ram_data(), spu_ram_data() + CD_CAPTURE_BYTES, 0);
    printf("run: title %.15s car %d course %d,%d music %d interpreted %llu\n",
           guest_ram + (variable("SAMPLE_TITLE") & guest_ram_mask),
           guest_value(race + PLACE) + guest_value(race + LAPS) * 32768, guest_value(point),
           guest_value(point + 8), silent < (i64)CD_CAPTURE_BYTES / 2,
           (unsigned long long)interp_instruction_count);
}

void real_frame_tick() asm("__real__Z14mod_frame_tickv");
void save_and_load() asm("__wrap__Z14mod_frame_tickv");
void save_and_load() {
    const std::string now = std::to_string(frame_number);
    if (now == getenv("SAVE_IN_FRAME")) savestate_request_save(0);
    if (now == getenv("LOAD_IN_FRAME")) savestate_request_load(0);
    real_frame_tick();
}

[[gnu::constructor]] static void register_hook() {
    mod_register_function_hook("sample.faster-car", RACE_STEP, push_car);
    atexit(tell);
}
