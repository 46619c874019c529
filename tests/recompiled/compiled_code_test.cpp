// The C that the generator writes against the interpreter: a guest program made of every kind of code in the
// form of a game, and every function of our BIOS in both of its layouts.
#include "bios/bios_modules.h"
#include "bios_tables.h"
#include "board/guest_memory.h"
#include "bus/cycle_clock.h"
#include "processor/exception_entries.h"
#include "processor/interpreter.h"
#include "processor/interrupt_poll.h"
#include "processor/power_on.h"
#include "processor/recompiled/abi_table.h"
#include "processor/recompiled/code_guards.h"
#include "processor/recompiled/instruction_support.h"
#include "recompiler/bios_study.h"
#include "recompiler/discovery.h"
#include "support/side_by_side.h"

#include <cstring>
#include <dlfcn.h>
#include <gtest/gtest.h>
#include <set>

namespace {

void compare_everywhere(const side_by_side::CompiledCode& code, const std::vector<u32>& entries, int rounds) {
    std::mt19937 random(7);
    side_by_side::Totals totals{};
    for (const u32 entry : entries)
        for (int round = 0; round < rounds; round++)
            ASSERT_EQ(side_by_side::compare(code, entry, random, totals), "");
    EXPECT_GT(totals.transfers, 5 * totals.runs);
}

const GameEntryRecord* game_entry(u32 pc) {
    for (u32 i = 0; i < game_module->entry_count; i++)
        if (game_module->entry_table[i].address == pc) return &game_module->entry_table[i];
    return nullptr;
}

void copy_to_ram(u32 address, const u8* bytes, size_t size) { memcpy(guest_ram + address, bytes, size); }

} // namespace

TEST(CompiledCode, GameAgreesWithTheInterpreterFromEveryEntryAndLabel) {
    ASSERT_NE(game_module, nullptr);
    std::mt19937 random(3);
    side_by_side::fill_memory(0, 0x200000, random);
    const std::vector<u8> exe = read_whole_file(FORMS_EXE, 0x200000);
    copy_to_ram(0x10000, exe.data() + 0x800, exe.size() - 0x800);

    side_by_side::CompiledCode code;
    code.find = [](u32 pc, u32* resume) -> GeneratedFunction* {
        const GameEntryRecord* const entry = game_entry(pc);
        return entry ? *resume = entry->resume_pc, entry->function : nullptr;
    };
    code.polls_between_functions = false;
    code.begins_function = [](u32 pc) {
        const GameEntryRecord* const entry = game_entry(pc);
        return entry && entry->resume_pc == 0;
    };
    code.code = {{game_module->code_start, game_module->code_end}};
    std::vector<u32> entries;
    for (u32 i = 0; i < game_module->entry_count; i++) entries.push_back(game_module->entry_table[i].address);
    compare_everywhere(code, entries, 100);
}

extern "C" int forms_on_host();

// Through the dispatch loops, with the real bus behind the stores.
TEST(CompiledCode, ProgramComputesWhatTheHostsOwnBuildDoes) {
    constexpr u32 nowhere = 0x80000FF0;
    std::vector<u8> exe = read_whole_file(FORMS_EXE, 0x200000);
    static CpuContext machine;
    psx_bios_backend_activate(&openbios_module);
    load_bios_file(OPENBIOS_IMAGE);
    psx_clock_reset();
    irq_state_reset();
    cpu_context_init(&machine);
    copy_to_ram(0x10000, exe.data() + 0x800, exe.size() - 0x800);
    text_image_lo = game_module->code_start;
    overlay_region_floor = game_module->code_end;
    set_text_image_guard(0x10000, exe.data() + 0x800, (u32)exe.size() - 0x800);
    interp_instruction_count = 0;
    machine.gpr[29] = 0x801FFF00;
    machine.gpr[31] = nowhere;
    psx_bios_call_until(&machine, game_module->entry_table[0].address, nowhere);
    EXPECT_EQ((int)machine.gpr[2], forms_on_host());
    EXPECT_EQ(interp_instruction_count, 0u);
}

// What a BIOS module opens up for these tests.
struct BiosTables {
    decltype(&bios_entry_count) entry_count;
    decltype(&bios_entry_address) entry_address;
    decltype(&bios_function) function;
    decltype(&bios_forget_cycles) forget_cycles;
};

static void compare_bios(const BiosTables& tables, const char* path, bool shipped) {
    const BiosImage image = study_bios(path, "tested", shipped);
    const GuestCode guest = guest_code_of(image);
    const Discovery found = discover(guest, {});
    const std::set<u32> unknown(found.unknown_targets.begin(), found.unknown_targets.end());

    std::mt19937 random(4);
    side_by_side::fill_memory(0, 0x200000, random);
    const u32 kernel_bytes = image.kernel.end - image.kernel.start;
    copy_to_ram(image.kernel.start, image.bytes.data() + image.kernel_rom_offset, kernel_bytes);
    copy_to_ram(physical(shell_run), image.bytes.data() + image.shell_rom_offset, image.shell_bytes);

    side_by_side::CompiledCode code;
    code.find = [&](u32 pc, u32*) { return unknown.count(pc) ? nullptr : tables.function(pc); };
    code.begin = tables.forget_cycles;
    code.polls_between_functions = true;
    code.begins_function = [&](u32 pc) {
        const Function* const function = found.function_at(pc);
        return function && function->entry == pc;
    };
    code.code = {{image.kernel.start, image.kernel.end},
                 {physical(shell_run), physical(shell_run) + image.shell_bytes}};
    std::vector<u32> entries;
    for (u32 i = 0; i < tables.entry_count(); i++)
        if (!unknown.count(tables.entry_address(i))) entries.push_back(tables.entry_address(i));
    ASSERT_GT(entries.size(), 2000u);
    compare_everywhere(code, entries, 20);
}

TEST(CompiledCode, BiosAgreesWithTheInterpreterFromEveryEntryAndLabel) {
    compare_bios({bios_entry_count, bios_entry_address, bios_function, bios_forget_cycles}, OPENBIOS_IMAGE,
                 true);
}

template <typename Function> static Function* exported(void* library, Function*, const char* name) {
    return (Function*)dlsym(library, name);
}

TEST(CompiledCode, ModuleBuiltForTablesAgreesToo) {
    void* const library = dlopen(LAYOUT_B_MODULE, RTLD_NOW);
    ASSERT_NE(library, nullptr) << dlerror();
    static RuntimeAbiTable runtime = *psx_runtime_abi_table();
    runtime.psx_native_irq_poll_at = [](CpuContext* ctx, u32 pc) { // whether or not an interrupt is due
        checkpoint_target_pc = pc;
        psx_checkpoint(ctx);
    };
    runtime.psx_native_add_cycles = charge_cycles; // this file's copy ends a run that takes too long
    static BiosModuleHostTable host{};
    host.size = sizeof host;
    host.overflow_exception = psx_overflow_exception;
    host.break_exception = psx_break_exception;
    host.address_error = psx_address_error;
    host.guest_ram_mask = &guest_ram_mask;
    int (*init)(const RuntimeAbiTable*, const BiosModuleHostTable*) = nullptr;
    ASSERT_TRUE(exported(library, init, "psx_bios_module_init")(&runtime, &host));
    compare_bios({exported(library, bios_entry_count, "bios_entry_count"),
                  exported(library, bios_entry_address, "bios_entry_address"),
                  exported(library, bios_function, "bios_function"),
                  exported(library, bios_forget_cycles, "bios_forget_cycles")},
                 LAYOUT_B_IMAGE, false);
}
