// What recompiled code costs: against the interpreter on the same guest functions, against qemu on the same
// source, and a call against an instruction in a loop. Both machines keep the console's time. Where valgrind
// is there it counts the host's instructions too, which are the same in each run.
#include "base/host_services.h"
#include "bios/bios_modules.h"
#include "board/guest_memory.h"
#include "bus/cycle_clock.h"
#include "figures.h"
#include "gpu/gpu.h"
#include "processor/game_entry.h"
#include "processor/interpreter.h"
#include "processor/interrupt_poll.h"
#include "processor/power_on.h"
#include "processor/recompiled/code_guards.h"
#include "processor/recompiled/generated_module.h"

#include <algorithm>
#include <cstdlib>
#include <cstring>
#include <fstream>
#include <iterator>
#include <string>
#include <sys/resource.h>
#include <sys/wait.h>
#include <unistd.h>
#include <vector>

namespace {

constexpr u32 return_address = 0x80000FF0;                 // nothing runs there
// The interpreter does WORK_ROUNDS / 32 rounds and compare multiplies its instruction count by 32
// again, which is exact only if WORK_ROUNDS divides by 32.
constexpr u32 rounds = WORK_ROUNDS, interpreted_part = 32; // the interpreter gets so much less to do

CpuContext machine;

// Puts the machine, its clock, interrupts and GPU back to their starting state and loads the
// program, so that each run begins alike. The file must hold more than its 0x800 bytes of header,
// since the size is taken without a check and would wrap around.
void power_on(const std::vector<u8>& exe) {
    headless_mode = 1;
    load_bios_file(OPENBIOS_IMAGE);
    psx_clock_reset();
    irq_state_reset();
    gpu_init();
    cpu_context_init(&machine);
    machine.cop0[COP0_SR] = 0;
    const u32 start = 0x10000, bytes = (u32)exe.size() - 0x800;
    memcpy(guest_ram + start, exe.data() + 0x800, bytes);
    text_image_lo = start;
    // Rounds the end of the program up to the next 4 KB: with 0x1234 bytes, 0x11234 becomes
    // 0x12000.
    overlay_region_floor = (start + bytes + 0xFFF) & ~0xFFFu;
    set_text_image_guard(start, const_cast<u8*>(exe.data()) + 0x800, bytes);
    set_game_entry_reached(1);
}

// Calls a guest function by the MIPS convention: arguments in registers 4 and 5, stack in 29,
// return address in 31, result in 2. The run ends when the guest jumps back to return_address, so
// no code may lie there.
u32 call(u32 entry, u32 what, u32 times) {
    machine.gpr[4] = what;
    machine.gpr[5] = times;
    machine.gpr[29] = 0x801FFF00;
    machine.gpr[31] = return_address;
    psx_bios_call_until(&machine, entry, return_address);
    return machine.gpr[2];
}

// Processor time: others work on this machine too.
double seconds_of(const rusage& used) {
    const auto seconds = [](const timeval& time) { return (double)time.tv_sec + (double)time.tv_usec / 1e6; };
    return seconds(used.ru_utime) + seconds(used.ru_stime);
}

// Children are not in this figure, so the qemu and valgrind runs can't spoil it.
double own_seconds() {
    rusage used;
    getrusage(RUSAGE_SELF, &used);
    return seconds_of(used);
}

// Least processor time of five runs. wait4 gives the usage of the one child it waited for, not the
// sum of the children so far.
double qemu_seconds(const char* program) {
    const std::string path = std::string(BENCH_FOLDER "/") + program;
    double best = 1e9;
    for (int i = 0; i < 5; i++) {
        const pid_t child = fork();
        if (child == 0) {
            execlp("qemu-mipsel", "qemu-mipsel", path.c_str(), nullptr);
            // Reached only if qemu could not be started. _exit leaves the output buffers copied
            // from the parent unwritten, which would otherwise print twice.
            _exit(127);
        }
        int status;
        rusage used;
        // Other exit codes must pass: the guest program ends with the lowest bit of its result, so
        // 1 is as normal as 0.
        if (wait4(child, &status, 0, &used) != child || !WIFEXITED(status) || WEXITSTATUS(status) == 127)
            exit(1);
        best = std::min(best, seconds_of(used));
    }
    return best;
}

struct Work {
    double seconds;
    u64 instructions;
    u32 result;
};

// Runs the work five times on one backend and keeps the fastest time. The instruction count starts
// from zero in each run, so it is that of the last run alone, and it comes from the interpreter's
// counter.
Work measure(const std::vector<u8>& exe, const GeneratedBiosModule* backend, u32 what, u32 times) {
    psx_bios_backend_activate(backend);
    Work work{};
    work.seconds = 1e9;
    for (int i = 0; i < 5; i++) {
        power_on(exe);
        interp_instruction_count = 0;
        u32 entry;
        // The header of a console program holds its entry address at offset 0x10.
        memcpy(&entry, exe.data() + 0x10, 4);
        // The clock starts after power_on, so loading and resetting are not measured.
        const double start = own_seconds();
        work.result = call(entry, what, times);
        work.seconds = std::min(work.seconds, own_seconds() - start);
        work.instructions = interp_instruction_count;
    }
    return work;
}

// Host instructions of a command, 0 without valgrind.
u64 instructions_of(const std::string& command) {
    // The order of the redirections matters: the error output, where valgrind reports, goes to the
    // pipe first, and only then is the program's own output thrown away.
    const std::string counted =
        "valgrind --tool=callgrind --callgrind-out-file=/dev/null " + command + " 2>&1 >/dev/null";
    FILE* const lines = popen(counted.c_str(), "r");
    unsigned long long count = 0;
    for (char line[256]; lines && fgets(line, sizeof line, lines);)
        if (const char* text = strstr(line, "Collected : ")) sscanf(text, "Collected : %llu", &count);
    if (lines) pclose(lines);
    return count;
}

// A run with one more round than another costs what the round does. qemu translates its program first.
constexpr u32 counted_rounds = 64;

void compare_instructions(const char* program, const std::string& name, u32 what, u64 guest_instructions) {
    // Starts this same benchmark with two arguments, which makes main do the work once and print
    // nothing.
    const auto own = [&](u32 times) {
        return instructions_of(std::string(program) + " " + std::to_string(what) + " " +
                               std::to_string(times));
    };
    const u64 few = own(1);
    if (!few) return;
    // Both runs start up and load alike, so the difference is the cost of 64 rounds alone:
    // (own(65) - own(1)) / 64.
    const double each = (double)(own(1 + counted_rounds) - few) / counted_rounds;
    const std::string emulator = "qemu-mipsel " BENCH_FOLDER "/work_";
    // The program "nothing" stands for what qemu needs to start and end; what is left is spread
    // over the rounds.
    const double qemu =
        (double)(instructions_of(emulator + name) - instructions_of(emulator + "nothing")) / rounds;
    print_figure(("compiled." + name + ".host_instructions").c_str(), each / guest_instructions,
                 "an instruction");
    print_figure(("compiled." + name + ".instructions_against_qemu").c_str(), qemu / each, "times as few");
}

// Measures one kind of work in the interpreter, compiled and in qemu, and prints the ratios. The
// interpreter must come first, because its instruction count is the divisor for the compiled time
// too.
void compare(const char* program, const std::vector<u8>& exe, const std::string& name, u32 what,
             double* nanoseconds) {
    static BiosImageInfo info;
    info.name = "interpreted";
    // The generated game module is taken away for the interpreted run and has to be back before
    // the compiled one.
    const GameModule* const game = game_module;
    game_module = nullptr;
    const Work interpreted = measure(exe, interpreted_bios_backend(&info), what, rounds / interpreted_part);
    game_module = game;
    const Work compiled = measure(exe, &openbios_module, what, rounds);
    // The compiled run does 32 times the interpreter's rounds, so it is taken to run 32 times its
    // instructions. With 1 million interpreted and 0.08 s compiled, that is 0.08 / 32 million, or
    // 2.5 ns each.
    const double each = compiled.seconds / ((double)interpreted_part * interpreted.instructions);
    *nanoseconds = each * 1e9;
    print_figure(("compiled." + name + ".instruction").c_str(), *nanoseconds, "ns");
    print_figure(("compiled." + name + ".against_interpreter").c_str(),
                 interpreted.seconds / interpreted.instructions / each, "times as fast");
    const double qemu = qemu_seconds(("work_" + name).c_str()) - qemu_seconds("work_nothing");
    print_figure(("compiled." + name + ".against_qemu").c_str(), qemu / compiled.seconds, "times as fast");
    // Passes the guest instructions of a single round, to match the cost of a round worked out
    // there.
    compare_instructions(program, name, what, interpreted.instructions * interpreted_part / rounds);
}

} // namespace

// With arguments: only runs that work, so many rounds of it.
int main(int argc, char** argv) {
    std::ifstream file(WORK_EXE, std::ios::binary);
    const std::vector<u8> exe{std::istreambuf_iterator<char>(file), {}};
    // This is the run that compare_instructions starts under valgrind, so it must neither print
    // figures nor start further runs.
    if (argc == 3) {
        psx_bios_backend_activate(&openbios_module);
        power_on(exe);
        u32 entry;
        memcpy(&entry, exe.data() + 0x10, 4);
        call(entry, (u32)atoi(argv[1]), (u32)atoi(argv[2]));
        return 0;
    }
    double loops, calls;
    compare(argv[0], exe, "loops", 0, &loops);
    compare(argv[0], exe, "calls", 1, &calls);
    print_figure("compiled.calls_against_loops", calls / loops, "times the cost of an instruction");
}
