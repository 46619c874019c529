#include "bios_study.h"

#include "base/host_services.h"
#include "bios/bios_call_hook.h"
#include "bios/bios_modules.h"
#include "board/guest_memory.h"
#include "bus/cycle_clock.h"
#include "bus/memory_bus.h"
#include "discovery.h"
#include "gpu/gpu.h"
#include "processor/interrupt_poll.h"
#include "processor/power_on.h"
#include "processor/scheduler.h"

#include <algorithm>
#include <csetjmp>
#include <cstring>
#include <fmt/format.h>
#include <map>
#include <set>
#include <stdexcept>

namespace {

constexpr u32 kernel_start = 0x500, kernel_limit = 0x10000; // games own the RAM behind
constexpr u64 start_up_cycles_max = 60ull * GUEST_CYCLES_PER_SECOND;

CpuContext machine;
jmp_buf shell_reached; // 1 = it was, 2 = it never will be
std::set<u32> called;  // physical

int watch_calls(CpuContext*, u32 target) {
    if (target == physical(shell_run)) longjmp(shell_reached, 1);
    if (cycle_counter > start_up_cycles_max) longjmp(shell_reached, 2);
    called.insert(target);
    return 0;
}

void start(const std::string& path) {
    static BiosImageInfo info;
    info.name = "studied image";
    headless_mode = 1;
    psx_bios_backend_activate(interpreted_bios_backend(&info));
    load_bios_file(path.c_str());
    psx_clock_reset();
    irq_state_reset();
    gpu_init();
    cpu_context_init(&machine);
    bios_call_hook_fn = watch_calls;
    switch (setjmp(shell_reached)) {
    case 0: psx_scheduler_run(&machine); [[fallthrough]];
    case 2: throw std::runtime_error(fmt::format("{}: the image doesn't reach its shell", path));
    }
    bios_call_hook_fn = nullptr;
}

u32 ram_word(u32 address) {
    u32 word;
    memcpy(&word, guest_ram + address, 4);
    return word;
}

// The place in the image that RAM from `start` on was copied from: where most of the first words agree.
u32 find_copy(const std::vector<u32>& rom, u32 start) {
    constexpr u32 sample = 256, good_enough = sample * 3 / 4;
    u32 best = 0, best_offset = 0;
    for (u32 offset = 0; offset + sample < rom.size(); offset++) {
        u32 same = 0;
        for (u32 i = 0; i < sample && same + sample - i > best; i++)
            same += rom[offset + i] == ram_word(start + 4 * i);
        if (same > best) best = same, best_offset = offset;
    }
    if (best < good_enough)
        throw std::runtime_error(fmt::format("no copy in the image of RAM at 0x{:X}", start));
    return best_offset * 4;
}

// How far the copy goes: variables in it have changed, and behind it agree nothing but zeros.
u32 copy_bytes(const std::vector<u32>& rom, u32 offset, u32 start, u32 limit) {
    constexpr u32 gap_max = 0x1000;
    u32 end = 0;
    for (u32 at = 0; start + at < limit && offset + at < rom_bytes && at < end + gap_max; at += 4) {
        const u32 word = rom[(offset + at) / 4];
        if (word && word != ~0u && word == ram_word(start + at)) end = at + 4;
    }
    return end;
}

void add_called_functions(BiosImage& image) {
    const GuestCode code = guest_code_of(image);
    for (const u32 target : called)
        if (const u32 pc = code.run_address(target)) image.entries.push_back(pc);
}

// Kernel code that no longer is what the image holds. A range never begins in a delay slot: nothing could
// go on there.
std::vector<AddressRange> rewritten_code(const BiosImage& image, const Discovery& found,
                                         const GuestCode& code) {
    constexpr u32 gap_max = 16;
    std::vector<AddressRange> ranges;
    for (u32 at = image.kernel.start; at < image.kernel.end; at += 4) {
        if (code.word(at) == ram_word(at) || !found.function_at(at)) continue;
        const u32 start = at > image.kernel.start && decode(code.word(at - 4)).transfers() ? at - 4 : at;
        if (!ranges.empty() && start <= ranges.back().end + gap_max)
            ranges.back().end = at + 4;
        else
            ranges.push_back({start, at + 4});
    }
    return ranges;
}

constexpr u32 nowhere = 0x80000FF0; // where calls into the kernel return to; nothing runs there
u32 handler_return;

int watch_handler(CpuContext* ctx, u32 target) {
    if (target != physical(nowhere)) return 0;
    handler_return = ctx->gpr[31];
    return 1;
}

u32 call_kernel(u32 function, std::initializer_list<u32> arguments) {
    std::copy(arguments.begin(), arguments.end(), machine.gpr + 4);
    machine.gpr[9] = function;
    machine.gpr[31] = nowhere;
    psx_bios_call_until(&machine, 0xB0, nowhere);
    return machine.gpr[2];
}

// Where the handler of an event returns to in the kernel: an event of our own is delivered to find out.
u32 find_deliver_event_return() {
    enum { deliver_event = 7, open_event, close_event, enable_event = 12, runs_handler = 0x1000 };
    constexpr u32 event_class = 0xF4000001, spec = 1;
    bios_call_hook_fn = watch_handler;
    const u32 event = call_kernel(open_event, {event_class, spec, runs_handler, nowhere});
    call_kernel(enable_event, {event});
    call_kernel(deliver_event, {event_class, spec});
    call_kernel(close_event, {event});
    bios_call_hook_fn = nullptr;
    return handler_return;
}

} // namespace

BiosImage study_bios(const std::string& path, const std::string& name, bool shipped) {
    BiosImage image;
    image.bytes = read_whole_file(path, rom_bytes);
    if (image.bytes.size() != rom_bytes)
        throw std::runtime_error(fmt::format("{}: not a BIOS image of 512 KB", path));
    image.name = name;
    image.shipped = shipped;

    start(path);
    const std::vector<u32> rom = words_of(image.bytes);
    image.kernel_rom_offset = find_copy(rom, kernel_start);
    image.kernel = {kernel_start,
                    kernel_start + copy_bytes(rom, image.kernel_rom_offset, kernel_start, kernel_limit)};
    image.shell_rom_offset = find_copy(rom, physical(shell_run));
    image.shell_bytes = copy_bytes(rom, image.shell_rom_offset, physical(shell_run), guest_ram_size);
    add_called_functions(image);

    const GuestCode code = guest_code_of(image);
    const Discovery found = discover(code, {});
    image.patched = rewritten_code(image, found, code);
    image.uncached_kernel_entry =
        found.far_jumps.count(0xA0000000 | kernel_start) ? 0xA0000000 | kernel_start : 0;
    if (!shipped) image.deliver_event_return = find_deliver_event_return();
    return image;
}
