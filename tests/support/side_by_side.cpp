/*
 * Runs compiled code and the interpreter from the same random machine and reports where they first
 * differ. compare draws the conditions and the start; compare_runs lets the interpreter go first,
 * puts memory back, runs the compiled code and matches the transfers of control that both have
 * noted. The __wrap_ functions at the end stand in for bus, clock and exceptions while `run` is
 * set, and pass calls on otherwise. Because run, conditions and running_code are shared globals,
 * one comparison can go on at a time.
 */
#include "support/side_by_side.h"

#include "board/guest_memory.h"
#include "bus/cycle_clock.h"
#include "bus/instruction_cache.h"
#include "bus/memory_bus.h"
#include "bus/quiet_stack.h"
#include "processor/direct_calls.h"
#include "processor/exception_entries.h"
#include "processor/game_entry.h"
#include "processor/interpreter.h"
#include "processor/interpreter_calls.h"
#include "processor/interrupt_poll.h"
#include "processor/power_on.h"
#include "processor/precise_slices.h"

#include <algorithm>
#include <csetjmp>
#include <cstring>
#include <fmt/format.h>
#include <utility>

namespace side_by_side {
namespace {

constexpr u32 transfers_max = 200;
constexpr u32 return_address = 0x80000100; // no code: the run ends when control gets there
constexpr u64 start_cycle = 1000, longest_run = 40000;
constexpr u32 changed_by_events = 22; // s6: so many words from there on
constexpr u32 changed_words = 16;

// The state at one transfer of control. `stores` is a hash over the stores so far, mixed with
// their number, so two runs agree here only if their store histories do.
struct Transfer {
    u32 target;
    u64 cycles;
    u32 registers[34]; // with HI and LO
    u64 stores;
    bool optional; // compiled code may stay in its function here, and nobody notes it
};

// Either an interrupt is pending all the time, though not let through: then every transfer polls and is
// compared. Or compiled code passes most polls by, until a device has an event.
struct Conditions {
    bool every_poll;
    bool watched_stores; // each goes through the context's own functions
    bool host_calls;     // compiled functions call each other: only where all of them come back is compared
    // Ascending cycle numbers. The last one is no ordinary event: it ends the run.
    std::vector<u64> events;
};

struct Run {
    std::vector<Transfer> transfers;
    std::string end;
    u64 stores = 0, count_before = 0;
    size_t events = 0; // that have been
    CpuContext* ctx = nullptr;
    struct OldWord {
        u8* place;
        u32 word;
    };
    std::vector<OldWord> overwritten, left; // before the run, and after it
    // Counts the transfers that aren't optional; transfers_max limits these alone.
    u32 compared = 0;
};

// Null between runs, which is how the __wrap_ functions know to call the real ones.
Run* run; // the one going on
const Conditions* conditions;
const CompiledCode* running_code;
jmp_buf stop;

// The order matters: the same stores in another order give another hash.
u64 mix(u64 hash, u64 value) { return (hash ^ value) * 0x9E3779B97F4A7C15 + (hash >> 29); }

// The mask drops the segment, so 0x80100000 and 0xA0100000 both mean RAM offset 0x100000.
bool in_ram(u32 address) { return address < 0xC0000000 && (address & 0x1FFFFFFF) < RAM_BYTES_MAX; }

// Jumps straight back to the setjmp in record, from however deep in compiled or interpreted code.
// Nothing after a call of it runs.
[[noreturn]] void end_run(const std::string& reason) {
    run->end = reason;
    longjmp(stop, 1);
}

// Memory answers for itself.
bool is_device(u32 address) {
    // Leaves out RAM, the ROM at 0x1FC00000 and the scratchpad's 1 KB at 0x1F800000. 0x1F801070,
    // for one, is a device. Without a run the answer is no, so the real bus handles the address.
    const u32 physical = address & 0x1FFFFFFF;
    return run && physical >= RAM_BYTES_MAX && (physical & 0x1FF80000) != 0x1FC00000 &&
           (physical & 0x1FFFFC00) != 0x1F800000;
}

// Notes the whole aligned words that the store touches before it changes them. A byte at offset 5
// saves the word at 4; a word stored twice is listed twice, which put_back relies on.
void overwrite(u8* place, u32 value, u32 width) {
    u8* const word = place - ((uintptr_t)place & 3);
    for (u8* at = word; at < place + width; at += 4) {
        u32 old;
        memcpy(&old, at, 4);
        run->overwritten.push_back({at, old});
    }
    memcpy(place, &value, width);
}

void note_store(u32 address, u32 value, u32 width) {
    guest_store_count++;
    // Compiled code may make plain stores past the bus, so their addresses and values enter the
    // hash only when the context's functions see them. Device stores enter it in either case.
    if (conditions->watched_stores || is_device(address))
        run->stores = mix(mix(run->stores, (u64)address << 32 | value), width);
    if (is_device(address)) run->stores = mix(run->stores, psx_current_cycle()); // it sees when it happens
    // The mask finds the offset and aligns it in one step: 1024 - 4 = 0x3FC for a word.
    if ((address & 0x1FFFFC00) == 0x1F800000)
        overwrite(scratchpad + (address & (SCRATCHPAD_BYTES - width)), value, width);
    if (!in_ram(address)) return;
    const u32 offset = address & 0x1FFFFFFF & guest_ram_mask;
    // The compiled form can't follow a change to its own code, so the run ends before the store is
    // made. The transfers noted until then are still compared.
    for (const auto& [start, end] : running_code->code)
        if (offset + width > start && offset < end) end_run("code overwritten");
    overwrite(guest_ram + offset, value, width);
}

void write32(u32 address, u32 value) { note_store(address, value, 4); }
// Cut to the width, as the unused upper half of the register must not count as a difference.
void write16(u32 address, u32 value) { note_store(address, value & 0xFFFF, 2); }
void write8(u32 address, u32 value) { note_store(address, value & 0xFF, 1); }

void note_transfer(const CpuContext* ctx, u32 target, bool optional = false) {
    Transfer transfer = {target, psx_current_cycle(), {}, run->stores, optional};
    memcpy(transfer.registers, ctx->gpr, sizeof ctx->gpr);
    transfer.registers[32] = ctx->hi;
    transfer.registers[33] = ctx->lo;
    // The number of stores counts even where the hash hasn't seen them singly.
    transfer.stores = mix(transfer.stores, guest_store_count - run->count_before);
    run->transfers.push_back(transfer);
    if (!optional && ++run->compared >= transfers_max) longjmp(stop, 1);
}

// What the handler of an interrupt does to code that waits for it.
void change_looked_at_words(const CpuContext* ctx) {
    // Both runs do this at the same poll. Going through note_store puts the change into the list
    // that is undone later. A pointer below 1 MB, or too close to the end of RAM, changes nothing.
    const u32 first = ctx->gpr[changed_by_events] & guest_ram_mask & ~3u;
    if (first < 0x100000 || first + 4 * changed_words > guest_ram_size) return;
    for (u32 at = first; at < first + 4 * changed_words; at += 4)
        note_store(0x80000000 + at, (u32)mix(at, run->events), 4);
}

// It asks, but the controller's own registers show nothing: code in libraries looks there first.
void ask_for_interrupt(CpuContext* ctx, bool wanted) {
    ctx->cop0[COP0_CAUSE] = wanted ? CAUSE_IP2 : 0;
    end_quiet_time();
}

// The interpreter calls this after its transfers, compiled code through the wrapped checkpoint, so
// both note under one rule. With every_poll the request stays up and each call notes a transfer;
// otherwise it is withdrawn until the next event. The last transfer is noted before time is up, so
// that it gets compared.
void poll(CpuContext* ctx, u32 target) {
    if (!(ctx->cop0[COP0_CAUSE] & CAUSE_IP2)) return;
    note_transfer(ctx, target);
    if (run->events == conditions->events.size()) end_run("time is up");
    if (conditions->every_poll) return;
    change_looked_at_words(ctx);
    ask_for_interrupt(ctx, false);
}

// The tables have one place for each word of code: 0x80010000 is entry 0x4000. Records with a
// resume_pc lie inside a function, so they get no direct function. Without a game the loop does
// nothing.
void allow_host_calls(const GameModule* game, bool allowed) {
    for (u32 i = 0; game && i < game->entry_count; i++) {
        const GameEntryRecord* const entry = &game->entry_table[i];
        const u32 word = (entry->address - 0x80000000) / 4;
        direct_entries[word] = allowed ? entry : nullptr;
        direct_functions[word] = allowed && !entry->resume_pc ? entry->function : nullptr;
    }
}

// As the dispatcher does while nobody looks and no device is due.
void begin_host_calls(CpuContext* ctx) {
    if (!quiet_limit) psx_quiet_poll(ctx, 0);
    call_limit = quiet_limit;
    // A mark 16 KB further down the host's stack than this frame.
    call_stack_end = (char*)__builtin_frame_address(0) - 16384;
    last_function_sp = ctx->gpr[29];
}

// Goes from function to function, taking the next pc from resume_pc, until no code is found there,
// as at return_address.
void run_compiled(const CompiledCode& code, CpuContext* ctx, u32 pc) {
    for (;;) {
        u32 resume = 0;
        GeneratedFunction* const function = code.find(pc, &resume);
        if (!function) return;
        ctx->resume_pc = resume;
        if (conditions->host_calls) begin_host_calls(ctx);
        gen_call_depth++; // the game's own functions leave that to whoever calls them
        code.enter ? code.enter(ctx, pc) : function(ctx);
        gen_call_depth--;
        pc = ctx->resume_pc;
        // With every_poll the checkpoint has noted the transfer already.
        if (!conditions->every_poll) note_transfer(ctx, pc);
    }
}

// The mask 62 ignores bit 0, so function codes 8 (JR) and 9 (JALR) both pass.
bool always_leaves_function(u32 word) { // JR, JALR, JAL
    return word >> 26 == 3 || (word >> 26 == 0 && (word & 62) == 8);
}

// Steps through single instructions but notes transfers where compiled code would: at jumps out of
// a function and where control runs on into the next one. The inner loop stays with one function,
// the outer one looks up the next.
void run_interpreted(const CompiledCode& code, CpuContext* ctx, u32 pc) {
    u32 resume;
    while (GeneratedFunction* const function = code.find(pc, &resume)) {
        for (;;) {
            u32 next;
            const u32 at = pc, word = interp_fetch(pc);
            precise_slice_active = 1; // calls are plain jumps
            const int moved = psx_interp_step(ctx, pc, word, &next);
            precise_slice_active = 0;
            if (interp_fault.raised) end_run(interp_fault.message);
            pc = moved ? ctx->resume_pc : next;
            if (moved && (pc == 0x80000080 || pc == 0xBFC00180)) end_run("exception");
            const bool runs_on = !moved && code.begins_function(pc);
            // Neither a jump nor the start of another function: nothing to note.
            if (!moved && !runs_on) continue;
            // A load still on its way and cycles not yet counted have to be settled first, or the
            // noted registers and time would lag behind.
            interp_commit_load(ctx);
            psx_flush_cycles();
            if (moved || code.polls_between_functions) poll(ctx, pc);
            // A branch that lands in the same function goes unnoted. JR, JALR and JAL leave the
            // compiled function even when they lead back into it, so they don't count as staying.
            const bool stays = moved && !always_leaves_function(word) && code.find(pc, &resume) == function;
            // Optional where compiled code may go on without coming back to run_compiled, as with
            // a plain branch to another function or with host calls.
            if (!conditions->every_poll && !stays)
                note_transfer(ctx, pc, code.enter || conditions->host_calls || !always_leaves_function(word));
            if (at >> 28 != pc >> 28 || code.find(pc, &resume) != function) break;
        }
    }
}

// Gives both runs the same clock. `run` has to be set already, since count_before is written here.
void start_clock() {
    psx_clock_reset();
    cycle_counter = events_done_cycle = start_cycle;
    schedule_next_event();
    fast_m = 0;
    refresh_plain_timing();
    gen_call_depth = 0;
    interp_load_slot = {};
    interp_fault = {};
    run->count_before = ++guest_store_count; // nothing is as in the run before
}

// Backwards, so that the oldest value wins. A word that went 5, 6, 7 is listed as 5 and 6; this
// writes 6, then 5.
void put_back(const std::vector<Run::OldWord>& words) {
    for (auto old = words.rbegin(); old != words.rend(); ++old) memcpy(old->place, &old->word, 4);
}

template <typename Work> Run record(CpuContext* ctx, Work&& work) {
    // Static, because a local changed between setjmp and longjmp would have no certain value
    // afterwards.
    static Run current;
    current = {};
    current.ctx = ctx;
    run = &current;
    current_ctx = ctx;
    ask_for_interrupt(ctx, conditions->every_poll);
    start_clock();
    if (!setjmp(stop)) work(ctx);
    run = nullptr;
    // The jump may have come out of the middle of event processing, which then had no chance to
    // clear this.
    in_event_processing = 0;
    // Read before anything is put back, so these are the final values.
    for (Run::OldWord word : current.overwritten) {
        memcpy(&word.word, word.place, 4);
        current.left.push_back(word);
    }
    return current;
}

// A word-aligned address from 0x100000 to 0x1FFFFC, one time in eight through the segment at 0.
u32 random_pointer(std::mt19937& random) {
    const u32 segment = random() % 8 ? 0x80000000 : 0;
    return segment + 0x100000 + (random() & 0xFFFFC);
}

// Favours values that code treats in special ways: small numbers of either sign, 0 to 2, and
// addresses of the scratchpad, devices and RAM. Case 2 turns 5 into 0xFFFFFFFB.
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
    if (conditions->watched_stores) {
        ctx->write32 = write32;
        ctx->write16 = write16;
        ctx->write8 = write8;
    }
    // Starts at 1, since register 0 is zero on this processor.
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
    // HI and LO may be ready up to 19 cycles after the start at 1000, so early reads of them have
    // to wait.
    ctx->hilo_ready_cycle = 1000 + random() % 20;
}

// Other code has taken some of the cache's lines, or all.
void forget_lines(u32* tags, std::mt19937& random) {
    const bool all = random() % 4 == 0;
    for (u32 line = 0; line < ICACHE_WORDS; line += 4)
        if (all || random() % 4 == 0) std::fill_n(tags + line, 4, 1);
}

// Lists what differs, or gives an empty text. HI and LO appear as r32 and r33.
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
    // Random words of the same kinds as the registers, so that what the code loads can often serve
    // as an address.
    for (u32 at = data_start & ~3u; at < data_end; at += 4) {
        const u32 word = random_value(random);
        memcpy(guest_ram + (at & guest_ram_mask), &word, 4);
    }
}

Conditions random_conditions(const CompiledCode& code, std::mt19937& random) {
    Conditions chosen{random() % 2 && !code.enter, random() % 3 == 0, false, {}};
    // Needs the game's entry table. It is left out with every_poll, where transfers are compared
    // at each poll.
    chosen.host_calls = code.game && !chosen.every_poll && random() % 3;
    const u64 longest = chosen.host_calls ? longest_run * 3 / 5 : longest_run;
    if (!code.enter)
        for (u64 cycle = start_cycle; cycle < start_cycle + longest / 2;) {
            // Gaps of up to 60, 1500 or 12000 cycles. Events stay in order even with host calls:
            // the last one drawn is at most 12999 + 12000 = 24999, and the end comes at 1000 +
            // 24000 = 25000.
            const u32 kind = random() % 3;
            cycle += 1 + random() % (kind == 0 ? 60 : kind == 1 ? 1500 : 12000);
            chosen.events.push_back(cycle);
        }
    chosen.events.push_back(start_cycle + longest);
    return chosen;
}

// What compiled code has left in memory; it may have stored past the bus.
std::string memory_difference(const Run& interpreted) {
    // Has to run while memory still holds what compiled code left, so before put_back.
    for (const Run::OldWord& expected : interpreted.left) {
        u32 word;
        memcpy(&word, expected.place, 4);
        if (word == expected.word) continue;
        const bool pad = expected.place >= scratchpad && expected.place < scratchpad + SCRATCHPAD_BYTES;
        return fmt::format(" {} {:#x} holds {:#x} instead of {:#x};", pad ? "scratchpad" : "RAM",
                           expected.place - (pad ? scratchpad : guest_ram), word, expected.word);
    }
    return {};
}

// The machine as both runs find it.
struct Start {
    CpuContext ctx;
    u32 entry, tags[ICACHE_WORDS];
};

template <typename Work> Run run_from(const Start& start, Work&& work) {
    // A copy, so that the first run leaves the start untouched for the second. The cache tags are
    // set again for the same reason: they decide what fetches cost.
    static CpuContext ctx;
    ctx = start.ctx;
    memcpy(icache_tags, start.tags, sizeof start.tags);
    return record(&ctx, work);
}

// The first difference, empty when there is none.
std::string compare_runs(const CompiledCode& code, const Start& start, Totals& totals) {
    const Run interpreted =
        run_from(start, [&](CpuContext* ctx) { run_interpreted(code, ctx, start.entry); });
    // The compiled run has to find memory as the interpreter found it.
    put_back(interpreted.overwritten);
    code.begin();
    allow_host_calls(code.game, conditions->host_calls);
    const Run compiled = run_from(start, [&](CpuContext* ctx) { run_compiled(code, ctx, start.entry); });
    allow_host_calls(code.game, false);
    const std::string memory = memory_difference(interpreted);
    put_back(compiled.overwritten);
    // Once more, because stores that compiled code made past the bus aren't in its own list. The
    // interpreter's list covers those words.
    put_back(interpreted.overwritten);

    totals.runs++;
    const Transfer* last = nullptr;
    const auto place = [&] {
        return fmt::format("entry {:08x}, behind {:08x} at {}:", start.entry,
                           last ? last->target : start.entry, last ? last->cycles : start_cycle);
    };
    auto expected = interpreted.transfers.begin();
    const auto end = interpreted.transfers.end();
    // Passes over optional transfers that compiled code didn't make. If the interpreter noted
    // optional A and B, then C, and compiled code B and C, A is skipped and the other two are
    // compared. A transfer that isn't optional stops it.
    const auto skip_until = [&](auto same) {
        while (expected != end && expected->optional && !same(*expected)) ++expected;
    };
    for (const Transfer& transfer : compiled.transfers) {
        skip_until(
            [&](const Transfer& t) { return t.cycles == transfer.cycles && t.target == transfer.target; });
        // Compiled code has gone further than the interpreter; whether that counts is decided
        // below.
        if (expected == end) break;
        totals.transfers++;
        const std::string text = difference(transfer, *expected++);
        if (!text.empty()) return fmt::format("{}{} towards {:08x}", place(), text, transfer.target);
        last = &transfer;
    }
    // Compiled code traps where the interpreter wraps around, the interpreter where game code doesn't look.
    const auto whole = [](const Run& run) {
        // A run cut short by the limit or by an exception says nothing about the transfers missing
        // at its end.
        return run.compared < transfers_max && (run.end.empty() || run.end == "time is up");
    };
    if (!whole(compiled) || !whole(interpreted) || code.enter) return {};
    // Nothing matches, so this drops the optional transfers left at the end.
    skip_until([](const Transfer&) { return false; });
    if (expected != end) return fmt::format("{} no transfer to {:08x}", place(), expected->target);
    // `last` falls short of the final transfer when the loop broke off early.
    if (!compiled.transfers.empty() && last != &compiled.transfers.back())
        return fmt::format("{} a transfer too many", place());
    return memory.empty() ? memory : place() + memory;
}

// Another event, at each cycle in turn, lets the runs be compared earlier.
std::string first_difference(const CompiledCode& code, const Start& start, const std::string& known) {
    const std::vector<u64> events = conditions->events;
    Totals ignored{};
    // Moves the end forward cycle by cycle: with events at 1040 and 1500, cycle 1200 gives 1040
    // and 1200. The first cycle that shows a difference is the closest to its cause. That may take
    // tens of thousands of runs, but happens after a failure only.
    for (u64 cycle = start_cycle + 1; cycle < events.back() && !code.enter; cycle++) {
        Conditions earlier = *conditions;
        earlier.events.clear();
        std::ranges::copy_if(events, std::back_inserter(earlier.events), [=](u64 e) { return e < cycle; });
        earlier.events.push_back(cycle);
        // compare_runs reads the global, which must point back to the outer conditions before
        // `earlier` goes away.
        const Conditions* const outer = std::exchange(conditions, &earlier);
        const std::string text = compare_runs(code, start, ignored);
        conditions = outer;
        if (!text.empty()) return text;
    }
    return known;
}

std::string compare(const CompiledCode& code, u32 entry, std::mt19937& random, Totals& totals) {
    static Start start;
    const Conditions chosen = random_conditions(code, random);
    // Set before randomise, which looks at watched_stores.
    conditions = &chosen;
    running_code = &code;
    start.entry = entry;
    memcpy(start.tags, icache_tags, sizeof start.tags); // as the run before has left them
    forget_lines(start.tags, random);
    randomise(&start.ctx, random);
    // After randomise, so that the code's own choice of registers stands.
    if (code.registers) code.registers(&start.ctx, random);
    for (const auto& [first, end] : code.code)
        for (u32 block = first >> GUARD_SHIFT; block <= (end - 1) >> GUARD_SHIFT; block++)
            guarded_blocks[block] = 1;
    forget_quiet_stack();
    const std::string text = compare_runs(code, start, totals);
    return text.empty() ? text : first_difference(code, start, text);
}

// Inlined word loads take RAM's echo at 0xC0000000 for RAM, the bus doesn't. No guest looks there.
u32 readable(u32 address) {
    // 0xC0100000 becomes 0x100000, so the bus answers as an inlined load would.
    return run && (address & 0x1FFFFFFF) < RAM_BYTES_MAX ? address & 0x1FFFFFFF : address;
}

// Some answer the same until there is an event; the others change with time.
u32 device_answer(u32 address) {
    io_access_count++;
    const u64 now = psx_current_cycle();
    // Most answers are mixed from address and cycle, so a read at the wrong time shows up in a
    // register. The sixteen bytes at 0x1F801070 depend on the number of past events instead, and
    // such reads count as steady.
    if ((address & 0x1FFFFFF0) != 0x1F801070) return (u32)mix(address, now);
    steady_read_count++;
    return (u32)mix(address, (u64)std::ranges::count_if(conditions->events, [=](u64 c) { return c <= now; }));
}

} // namespace side_by_side

using namespace side_by_side;

extern "C" {

// The linker's --wrap option sends calls of psx_read32 to __wrap_psx_read32 and keeps the original
// reachable under the __real_ name; the others work alike.
u32 __real_psx_read32(u32 address);
u32 __real_psx_read16(u32 address);
u32 __real_psx_read8(u32 address);
void __real_psx_write32(u32 address, u32 value);
void __real_psx_write16(u32 address, u32 value);
void __real_psx_write8(u32 address, u32 value);
int __real_psx_checkpoint(CpuContext* ctx);
void __real_vblank_check();
u32 __real_cycles_to_frame_end();

u32 __wrap_psx_read32(u32 address) {
    return is_device(address) ? device_answer(address) : __real_psx_read32(readable(address));
}
u32 __wrap_psx_read16(u32 address) {
    return is_device(address) ? device_answer(address) & 0xFFFF : __real_psx_read16(readable(address));
}
u32 __wrap_psx_read8(u32 address) {
    return is_device(address) ? device_answer(address) & 0xFF : __real_psx_read8(readable(address));
}

void __wrap_psx_write32(u32 address, u32 value) {
    // During a run device stores go into the hash alone and reach no device.
    run ? write32(address, value) : __real_psx_write32(address, value);
}
void __wrap_psx_write16(u32 address, u32 value) {
    run ? write16(address, value) : __real_psx_write16(address, value);
}
void __wrap_psx_write8(u32 address, u32 value) {
    run ? write8(address, value) : __real_psx_write8(address, value);
}

int __wrap_psx_checkpoint(CpuContext* ctx) {
    if (!run) return __real_psx_checkpoint(ctx);
    // The noted cycle would be too early without this.
    psx_flush_cycles(); // as the real one begins
    poll(ctx, checkpoint_target_pc);
    return 0;
}

// The events of a run take the place of the ends of frames.
void __wrap_vblank_check() {
    if (!run) return __real_vblank_check();
    const std::vector<u64>& events = conditions->events;
    // Several events may have come due since the last look.
    while (run->events < events.size() && events[run->events] <= cycle_counter) {
        run->events++;
        ask_for_interrupt(run->ctx, true);
    }
    // Such code has a single event, the end, and it takes effect here rather than at a poll.
    if (running_code->enter && run->events == events.size()) end_run("time is up");
}
u32 __wrap_cycles_to_frame_end() {
    if (!run) return __real_cycles_to_frame_end();
    // After the last event a distance far enough away that nothing more comes due soon.
    return run->events < conditions->events.size() ? (u32)(conditions->events[run->events] - cycle_counter)
                                                   : (u32)longest_run;
}

// An exception ends the run, and the transfers before it are still compared. No return value is
// needed, as end_run doesn't come back.
int __wrap_psx_syscall(CpuContext*, u32) { end_run("SYSCALL"); }
void __wrap_psx_break_exception(CpuContext*, u32, u32) { end_run("BREAK"); }
void __wrap_psx_overflow_exception(CpuContext*) { end_run("overflow"); }
void __wrap_psx_address_error(CpuContext*, u32, u32) { end_run("misaligned"); }
}
