/*
 * Keeps one program image in exe and readies it in one of two ways. For a file, exe_start_arm
 * checks the image and installs replace_shell as the BIOS call hook; when control reaches physical
 * 0x30000, the hook copies the body into guest memory and puts the address of a small MIPS stub
 * into ra. For a disc, nothing is copied or hooked, and the boot executable only serves to set the
 * guards for compiled code. Each helper reads its numbers from the header, so exe must be filled
 * first.
 */
#include "exe_start.h"

#include "bios/bios_call_hook.h"
#include "bios/bios_modules.h"
#include "board/guest_memory.h"
#include "bus/memory_bus.h"
#include "disc/boot_executable.h"
#include "overlays/capture.h"
#include "processor/game_entry.h"
#include "processor/recompiled/code_guards.h"
#include "processor/recompiled/generated_module.h"
#include "support/files.h"

#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <vector>

namespace {

constexpr u32 CALLER_FIELDS = 0x10, CALLER_FIELD_BYTES = 0x3C;
constexpr u32 START_PC = 0x10, LOAD_ADDRESS = 0x18;
constexpr u32 FREE_KERNEL_MEMORY = 0x8000DF80; // 0x80 bytes that the kernel leaves alone

std::vector<u8> exe;

u32 exe_word(u32 offset) {
    u32 word;
    memcpy(&word, &exe[offset], 4);
    return word;
}

// The two halves need no carry correction, as ori doesn't extend the sign: 0x8000DFA8 becomes lui
// 0x8000 and ori 0xDFA8.
u32 lui(u32 rt, u32 value) { return 0x3C000000 | rt << 16 | value >> 16; }
u32 ori(u32 rt, u32 rs, u32 value) { return 0x34000000 | rs << 21 | rt << 16 | (value & 0xFFFF); }

// Exec(header, 1, 0), returning to where the shell would have returned.
u32 write_exec_call(u32 return_address) {
    enum { A0 = 4, A1, A2, T1 = 9, T2, RA = 31 };
    constexpr u32 WORDS = 10, EXEC = 0x43, JR_T2 = 0x01400008;
    // The header fields follow the code: 0x28 bytes of code and 0x3C of fields are 0x64, which
    // fits into the 0x80 free bytes.
    const u32 header = FREE_KERNEL_MEMORY + 4 * WORDS;
    // A call through the BIOS's A0 table takes the function number in t1. The last word is a nop
    // for the delay slot of the jump.
    const u32 code[WORDS] = {lui(A0, header),
                             ori(A0, A0, header),
                             ori(A1, 0, 1),
                             ori(A2, 0, 0),
                             lui(RA, return_address),
                             ori(RA, RA, return_address),
                             ori(T1, 0, EXEC),
                             ori(T2, 0, 0xA0),
                             JR_T2,
                             0};
    for (u32 i = 0; i < WORDS; i++) psx_write32_direct(FREE_KERNEL_MEMORY + 4 * i, code[i]);
    for (u32 i = 0; i < CALLER_FIELD_BYTES; i += 4)
        psx_write32_direct(header + i, exe_word(CALLER_FIELDS + i));
    return FREE_KERNEL_MEMORY;
}

u32 exe_start() { return exe_word(LOAD_ADDRESS) & guest_ram_mask; }
u32 exe_bytes() { return (u32)exe.size() - EXE_HEADER_BYTES; }

// Code that is compiled in counts for as long as memory agrees with it.
void guard_compiled_code() {
    if (game_module) {
        text_image_lo = exe_start();
        overlay_region_floor = exe_start() + exe_bytes();
        set_text_image_guard(exe_start(), &exe[EXE_HEADER_BYTES], exe_bytes());
    }
    set_game_entry_address(exe_word(START_PC)); // interpreted programs find the same memory
}

int replace_shell(CpuContext* ctx, u32 physical) {
    if (physical != 0x30000) return 0;
    // The hook works once; a later jump to 0x30000 may be the loaded program's own code and has to
    // run as such.
    bios_call_hook_fn = nullptr;
    const u32 start = exe_start(), bytes = exe_bytes();
    memcpy(guest_ram + start, &exe[EXE_HEADER_BYTES], bytes);
    guard_compiled_code();
    // The memcpy goes past the guest's own stores, so the pages have to be marked by hand.
    mark_code_pages_written(start, bytes);
    ctx->gpr[31] = write_exec_call(ctx->gpr[31]); // the dispatch loop goes on at ra
    return 1;
}

} // namespace

void exe_start_arm(const char* path) {
    const std::string content = read_file(path);
    exe.assign(content.begin(), content.end());
    // The size is tested first, as the tests after it read the header.
    if (exe.size() <= EXE_HEADER_BYTES || memcmp(exe.data(), "PS-X EXE", 8) ||
        (exe_word(LOAD_ADDRESS) & guest_ram_mask) + exe.size() - EXE_HEADER_BYTES > guest_ram_size) {
        fprintf(stderr, "guest_run: %s is no PS-X EXE that fits into memory\n", path);
        exit(1);
    }
    bios_call_hook_fn = replace_shell;
}

void disc_start_arm(const char* path) {
    std::string name;
    exe = read_boot_executable(path, name);
    // With an empty image the header reads would go out of range.
    if (!exe.empty()) guard_compiled_code();
}
