// Interpreted guest code: how much faster than the console, and how it compares with qemu on
// the same program.
#include "bus/cycle_clock.h"
#include "figures.h"
#include "processor/interpreter.h"
#include "support/bare_machine.h"
#include <cstdlib>
#include <string>

int main() {
    const std::string folder = BUILD_FOLDER "/benchmarks/";
    const double interpreted = best_seconds(3, [&] { bare_machine_printed(folder + "bench_load.elf"); });
    const double translated = best_seconds(3, [&] {
        if (std::system(("qemu-mipsel " + folder + "bench_load_linux.elf > /dev/null").c_str())) std::exit(1);
    });
    print_figure("interpreter.guest_speed", (double)cycle_counter / GUEST_CYCLES_PER_SECOND / interpreted,
                 "x real time");
    print_figure("interpreter.instructions", (double)interp_instruction_count / 3 / interpreted / 1e6,
                 "million/s");
    print_figure("interpreter.time_to_qemu", interpreted / translated, "times");
}
