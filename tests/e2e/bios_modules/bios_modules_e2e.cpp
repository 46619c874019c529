// BIOS images as native code: the one that is linked in, and one that is built from an image on this machine.
// Every run of the console is a process of its own that hands back what it counted.
#include "base/checksums.h"
#include "base/host_services.h"
#include "bios/bios_call_hook.h"
#include "bios/bios_images.h"
#include "bios/bios_module_build.h"
#include "bios/bios_modules.h"
#include "board/guest_memory.h"
#include "bus/cycle_clock.h"
#include "bus/memory_bus.h"
#include "gpu/gpu.h"
#include "guest_run/exe_start.h"
#include "processor/game_entry.h"
#include "processor/interpreter.h"
#include "processor/interrupt_poll.h"
#include "processor/power_on.h"
#include "processor/recompiled/generated_module.h"
#include "processor/scheduler.h"
#include "support/files.h"
#include "text_ring.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <chrono>
#include <cstring>
#include <functional>
#include <map>

#include <sys/wait.h>
#include <unistd.h>

namespace fs = std::filesystem;
using testing::HasSubstr;

namespace {

struct Outcome {
    u64 interpreted, dispatched; // instructions; functions
    u64 native_calls, skips;
    u64 cycles;
    u32 ram_crc;
    u64 marks[3]; // for the test's own counts
    char text[2048];
};

struct Scenario {
    std::function<bool()> activate; // chooses the BIOS backend
    std::string image;              // what the console's ROM holds
    u32 frames;                     // to run; with `until` at most
    std::string until;              // text that ends the run
    std::function<void(Outcome&)> each_frame;
};

CpuContext machine;
Scenario scenario;
Outcome outcome;
int results;

void copy_text() {
    text_ring ring;
    memcpy(&ring, guest_ram + TEXT_RING_RECORD, sizeof ring);
    const u32 length = std::min<u32>(ring.written, sizeof outcome.text - 1);
    for (u32 i = 0; i < length; i++)
        outcome.text[i] = guest_ram[(ring.address + i % ring.size) & guest_ram_mask];
}

void count_calls() {
    for (u64 i = 0; i < bios_call_log_count(); i++)
        if (const BiosCallRecord* call = bios_call_log_record(i)) {
            outcome.native_calls += call->kind == BIOS_CALL_NATIVE ? call->repeats : 0;
            outcome.skips += call->kind == BIOS_CALL_BOOT_SKIP;
        }
}

void on_frame() {
    frame_number++;
    copy_text();
    if (scenario.each_frame) scenario.each_frame(outcome);
    const bool told = !scenario.until.empty() && strstr(outcome.text, scenario.until.c_str());
    if (frame_number < scenario.frames && !told) return;
    outcome.interpreted = interp_instruction_count;
    outcome.dispatched = dispatch_count;
    outcome.cycles = psx_current_cycle();
    outcome.ram_crc = crc32(guest_ram, guest_ram_size);
    count_calls();
    _exit(write(results, &outcome, sizeof outcome) == sizeof outcome ? 0 : 1);
}

[[noreturn]] void run_console() {
    if (!freopen("printed.txt", "a", stdout) || !freopen("printed.txt", "a", stderr)) _exit(1);
    setvbuf(stdout, nullptr, _IOLBF, 0);
    headless_mode = 1;
    if (!scenario.activate()) _exit(1);
    load_bios_file(scenario.image.c_str());
    psx_clock_reset();
    irq_state_reset();
    gpu_init();
    gpu_set_frame_callback(on_frame);
    cpu_context_init(&machine);
    psx_scheduler_run(&machine);
    _exit(1);
}

std::string printed; // by the last run

Outcome run(const Scenario& wanted) {
    scenario = wanted;
    int ends[2];
    EXPECT_EQ(pipe(ends), 0);
    fs::remove("printed.txt");
    fflush(stdout);
    const pid_t child = fork();
    if (child == 0) {
        results = ends[1];
        run_console();
    }
    close(ends[1]);
    Outcome counted{};
    EXPECT_EQ(read(ends[0], &counted, sizeof counted), (ssize_t)sizeof counted) << read_file("printed.txt");
    close(ends[0]);
    waitpid(child, nullptr, 0);
    printed = read_file("printed.txt");
    return counted;
}

bool use_interpreter() { return psx_bios_backend_activate(interpreted_bios_backend(openbios_module.info)); }
bool use_built_in() { return activate_bios({OPENBIOS_IMAGE}) && current_bios_backend == &openbios_module; }

// Behind the shell, skipped or not, comes the events program instead of a disc.
int (*start_program)(CpuContext*, u32);

std::map<u32, u32> kernel_calls; // by address

int start_program_after_shell(CpuContext* ctx, u32 physical) {
    kernel_calls[physical] +=
        physical >= psx_bios_image.info.kernel_start && physical < psx_bios_image.info.kernel_end;
    const int handled = bios_call_hook(ctx, physical);
    if (physical != psx_bios_image.info.shell_entry || !start_program) return handled;
    start_program(ctx, physical);
    start_program = nullptr;
    bios_call_hook_fn = start_program_after_shell;
    return 1;
}

bool start_events_program(int native_events, int skip) {
    exe_start_arm(EVENTS_EXE);
    start_program = bios_call_hook_fn;
    const bool configured = bios_call_hook_configure(native_events, skip) == native_events;
    bios_call_hook_fn = start_program_after_shell;
    return configured;
}

double percent(u64 part, u64 whole) { return 100.0 * (double)part / (double)whole; }

} // namespace

struct BiosModulesE2e : testing::Test {
    static void SetUpTestSuite() {
        fs::remove_all(OUT_FOLDER);
        fs::create_directories(OUT_FOLDER);
        fs::current_path(OUT_FOLDER);
    }
};

TEST_F(BiosModulesE2e, the_built_in_module_boots_compiled) {
    const Outcome interpreted = run({use_interpreter, OPENBIOS_IMAGE, 240, "", {}});
    const Outcome compiled = run({use_built_in, OPENBIOS_IMAGE, 240, "", {}});
    const double share = 100 - percent(compiled.interpreted, interpreted.interpreted);
    printf(
        "built in: %llu instructions to frame 240, %llu of them interpreted: %.4f%% compiled, %llu functions run\n",
        (unsigned long long)interpreted.interpreted, (unsigned long long)compiled.interpreted, share,
        (unsigned long long)compiled.dispatched);
    EXPECT_GE(share, 99);
    EXPECT_GT(compiled.dispatched, 1000u);
    EXPECT_EQ(compiled.cycles, interpreted.cycles);
    EXPECT_EQ(compiled.ram_crc, interpreted.ram_crc);
}

// A word of busy kernel code that does nothing, and still does nothing when its third byte is 1.
static u32 idle_word_of_kernel() {
    u32 place = 0, most = 0;
    for (i32 i = 0; i < psx_bios_image.function_count; i++) {
        const KernelFunction& function = psx_bios_image.functions[i];
        const u32 calls = kernel_calls[function.entry];
        for (u32 at = function.start; at < function.end && calls > most; at += 4)
            if (psx_read32(at) == 0) place = at, most = calls;
    }
    return place;
}

// While the program waits for its hundred frames it asks the kernel for an event all the time.
TEST_F(BiosModulesE2e, one_changed_byte_of_kernel_code_is_interpreted_until_it_is_restored) {
    const auto each_frame = [](Outcome& out) {
        static u32 place, waiting;
        static u64 before;
        if (!strstr(out.text, "one disabled") || ++waiting % 20) return;
        const u32 phase = waiting / 20;
        if (phase == 1) place = idle_word_of_kernel();
        if (phase == 2) psx_write8_direct(place + 2, 1);
        if (phase == 3) psx_write8_direct(place + 2, 0);
        if (phase > 1 && phase < 5) out.marks[phase - 2] = interp_instruction_count - before;
        before = interp_instruction_count;
    };
    const Outcome counted = run({[] { return use_built_in() && start_events_program(0, 1); }, OPENBIOS_IMAGE,
                                 2000, "end\n", each_frame});
    printf(
        "kernel code: %llu instructions interpreted in 20 frames, %llu with a changed byte, %llu when it is restored\n",
        (unsigned long long)counted.marks[0], (unsigned long long)counted.marks[1],
        (unsigned long long)counted.marks[2]);
    EXPECT_GT(counted.marks[1], counted.marks[0] * 3 / 2);
    EXPECT_NEAR((double)counted.marks[2], (double)counted.marks[0], (double)counted.marks[0] / 100);
}

static void expect_events_text(const Outcome& counted) {
    EXPECT_STREQ(
        counted.text,
        "disabled: ready 0, handled 0\nother spec: ready 0, handled 0\ndelivered: ready 1, handled 1\n"
        "taken: ready 0, handled 1\none disabled: ready 1, handled 1\na hundred frames\n"
        "closed: ready 0, handled 1\nend\n");
}

// An image that the program knows only by size and checksum, in an installation whose path needs care.
TEST_F(BiosModulesE2e, an_image_is_built_once_and_answers_events_natively) {
    const fs::path install = fs::absolute("it's \"my\" $HOME folder: games");
    fs::create_directories(install);
    fs::create_directory_symlink(TOOLCHAIN, install / "overlay_toolchain");
    static BiosProfile profile{"LAYOUTB", "Layout-B", 0, 0};
    u64 size;
    ASSERT_TRUE(checksum_image(LAYOUT_B_IMAGE, &profile.crc32, &size));
    profile.size = (u32)size;
    const auto start = [&](int native_events) {
        const auto activate = [install, native_events] {
            executable_folder = install;
            extra_bios_profile = &profile;
            return activate_bios({LAYOUT_B_IMAGE}) && start_events_program(native_events, 1);
        };
        const auto begun = std::chrono::steady_clock::now();
        const Outcome counted = run({activate, LAYOUT_B_IMAGE, 2000, "end\n", {}});
        const std::chrono::duration<double> seconds = std::chrono::steady_clock::now() - begun;
        printf(
            "layout B: %.1f s to the program's end; %llu functions run compiled, %llu instructions interpreted, %llu event calls answered natively, shell skipped %llu times\n",
            seconds.count(), (unsigned long long)counted.dispatched, (unsigned long long)counted.interpreted,
            (unsigned long long)counted.native_calls, (unsigned long long)counted.skips);
        return counted;
    };

    const Outcome first = start(1);
    EXPECT_THAT(printed, HasSubstr("psx_bios_module: building LAYOUTB backend from " LAYOUT_B_IMAGE));
    EXPECT_THAT(printed, HasSubstr("psx_bios_module: loaded "));
    expect_events_text(first);
    EXPECT_GT(first.native_calls, 10u);
    EXPECT_EQ(first.skips, 1u);

    const Outcome second = start(1);
    EXPECT_THAT(printed, testing::Not(HasSubstr("building")));
    EXPECT_THAT(printed, HasSubstr("psx_bios_module: loaded "));
    EXPECT_EQ(second.ram_crc, first.ram_crc);
    EXPECT_EQ(second.cycles, first.cycles);

    // A player without a C compiler gets the same from the one that comes along.
    fs::remove_all(install / "cache");
    fs::create_directory("no_compiler");
    fs::create_symlink("/usr/bin/python3", "no_compiler/python3");
    setenv("PATH", fs::absolute("no_compiler").c_str(), 1);
    const Outcome bundled = start(1);
    EXPECT_THAT(printed, HasSubstr(" with tcc (one-time"));
    EXPECT_EQ(bundled.ram_crc, first.ram_crc);
    EXPECT_EQ(bundled.cycles, first.cycles);

    const Outcome by_kernel = start(0); // the guest's own event functions say the same
    expect_events_text(by_kernel);
    EXPECT_EQ(by_kernel.native_calls, 0u);
}
