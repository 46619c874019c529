#include "states/boot_state.h"

#include "board/guest_address.h"
#include "processor/interpreter.h"
#include "processor/pipeline_timing.h"
#include "processor/recompiled/code_guards.h"
#include "states/state_file.h"

#include <cstdio>
#include <fstream>
#include <utility>

namespace fs = std::filesystem;

fs::path boot_state_path;

void savestate_write_boot_state(CpuContext* cpu, u32 pc) {
    if (boot_state_path.empty()) return;
    const fs::path path = std::exchange(boot_state_path, {});
    interp_commit_load(cpu);
    settle_pipeline(cpu);
    CpuContext machine = *cpu;
    machine.resume_pc = pc;
    const std::string error = savestate_write_file(machine, 0, 0, path);
    if (!error.empty()) fprintf(stderr, "boot_state: %s: %s\n", path.c_str(), error.c_str());
}

u32 boot_state(const fs::path& path, u32 bios_id, u32 entry, CpuContext* cpu) {
    std::error_code error;
    std::ifstream file(path, std::ios::binary);
    if (!file || !fs::is_regular_file(path, error)) {
        printf("boot_state: reject — missing %s\n", path.c_str());
        return 0;
    }
    const u64 size = fs::file_size(path, error);
    if (size < STATE_HEADER_BYTES || size > STATE_BYTES_MAX) {
        printf("boot_state: reject — bad size %ld for %s\n", (long)size, path.c_str());
        return 0;
    }
    StateBytes bytes(size);
    if (!file.read((char*)bytes.data(), (std::streamsize)size)) return 0;
    const u32 pc = savestate_restore(bytes, bios_id, entry, cpu);
    // The kernel has come out of ROM in every game that runs. Older files have no checksum, and one lost bit
    // would make its code look as if it hadn't.
    if (pc) mark_code_pages_written(0, KERNEL_END);
    return pc;
}
