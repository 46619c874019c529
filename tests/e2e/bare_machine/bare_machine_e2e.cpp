// Guest programs print the same in the machine as in the host's own build, and a run that must end leaves its
// report. Texts and reports stay in OUT_FOLDER.
#include "base/fatal_halt.h"
#include "bus/memory_bus.h"
#include "reports/fatal_stop.h"
#include "support/bare_machine.h"
#include "support/json.h"
#include <cstdlib>
#include <gtest/gtest.h>
#include <sstream>
#include <unistd.h>

TEST(BareMachine, ProgramsPrintWhatTheHostPrints) {
    std::istringstream names(PROGRAMS);
    for (std::string name; names >> name;) {
        const std::string expected = OUT_FOLDER "/" + name + "_host.txt";
        ASSERT_EQ(std::system((PROGRAM_FOLDER "/bare_" + name + "_host > " + expected).c_str()), 0);
        const std::string printed = bare_machine_printed(PROGRAM_FOLDER "/bare_" + name + ".elf");
        write_file(OUT_FOLDER "/" + name + ".txt", printed);
        EXPECT_EQ(printed, read_file(expected)) << name;
        EXPECT_FALSE(printed.empty());
    }
}

TEST(BareMachine, FatalStopLeavesItsReport) {
    ASSERT_EQ(chdir(OUT_FOLDER), 0);
    unlink("psx_last_run_report.json");
    const auto stop = [] {
        install_crash_handlers();
        bare_machine_printed(PROGRAM_FOLDER "/bare_digits.elf");
        psx_write32(0x80165000, 0x78563412);
        psx_fatal_halt("stopped on \"purpose\"\n");
    };
    EXPECT_EXIT(stop(), testing::ExitedWithCode(1), "^$");
    for (const char* query :
         {"d['reason'] == 'stopped on ' + chr(34) + 'purpose' + chr(34)",
          "len(d['cpu']['gpr']) == 32 and d['cpu']['gpr'][31] == '0x80000F00'",
          "d['ram_peeks']['overlay_80165000']['hex'].startswith('12345678')", "'0.1.0' in d['build']"})
        EXPECT_TRUE(json_file_holds("psx_last_run_report.json", query)) << query;
}
