// Kernel code that the BIOS itself rewrites while it starts: the generator finds it, and the module hands
// just these instructions back to be run as they stand in memory.
#include "bios/bios_modules.h"
#include "board/guest_memory.h"
#include "bus/cycle_clock.h"
#include "processor/interpreter.h"
#include "processor/interrupt_poll.h"
#include "processor/power_on.h"
#include "recompiler/bios_study.h"

#include <cstring>
#include <gtest/gtest.h>

extern "C" const GeneratedBiosModule rewriting_module;

TEST(RewrittenKernel, IsFoundByStartingTheImage) {
    const BiosImage image = study_bios(REWRITING_IMAGE, "rewriting", false);
    EXPECT_EQ(image.kernel_rom_offset, 0x1000u);
    EXPECT_EQ(image.kernel.start, 0x500u);
    EXPECT_EQ(image.shell_rom_offset, 0x2000u);
    EXPECT_EQ(image.patched, std::vector<AddressRange>({{0x508, 0x50C}}));
}

TEST(RewrittenKernel, RunsAsItStandsInMemory) {
    constexpr u32 nowhere = 0x80000FF0, function = 0x500;
    static CpuContext machine;
    psx_bios_backend_activate(&rewriting_module);
    load_bios_file(REWRITING_IMAGE);
    psx_clock_reset();
    irq_state_reset();
    cpu_context_init(&machine);
    memcpy(guest_ram + function, bios_rom + 0x1000, 0x800);
    const auto call = [&](u32 argument) {
        interp_instruction_count = 0;
        machine.gpr[4] = argument;
        machine.gpr[29] = 0x801FFF00;
        machine.gpr[31] = nowhere;
        psx_bios_call_until(&machine, function, nowhere);
        return machine.gpr[2];
    };
    EXPECT_EQ(call(5), 16u);
    EXPECT_EQ(interp_instruction_count, 0u);
    machine.write32(0x80000508, 0x24420064); // what the ROM does at its start
    EXPECT_EQ(call(5), 115u);
    EXPECT_GE(interp_instruction_count, 1u);
    EXPECT_LE(interp_instruction_count, 4u);
}
