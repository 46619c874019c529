#include "game/sample_code.h"

#include "board/guest_memory.h"
#include "config/psx_exe.h"
#include "processor/dispatch.h"
#include "processor/game_entry.h"
#include "processor/interpreter.h"
#include "processor/interpreter_calls.h"
#include "processor/precise_slices.h"
#include "processor/recompiled/code_guards.h"
#include "processor/recompiled/generated_module.h"
#include "support/bare_machine.h"

#include <cstring>
#include <fstream>
#include <stdexcept>

namespace sample_code {

void load() {
    static PsxExeImage exe;
    std::string message;
    exe = psx_exe_load(SAMPLE_FOLDER "/SAMPLE.EXE", message);
    if (!exe.ok) throw std::runtime_error(message);
    bare_machine_power_on();
    const u32 start = exe.header.load_address & guest_ram_mask, bytes = (u32)exe.code.size();
    memcpy(guest_ram + start, exe.code.data(), bytes);
    text_image_lo = start;
    overlay_region_floor = start + bytes;
    set_text_image_guard(start, exe.code.data(), bytes);
    set_game_entry_reached(1);
    refresh_plain_timing();
}

u32 function(const std::string& name) {
    std::ifstream seeds(SAMPLE_FOLDER "/seeds.txt");
    for (std::string address, found; seeds >> address >> found;)
        if (found == name) return (u32)std::stoul(address, nullptr, 16);
    throw std::runtime_error("the sample game has no function " + name);
}

static void set_arguments(u32 a0, u32 a1) {
    bare_cpu.gpr[4] = a0;
    bare_cpu.gpr[5] = a1;
    bare_cpu.gpr[29] = 0x801FFF00;
    bare_cpu.gpr[31] = RETURN_ADDRESS;
}

u32 call(u32 entry, u32 a0, u32 a1) {
    set_arguments(a0, a1);
    for (u32 pc = entry; pc != RETURN_ADDRESS; pc = bare_cpu.resume_pc)
        if (!psx_dispatch(&bare_cpu, pc, RETURN_ADDRESS))
            throw std::runtime_error("nothing runs at " + std::to_string(pc));
    return bare_cpu.gpr[2];
}

u32 interpret(u32 entry, u32 a0, u32 a1) {
    set_arguments(a0, a1);
    for (u32 pc = entry; pc != RETURN_ADDRESS;) {
        u32 next;
        precise_slice_active = 1; // calls are plain jumps
        const int moved = psx_interp_step(&bare_cpu, pc, interp_fetch(pc), &next);
        precise_slice_active = 0;
        if (interp_fault.raised) throw std::runtime_error(interp_fault.message);
        pc = moved ? bare_cpu.resume_pc : next;
    }
    interp_commit_load(&bare_cpu);
    return bare_cpu.gpr[2];
}

} // namespace sample_code
