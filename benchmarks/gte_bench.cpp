// The geometry coprocessor: commands a second, and how often faster than the console that is.
#include "figures.h"

#include "bus/cycle_clock.h"
#include "geometry/gte.h"
#include "geometry/precision_geometry.h"
#include "processor/pipeline_timing.h"
#include "processor/power_on.h"

#include <string>

static CpuContext ctx;

static void power_on() {
    psx_clock_reset();
    cpu_context_init(&ctx);
    // The mask keeps both 16-bit halves of a register positive and below 2048. The loop fills the
    // matrices and vectors; registers 7 and 26, the depth translation and the projection distance,
    // get values of their own.
    for (u32 n = 0; n < 21; n++) ctx.gte_ctrl[n] = n * 123457 & 0x07FF07FF;
    ctx.gte_ctrl[7] = 5000;
    ctx.gte_ctrl[26] = 300;
    for (u32 n = 0; n < 7; n++) ctx.gte_data[n] = n * 7654321 & 0x01FF01FF;
}

template <typename Work> static double each_second(Work work) {
    constexpr int repeats = 200000;
    return repeats / best_seconds(9, [&] {
               for (int i = 0; i < repeats; i++) work();
           });
}

static void measure(const std::string& name, u32 command) {
    const double rate = each_second([=] { psx_gte_command(&ctx, command); });
    print_figure(("gte." + name).c_str(), rate / 1e6, "M commands/s");
    // Commands a second times console cycles a command, over the console's 33.8688 MHz. Ten
    // million commands of 15 cycles would give 150 / 33.87, about 4.4 times real time.
    print_figure(("gte." + name + ".against_console").c_str(), rate * gte_op_cost(command) / 33.8688e6,
                 "x real time");
}

int main() {
    power_on();
    measure("rtpt", 0x0280030);
    measure("nclip", 0x1400006);
    measure("mvmva", 0x0480012);
    measure("ncct", 0x118043F);
    print_figure("gte.register_writes", each_second([] { psx_gte_write_data(&ctx, 0, 5); }) / 1e6, "M/s");
    // Stays on from here, so the plain commands have to be measured before it; the refinement
    // below adds to it.
    pgxp_set_enabled(1);
    measure("rtpt_precise_positions", 0x0280030);
    pgxp_refine_projection = 1;
    measure("rtpt_refined_positions", 0x0280030);
}
