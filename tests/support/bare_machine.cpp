#include "support/bare_machine.h"
#include "board/guest_memory.h"
#include "bus/cycle_clock.h"
#include "bus/root_counters.h"
#include "processor/interpreter.h"
#include "processor/power_on.h"
#include "processor/recompiled/code_guards.h"
#include "support/files.h"
#include <cstring>
#include <elf.h>
#include <stdexcept>
#include <vector>

CpuContext bare_cpu;

void bare_machine_power_on() {
    guest_memory_reset();
    psx_clock_reset();
    root_counters_reset();
    cpu_context_init(&bare_cpu);
    bare_cpu.cop0[COP0_SR] = 0;
    overlay_region_floor = text_image_lo; // no RAM counts as compiled
}

u32 bare_machine_load(const std::string& elf_path) {
    const std::string bytes = read_file(elf_path);
    Elf32_Ehdr header;
    if (bytes.size() < sizeof header) throw std::runtime_error("no guest program at " + elf_path);
    std::memcpy(&header, bytes.data(), sizeof header);
    for (u32 i = 0; i < header.e_phnum; i++) {
        Elf32_Phdr segment;
        std::memcpy(&segment, bytes.data() + header.e_phoff + i * sizeof segment, sizeof segment);
        if (segment.p_type == PT_LOAD)
            std::memcpy(guest_ram + (segment.p_vaddr & guest_ram_mask), bytes.data() + segment.p_offset,
                        segment.p_filesz);
    }
    return header.e_entry;
}

u32 bare_machine_call(u32 entry, u32 a0, u32 a1) {
    const u32 end = 0x80000F00; // where the call returns to; nothing runs there
    bare_cpu.gpr[4] = a0;
    bare_cpu.gpr[5] = a1;
    bare_cpu.gpr[29] = 0x801FFF00;
    bare_cpu.gpr[31] = end;
    bare_cpu.resume_pc = entry;
    while (bare_cpu.resume_pc != end)
        if (!interp_run(&bare_cpu, bare_cpu.resume_pc, end)) throw std::runtime_error(interp_fault.message);
    return bare_cpu.gpr[2];
}

std::string bare_machine_printed(const std::string& elf_path) {
    bare_machine_power_on();
    const u32 output = bare_machine_call(bare_machine_load(elf_path)) & guest_ram_mask;
    u32 length;
    std::memcpy(&length, guest_ram + output, sizeof length);
    return {(const char*)guest_ram + output + 4, length};
}
