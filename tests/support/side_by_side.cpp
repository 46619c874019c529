#include "support/side_by_side.h"

#include "board/guest_memory.h"
#include "bus/cycle_clock.h"
#include "bus/instruction_cache.h"
#include "bus/memory_bus.h"
#include "processor/exception_entries.h"
#include "processor/interpreter.h"
#include "processor/interpreter_calls.h"
#include "processor/interrupt_poll.h"
#include "processor/power_on.h"
#include "processor/precise_slices.h"

#include <algorithm>
#include <csetjmp>
#include <cstring>
#include <fmt/format.h>

namespace side_by_side {
namespace {

constexpr u32 transfers_max = 200;
constexpr u32 return_address = 0x80000100; // no code: the run ends when control gets there

struct Transfer {
    u32 target;
    u64 cycles;
    u32 registers[34]; // with HI and LO
    u64 stores;
};

struct Run {
    std::vector<Transfer> transfers;
    std::string end;
    u64 stores = 0;
    struct OldWord {
        u32 offset, word;
    };
    std::vector<OldWord> overwritten;
};

Run* run; // the one going on
const CompiledCode* running_code;
jmp_buf stop;

u64 mix(u64 hash, u64 value) { return (hash ^ value) * 0x9E3779B97F4A7C15 + (hash >> 29); }

bool in_ram(u32 address) { return address < 0xC0000000 && (address & 0x1FFFFFFF) < RAM_BYTES_MAX; }

[[noreturn]] void end_run(const std::string& reason) {
    run->end = reason;
    longjmp(stop, 1);
}

// Memory answers for itself.
bool is_device(u32 address) {
    const u32 physical = address & 0x1FFFFFFF;
    return run && physical >= RAM_BYTES_MAX && (physical & 0x1FF80000) != 0x1FC00000 &&
           (physical & 0x1FFFFC00) != 0x1F800000;
}

void note_store(u32 address, u32 value, u32 width) {
    run->stores = mix(mix(run->stores, (u64)address << 32 | value), width);
    if (!in_ram(address)) { // a device sees when it happens
        if (is_device(address)) run->stores = mix(run->stores, psx_current_cycle());
        return;
    }
    const u32 offset = address & 0x1FFFFFFF & guest_ram_mask;
    for (const auto& [start, end] : running_code->code)
        if (offset + width > start && offset < end) end_run("code overwritten");
    for (const u32 word : {offset & ~3u, (offset + width - 1) & ~3u & guest_ram_mask}) {
        u32 old;
        memcpy(&old, guest_ram + word, 4);
        run->overwritten.push_back({word, old});
    }
    memcpy(guest_ram + offset, &value, width);
}

void write32(u32 address, u32 value) { note_store(address, value, 4); }
void write16(u32 address, u32 value) { note_store(address, value & 0xFFFF, 2); }
void write8(u32 address, u32 value) { note_store(address, value & 0xFF, 1); }

void note_transfer(const CpuContext* ctx, u32 target) {
    Transfer transfer = {target, psx_current_cycle(), {}, run->stores};
    memcpy(transfer.registers, ctx->gpr, sizeof ctx->gpr);
    transfer.registers[32] = ctx->hi;
    transfer.registers[33] = ctx->lo;
    run->transfers.push_back(transfer);
    if (run->transfers.size() >= transfers_max) longjmp(stop, 1);
}

// With an interrupt pending, though not let through, every transfer polls and is compared. Without one
// compiled code passes most of them by, and what is left to compare are the ends of functions.
enum Polls { EVERY_POLL, QUIET_POLLS_PASS };

void run_compiled(const CompiledCode& code, CpuContext* ctx, u32 pc, Polls polls) {
    for (;;) {
        u32 resume = 0;
        GeneratedFunction* const function = code.find(pc, &resume);
        if (!function) return;
        ctx->resume_pc = resume;
        gen_call_depth++; // the game's own functions leave that to whoever calls them
        code.enter ? code.enter(ctx, pc) : function(ctx);
        gen_call_depth--;
        pc = ctx->resume_pc;
        if (polls == QUIET_POLLS_PASS) note_transfer(ctx, pc);
    }
}

void run_interpreted(const CompiledCode& code, CpuContext* ctx, u32 pc, Polls polls) {
    const bool notes_function = polls == QUIET_POLLS_PASS || code.polls_between_functions;
    u32 resume;
    while (code.find(pc, &resume)) {
        for (;;) {
            u32 next;
            const u32 at = pc;
            precise_slice_active = 1; // calls are plain jumps
            const int moved = psx_interp_step(ctx, pc, interp_fetch(pc), &next);
            precise_slice_active = 0;
            if (interp_fault.raised) end_run(interp_fault.message);
            pc = moved ? ctx->resume_pc : next;
            if (moved && (pc == 0x80000080 || pc == 0xBFC00180)) end_run("exception");
            if (moved || (notes_function && code.begins_function(pc))) {
                interp_commit_load(ctx);
                note_transfer(ctx, pc);
                if (at >> 28 != pc >> 28 || !code.find(pc, &resume)) break;
            }
        }
    }
}

void start_clock() {
    psx_clock_reset();
    cycle_counter = events_done_cycle = 1000;
    next_event_deadline = 40000; // ends the run, no device is part of this
    fast_m = 0;
    refresh_plain_timing();
    gen_call_depth = 0;
    interp_load_slot = {};
    interp_fault = {};
}

template <typename Work> Run record(CpuContext* ctx, Polls polls, Work&& work) {
    static Run current;
    current = {};
    run = &current;
    start_clock();
    ctx->cop0[COP0_CAUSE] = polls == EVERY_POLL ? CAUSE_IP2 : 0;
    if (!setjmp(stop)) work(ctx);
    run = nullptr;
    for (auto old = current.overwritten.rbegin(); old != current.overwritten.rend(); ++old)
        memcpy(guest_ram + old->offset, &old->word, 4);
    return current;
}

u32 random_pointer(std::mt19937& random) {
    const u32 segment = random() % 8 ? 0x80000000 : 0;
    return segment + 0x100000 + (random() & 0xFFFFC);
}

u32 random_value(std::mt19937& random) {
    switch (random() % 8) {
    case 0: return random();
    case 1: return random() & 0xFF;
    case 2: return (u32) - (i32)(random() & 0xFF);
    case 3: return random() % 3;
    case 4: return 0x1F800000 + (random() & 0x3FC);
    case 5: return 0x1F801000 + (random() & 0xFFC);
    default: return random_pointer(random);
    }
}

void randomise(CpuContext* ctx, std::mt19937& random) {
    cpu_context_init(ctx);
    ctx->write32 = write32;
    ctx->write16 = write16;
    ctx->write8 = write8;
    for (u32 n = 1; n < 32; n++) ctx->gpr[n] = random_value(random);
    ctx->gpr[29] = random_pointer(random) | 0x80000000;
    ctx->gpr[31] = return_address;
    ctx->cop0[COP0_SR] = 0; // exceptions go to RAM, interrupts are off
    ctx->hi = random();
    ctx->lo = random();
    switch (random() % 3) { // a load before the code may still be on its way, or its shadow
    case 0:
        ctx->pending_load_reg = (u8)(1 + random() % 31);
        ctx->load_latency = random() % 7;
        break;
    case 1:
        ctx->load_overlap_reg = (u8)(1 + random() % 31);
        ctx->load_countdown[ctx->load_overlap_reg] = (u8)(random() % 6);
        break;
    }
    ctx->hilo_ready_cycle = 1000 + random() % 20;
}

// Other code has taken some of the cache's lines, or all.
void forget_lines(std::mt19937& random) {
    if (random() % 4 == 0) return icache_reset();
    for (u32 line = 0; line < ICACHE_WORDS; line += 4)
        if (random() % 4 == 0) std::fill_n(icache_tags + line, 4, 1);
}

std::string difference(const Transfer& compiled, const Transfer& interpreted) {
    std::string text;
    const auto differs = [&](const std::string& what, u64 a, u64 b) {
        if (a != b) text += fmt::format(" {} {:#x} instead of {:#x};", what, a, b);
    };
    differs("target", compiled.target, interpreted.target);
    differs("cycles", compiled.cycles, interpreted.cycles);
    differs("stores", compiled.stores, interpreted.stores);
    for (u32 n = 0; n < 34; n++)
        differs(fmt::format("r{}", n), compiled.registers[n], interpreted.registers[n]);
    return text;
}

} // namespace

void fill_memory(u32 data_start, u32 data_end, std::mt19937& random) {
    for (u32 at = data_start & ~3u; at < data_end; at += 4) {
        const u32 word = random_value(random);
        memcpy(guest_ram + (at & guest_ram_mask), &word, 4);
    }
}

std::string compare(const CompiledCode& code, u32 entry, std::mt19937& random, Totals& totals) {
    static CpuContext start, ctx;
    running_code = &code;
    randomise(&start, random);
    forget_lines(random);
    u32 tags[ICACHE_WORDS];
    memcpy(tags, icache_tags, sizeof tags);

    const Polls polls = random() % 2 && !code.enter ? EVERY_POLL : QUIET_POLLS_PASS;
    ctx = start;
    const Run interpreted =
        record(&ctx, polls, [&](CpuContext* c) { run_interpreted(code, c, entry, polls); });
    memcpy(icache_tags, tags, sizeof tags);
    ctx = start;
    code.begin();
    const Run compiled = record(&ctx, polls, [&](CpuContext* c) { run_compiled(code, c, entry, polls); });

    totals.runs++;
    u32 from = entry;
    auto expected = interpreted.transfers.begin();
    for (const Transfer& transfer : compiled.transfers) {
        // Time and target find the same transfer in the other run.
        while (polls == QUIET_POLLS_PASS && expected != interpreted.transfers.end() &&
               (expected->cycles < transfer.cycles ||
                (expected->cycles == transfer.cycles && expected->target != transfer.target)))
            ++expected;
        if (expected == interpreted.transfers.end()) break;
        totals.transfers++;
        const std::string text = difference(transfer, *expected++);
        if (!text.empty()) return fmt::format("entry {:08x}, behind {:08x}:{}", entry, from, text);
        from = transfer.target;
    }
    // Compiled code traps where the interpreter wraps around, the interpreter where game code doesn't look.
    if (polls == EVERY_POLL && compiled.transfers.size() != interpreted.transfers.size() &&
        compiled.end.empty() && interpreted.end.empty())
        return fmt::format("entry {:08x}: {} transfers compiled, {} interpreted, behind {:08x}", entry,
                           compiled.transfers.size(), interpreted.transfers.size(), from);
    return {};
}

// Inlined word loads take RAM's echo at 0xC0000000 for RAM, the bus doesn't. No guest looks there.
u32 readable(u32 address) {
    return run && (address & 0x1FFFFFFF) < RAM_BYTES_MAX ? address & 0x1FFFFFFF : address;
}

u32 device_answer(u32 address) {
    io_access_count++; // changes with time: no round of a loop is like another
    return (u32)mix(address, psx_current_cycle());
}

} // namespace side_by_side

using namespace side_by_side;

extern "C" {

u32 __real_psx_read32(u32 address);
u32 __real_psx_read16(u32 address);
u32 __real_psx_read8(u32 address);
int __real_psx_checkpoint(CpuContext* ctx);
void __real_run_due_events();

u32 __wrap_psx_read32(u32 address) {
    return is_device(address) ? device_answer(address) : __real_psx_read32(readable(address));
}
u32 __wrap_psx_read16(u32 address) {
    return is_device(address) ? device_answer(address) & 0xFFFF : __real_psx_read16(readable(address));
}
u32 __wrap_psx_read8(u32 address) {
    return is_device(address) ? device_answer(address) & 0xFF : __real_psx_read8(readable(address));
}

int __wrap_psx_checkpoint(CpuContext* ctx) {
    if (!run) return __real_psx_checkpoint(ctx);
    if (ctx->cop0[COP0_CAUSE] & CAUSE_IP2) note_transfer(ctx, checkpoint_target_pc);
    return 0;
}

void __wrap_run_due_events() {
    if (run) end_run("time is up");
    __real_run_due_events();
}

int __wrap_psx_syscall(CpuContext*, u32) { end_run("SYSCALL"); }
void __wrap_psx_break_exception(CpuContext*, u32, u32) { end_run("BREAK"); }
void __wrap_psx_overflow_exception(CpuContext*) { end_run("overflow"); }
void __wrap_psx_address_error(CpuContext*, u32, u32) { end_run("misaligned"); }
}
