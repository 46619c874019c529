// Code that a game loads while it runs: natively against the same code linked into the program and against
// the interpreter, what the layer costs code that stays interpreted, and a look through a cache without news.
#include "base/host_services.h"
#include "bios/bios_modules.h"
#include "board/guest_memory.h"
#include "bus/cycle_clock.h"
#include "config/game_config.h"
#include "figures.h"
#include "gpu/gpu.h"
#include "overlays/capture_store.h"
#include "overlays/library_cache.h"
#include "overlays/native_runtime.h"
#include "processor/game_entry.h"
#include "processor/interpreter.h"
#include "processor/interrupt_poll.h"
#include "processor/power_on.h"
#include "processor/recompiled/abi_table.h"
#include "processor/recompiled/code_guards.h"
#include "processor/recompiled/generated_module.h"
#include "support/temp_folder.h"

#include <algorithm>
#include <cstdlib>
#include <cstring>
#include <sys/resource.h>

namespace fs = std::filesystem;

namespace {

constexpr u32 RETURN_ADDRESS = 0x80000FF0, START = 0x10000; // nothing runs at the former
// measure divides by the rounds, so that figures from runs of 64 and of 8 compare.
constexpr u32 ROUNDS = 64, INTERPRETED_ROUNDS = 8;

CpuContext machine;
std::string exe;

// With a game, the executable's bytes are guarded as its own text and the region of loaded code
// begins behind them. With null, the region begins at START and the guarded text is empty, so the
// same bytes count as code loaded at run time.
void power_on(const GameModule* game) {
    headless_mode = 1;
    game_module = game;
    psx_bios_backend_activate(&openbios_module);
    load_bios_file(OPENBIOS_IMAGE);
    psx_clock_reset();
    irq_state_reset();
    gpu_init();
    cpu_context_init(&machine);
    machine.cop0[COP0_SR] = 0;
    // A PlayStation executable has a header of 0x800 bytes; the code follows.
    const u32 bytes = (u32)exe.size() - 0x800;
    memcpy(guest_ram + START, exe.data() + 0x800, bytes);
    reset_code_guards_after_restore();
    text_image_lo = START;
    // Rounded up to a multiple of 0x1000: 0x7801 bytes from 0x10000 on end at 0x17801, and the
    // region begins at 0x18000.
    overlay_region_floor = game ? (START + bytes + 0xFFF) & ~0xFFFu : START;
    set_text_image_guard(START, (u8*)exe.data() + 0x800, game ? bytes : 0);
    set_game_entry_reached(1);
}

// User and system time of this process, so that time in which others have the processor doesn't
// count.
double processor_seconds() {
    rusage used;
    getrusage(RUSAGE_SELF, &used);
    return (double)(used.ru_utime.tv_sec + used.ru_stime.tv_sec) +
           (double)(used.ru_utime.tv_usec + used.ru_stime.tv_usec) / 1e6;
}

// Of one round.
double measure(const GameModule* game, u32 what, u32 rounds) {
    double best = 1e9;
    for (int i = 0; i < 40; i++) { // short ones: some of them have the processor to themselves
        power_on(game);
        u32 entry;
        memcpy(&entry, exe.data() + 0x10, 4);
        // The MIPS convention: registers 4 and 5 hold the first two arguments, 29 the stack
        // pointer and 31 the return address, so the program's return ends the call below.
        machine.gpr[4] = what;
        machine.gpr[5] = rounds;
        machine.gpr[29] = 0x801FFF00;
        machine.gpr[31] = RETURN_ADDRESS;
        const double start = processor_seconds();
        psx_bios_call_until(&machine, entry, RETURN_ADDRESS);
        best = std::min(best, processor_seconds() - start);
    }
    return best / rounds;
}

void compile_captures(const fs::path& folder) {
    const std::string toolchain = TOOLCHAIN,
                      command = toolchain + "/python/bin/python3 " + toolchain +
                                "/compile_overlays.py --captures " + (folder / "captures.json").string() +
                                " --game-toml " + (folder / "game.toml").string() + " --recompiler " +
                                toolchain + "/vantrel-game --runtime-include " + toolchain +
                                "/include --out-dir " + folder.string() + " --compiler gcc > /dev/null";
    if (system(command.c_str())) exit(1);
}

// Against a walk that only asks for each file's time and size.
void measure_rescan() {
    const fs::path cache = overlay_cache_folder("gcc");
    fs::path library;
    for (const auto& entry : fs::directory_iterator(cache))
        if (entry.path().extension() == ".so") library = entry.path();
    // A thousand pairs of hard links to one library and its ranges, without copying: n = 255 gives
    // 00010000_000000ff.so. The cache must hold a compiled library by then.
    for (u32 n = 0; n < 1000; n++)
        for (const char* suffix : {".so", ".ranges"}) {
            char name[32];
            snprintf(name, sizeof name, "00010000_%08x%s", n, suffix);
            fs::create_hard_link(fs::path(library).replace_extension(suffix), cache / name);
        }
    // Takes in the new links, so that the timed calls find nothing new.
    overlay_cache_rescan();
    const double rescan = best_seconds(20, overlay_cache_rescan);
    // The printed unit depends on the sum, lest the compiler drop the walk's work.
    u64 sum = 0;
    const double walk = best_seconds(20, [&] {
        for (const auto& entry : fs::directory_iterator(cache))
            sum += entry.file_size() + (u64)entry.last_write_time().time_since_epoch().count();
    });
    print_figure("overlays.rescan_against_walk", rescan / walk, sum ? "times" : "");
}

} // namespace

int main() {
    exe = read_file(WORK_EXE);
    // Kept here because power_on overwrites game_module, with null for the interpreted runs.
    const GameModule* const game = game_module;
    const char* const names[] = {"loops", "calls"};
    const TempFolder folder;
    overlay_capture_set_path(folder.path / "captures.json");
    double linked[2], interpreted[2];
    for (u32 what = 0; what < 2; what++) {
        linked[what] = measure(game, what, ROUNDS);
        interpreted[what] = measure(nullptr, what, INTERPRETED_ROUNDS);
        // Taken while memory still holds the program just interpreted; compile_captures works from
        // these snapshots.
        overlay_capture_write_snapshot(overlay_capture_take_snapshot(0, guest_ram_size, false), "bench");
    }
    // Without the hooks and sites of any game, as the linked code.
    write_file(folder.path / "game.toml",
               "[game]\nname = \"Work\"\nid = \"work\"\nexe = \"WORK.EXE\"\nload_address = \"0x80010000\"\n"
               "text_size = \"0x8000\"\n[recompiler]\nseeds = \"seeds.txt\"\n");
    const GameConfig description = load_game_config(folder.path / "game.toml");
    native_runtime_init(folder.path.c_str(), description.id.c_str(), codegen_config_hash(description));
    // The same work before and after native_runtime_init, with no library compiled yet: 10 ms
    // before and 12.5 ms after give 0.8.
    print_figure("overlays.interpreted_with_layer", interpreted[1] / measure(nullptr, 1, INTERPRETED_ROUNDS),
                 "of the speed without");

    compile_captures(folder.path);
    // Only now are there libraries to find; the measurement above needed the layer without them.
    native_layer.active = 1;
    overlay_cache_refresh();
    for (u32 what = 0; what < 2; what++) {
        const double native = measure(nullptr, what, ROUNDS);
        // Smaller is better here, larger in the next figure: 3 ms natively give 1.5 against 2 ms
        // linked, and 10 against 30 ms interpreted.
        print_figure((std::string("overlays.") + names[what] + ".against_linked").c_str(),
                     native / linked[what], "times the time");
        print_figure((std::string("overlays.") + names[what] + ".against_interpreter").c_str(),
                     interpreted[what] / native, "times as fast");
    }
    // Without this, code that fell back to the interpreter would be reported as native.
    if (!native_stats.native_dispatches) return printf("nothing ran natively\n"), 1;
    measure_rescan();
}
