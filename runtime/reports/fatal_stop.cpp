// Every end of a run passes through here: fatal stops, crashes, signals and exit() write the same report.
#include "reports/fatal_stop.h"
#include "base/fatal_halt.h"
#include "base/host_services.h"
#include "board/cpu_context.h"
#include "board/game_addresses.h"
#include "board/guest_memory.h"
#include "board/report_text.h"
#include "bus/memory_bus.h"
#include "processor/diagnostics_counters.h"
#include "processor/game_entry.h"
#include "processor/interpreter.h"
#include "processor/recompiled/abi_table.h"
#include "processor/recompiled/generated_module.h"
#include "processor/recompiled/native_overlays.h"
#include "reports/diagnostics_file.h"
#include "reports/exit_deadline.h"
#include "reports/freeze_dump.h"
#include "reports/memory_samples.h"
#include <algorithm>
#include <chrono>
#include <mutex>
#include <stdarg.h>
#include <stdlib.h>
#include <string.h>
#include <time.h>
#include <unistd.h>

const char* exit_origin = "unknown";
volatile sig_atomic_t exit_requested;

enum { REPORT_SECONDS = 3 };

// Static, because the report is also built in crash handlers, where the heap may be broken and the
// stack may have just 256 KB.
static char report_buffer[8 << 20];
static ReportText report = {report_buffer, sizeof report_buffer};

// Appends to the shared report. The result is the length that add_list() gave, even for a piece
// that was left out, so it doesn't tell whether the text went in; report.length does.
int report_printf(const char* format, ...) {
    va_list arguments;
    va_start(arguments, format);
    const int before = report.length, wanted = report.add_list(format, arguments);
    va_end(arguments);
    if (wanted > report.length - before) report.length = before; // a piece that doesn't fit is left out
    return wanted;
}

// Text for a JSON string. Control characters are dropped, or become `control` when that isn't 0.
static const char* escaped(char* out, size_t size, const char* text, char control) {
    size_t length = 0;
    // Room for two characters and the end mark is kept: with size 8 the last round starts at
    // length 5, an escaped pair fills 5 and 6, and the 0 goes to 7. Longer text is cut off there,
    // and never inside a pair.
    for (; *text && length + 2 < size; text++) {
        const char c = *text;
        // Without the cast, bytes from 0x80 up, as in UTF-8, would be negative where char is
        // signed, and count as control characters.
        if ((u8)c < 0x20) {
            if (control) out[length++] = control;
            continue;
        }
        if (c == '"' || c == '\\') out[length++] = '\\';
        out[length++] = c;
    }
    out[length] = 0;
    return out;
}

void report_ram_peek(const char* name, u32 address, u32 length, int leading_comma) {
    if (leading_comma) report.add(",");
    report.add_ram_peek(name, address, length);
}

u32 report_jal_target(u32 return_address) {
    // Below 8 the subtraction would wrap around to the top of the address space.
    if (return_address < 8) return 0;
    // A MIPS call returns behind its delay slot, so the call stands 8 bytes before the return
    // address. For 0x80012348 that is 0x80012340; the word 0x0C004000 there has opcode 3, and its
    // low 26 bits times 4, with the top four bits of the call's address, give 0x80010000. A call
    // through a register has another opcode and gives 0.
    const u32 call = (return_address & ~3u) - 8, word = report_word_at(call), opcode = word >> 26;
    return opcode == 2 || opcode == 3 ? (call & 0xF0000000) | (word & 0x03FFFFFF) << 2 : 0;
}

// gmtime_r takes the lock of the time zones, which the crashed code may hold.
static void write_timestamp(char* buffer, int size) {
    using namespace std::chrono;
    const sys_seconds now{seconds{time(nullptr)}};
    // Whole days give the date and the rest gives the clock: 90061 seconds are day 1 and 3661
    // seconds, so 1970-01-02T01:01:01Z.
    const sys_days day = floor<days>(now);
    const year_month_day date = day;
    const hh_mm_ss clock{now - day};
    ReportText{buffer, size}.add("%04d-%02u-%02uT%02d:%02d:%02dZ", (int)date.year(), (unsigned)date.month(),
                                 (unsigned)date.day(), (int)clock.hours().count(),
                                 (int)clock.minutes().count(), (int)clock.seconds().count());
}

static void report_header(const char* reason) {
    char text[384], degraded[640], timestamp[32];
    write_timestamp(timestamp, sizeof timestamp);
    // Line breaks simply vanish from the reason, while the degraded reason below gets a space for
    // each, which keeps its words apart.
    escaped(text, sizeof text, reason, 0);
    const InterpRunFault& fault = interp_run_fault;
    report_printf(
        "{\n  \"reason\": \"%s\",\n  \"exit_origin\": \"%s\",\n  \"autocompile_degraded\": %d,\n"
        "  \"autocompile_degraded_reason\": \"%s\",\n  \"build\": \"%s\",\n  \"timestamp\": \"%s\",\n",
        text[0] ? text : "(unknown)", exit_origin, autocompile_degraded_reason[0] != 0,
        escaped(degraded, sizeof degraded, autocompile_degraded_reason, ' '),
        PROGRAM_VERSION " (" __DATE__ " " __TIME__ ")", timestamp);
    report_printf("  \"frame\": %llu,\n  \"dispatch_depth\": %d,\n  \"last_func_addr\": \"0x%08X\",\n"
                  "  \"last_store_pc\": \"0x%08X\",\n",
                  (unsigned long long)frame_number, dispatch_depth, dispatch_key, store_pc);
    report_printf(
        "  \"interp_unsupported\": {\n    \"midblock_count\": %llu,\n    \"pc\": \"0x%08X\",\n"
        "    \"insn\": \"0x%08X\",\n    \"reason\": \"%s\",\n    \"block_entry\": \"0x%08X\",\n"
        "    \"entry_ra\": \"0x%08X\",\n    \"entry_sp\": \"0x%08X\",\n    \"insns_into_block\": %u\n  },\n",
        (unsigned long long)fault.count, fault.pc, fault.word, fault.message ? fault.message : "(none)",
        fault.entry, fault.entry_ra, fault.entry_sp, fault.instructions);
}

static void report_cpu() {
    // One copy of the pointer, so that the null check and all reads below mean the same context.
    const CpuContext* const ctx = current_ctx;
    if (!ctx) {
        report_printf("  \"cpu\": null,\n");
        return;
    }
    // Bit 0 of the status register is the current interrupt enable and bit 10 the mask of the line
    // that the console's hardware interrupts use: 0x401 shows both "iec" and "im2" as 1.
    const u32 sr = ctx->cop0[COP0_SR];
    report_printf(
        "  \"cpu\": {\n    \"pc\": \"0x%08X\",\n    \"hi\": \"0x%08X\",\n    \"lo\": \"0x%08X\",\n"
        "    \"sr\": \"0x%08X\",\n    \"cause\": \"0x%08X\",\n    \"epc\": \"0x%08X\",\n    \"iec\": %u,\n"
        "    \"im2\": %u,\n    \"gpr\": [",
        ctx->resume_pc, ctx->hi, ctx->lo, sr, ctx->cop0[COP0_CAUSE], ctx->cop0[COP0_EPC], sr & 1,
        sr >> 10 & 1);
    for (int r = 0; r < 32; r++) report_printf("%s\"0x%08X\"", r ? "," : "", ctx->gpr[r]);
    report_printf("]\n  },\n");
}

static void report_memory() {
    // Without a context both registers count as 0. report_jal_target() then gives 0 as well, and
    // "jal_target" is written with length 0, so the object keeps the same five names in every
    // report.
    const u32 ra = current_ctx ? current_ctx->gpr[31] : 0;
    const u32 s0 = current_ctx ? current_ctx->gpr[16] : 0;
    const u32 callee = report_jal_target(ra);
    report_printf("  \"ram_peeks\": {");
    report_ram_peek("ra", address_before(ra, 32), 64, 0);
    report_ram_peek("s0", address_before(s0, 16), 48, 1);
    report_ram_peek("jal_target", callee, callee ? 64 : 0, 1);
    report_ram_peek("overlay_80165000", GAME_OVERLAY, 64, 1);
    report_ram_peek("scratchpad", 0x1F800000, SCRATCHPAD_BYTES, 1);
    report_printf("},\n");
}

static void report_overlays() {
    const NativeStats& s = native_stats;
    // Some members share a source: "valid_count" and "registered" show the same number,
    // "loads_allowed" is the opposite of "load_freeze", and "resimulating" is a fixed 0. Format
    // and arguments match by position, so a new member needs the same place in both.
    report_printf(
        "  \"overlay_loader\": {\n    \"inprogress\": \"0x%08X\",\n    \"load_freeze\": %d,\n"
        "    \"resimulating\": %d,\n    \"loads_allowed\": %d,\n    \"active\": %d,\n    \"valid_count\": %d,\n"
        "    \"registered\": %d,\n    \"regions_checked\": %d,\n    \"last_crc\": \"0x%08X\",\n"
        "    \"last_file_found\": %d,\n    \"loads\": %u,\n    \"invalidations\": %u,\n"
        "    \"revalidations\": %u,\n    \"stale_blocked\": %llu,\n    \"disp_native\": %llu,\n"
        "    \"disp_interp\": %llu\n  },\n",
        host_nesting.running.native_entry, native_layer.freeze, 0, !native_layer.freeze, native_layer.active,
        s.valid_count, s.valid_count, s.regions_checked, s.last_crc, s.last_file_found, s.loads,
        s.invalidations, s.revalidations, (unsigned long long)s.stale_blocked,
        (unsigned long long)s.native_dispatches, (unsigned long long)s.interpreted_dispatches);
}

static void report_unknown_dispatches() {
    const u64 total = unknown_dispatch_count();
    // The last 50 at most, oldest first: a total of 120 lists the records 70 to 119, a total of 3
    // lists 0 to 2. The total is read once, so records that arrive meanwhile don't move the
    // window.
    const u64 count = std::min<u64>(total, 50);
    report_printf(
        "  \"unknown_dispatch_tail\": {\n    \"total\": %llu,\n    \"count\": %d,\n    \"entries\": [",
        (unsigned long long)total, (int)count);
    for (u64 i = total - count; i < total; i++) {
        // Zeroed first, so that a record that isn't filled in prints zeros and not what the stack
        // held.
        UnknownDispatchRecord record = {};
        unknown_dispatch_record_get(&record, i);
        report_printf(
            "%s{\"seq\":%llu,\"addr\":\"0x%08X\",\"phys\":\"0x%08X\",\"ra\":\"0x%08X\",\"a0\":\"0x%08X\",\"a1\":\"0x%08X\",\"frame\":%u}",
            i == total - count ? "" : ",", (unsigned long long)record.sequence, record.target,
            record.physical, record.ra, record.a0, record.a1, record.frame);
    }
    report_printf("]\n  },\n");
}

static void report_segment_misses() {
    u32 from[50], to[50], kind[50];
    u64 count[50];
    // The 50 must match the length of all four arrays; just the first `listed` places are read
    // below.
    const u32 listed = segment_miss_top(from, to, count, kind, 50);
    report_printf("  \"segment_misses\": {\n    \"total\": %llu,\n    \"unique\": %u,\n    \"top\": [",
                  (unsigned long long)segment_miss_total(), segment_miss_unique());
    for (u32 i = 0; i < listed; i++)
        report_printf("%s{\"pc\":\"0x%08X\",\"home\":\"0x%08X\",\"count\":%llu,\"kind\":\"%s\"}",
                      i ? "," : "", from[i], to[i], (unsigned long long)count[i],
                      kind[i] == SEGMENT_MISS_BIOS ? "bios" : "game");
    report_printf("]\n  },\n");
}

// A member whose text another part writes; without text there is no member.
static void report_member(const char* name, int (*write)(char* buffer, int size)) {
    // One buffer serves the members in turn, since each text is copied into the report before the
    // next is asked for. A null name means that the text goes in as it stands, so it has to bring
    // its own member names and a comma at its end.
    static char text[1 << 20];
    text[0] = 0;
    if (write(text, sizeof text) <= 0) return;
    if (name)
        report_printf("  \"%s\": %s,\n", name, text);
    else
        report_printf("%s", text);
}

// The order of the calls is the order of the members. Each piece ends with a comma except the
// last, which closes the object, so new members belong before "dirty_block_tail". A piece that is
// left out for lack of room takes its comma along.
static void build_report(const char* reason) {
    report.length = 0;
    report_header(reason);
    report_cpu();
    report_memory();
    report_overlays();
    // Members that other programs read and this one has nothing for keep their empty form.
    report_printf(
        "  \"recursion_func\": \"0x%08X\",\n  \"recent_fn\": {\n    \"total\": %u,\n    \"count\": %d,\n"
        "    \"addrs\": []\n  },\n",
        0, 0, 0);
    report_member(nullptr, reentry_counters_json);
    report_member("stack_profile", mem_samples_json);
    report_member("xprobe", xprobe_json);
    report_printf(
        "  \"ce_profile\": {\"cur_frame\":%u,\"cur_entries\":%u,\"cur_max_kb\":%u,\"trip\":{\"frame\":%u,\"kb\":%u,\"base\":\"0x%llX\",\"dealloc\":\"0x%llX\",\"sp\":\"0x%llX\"},\"frames\":[]},\n",
        ~0u, 0, 0, 0, 0, 0ull, 0ull, 0ull);
    report_printf("  \"dispatch_tail\": {\n    \"total\": %d,\n    \"count\": %d,\n    \"addrs\": []\n  },\n",
                  0, 0);
    report_unknown_dispatches();
    report_segment_misses();
    report_printf(
        "  \"dirty_block_tail\": {\n    \"total\": %d,\n    \"count\": %d,\n    \"entries\": []\n  }\n}\n", 0,
        0);
}

void write_last_run_report(const char* reason) {
    build_report(reason);
    report.write_file("psx_last_run_report.json");
}

// Keeps the pointer and not a copy, so the text must live until the process ends, as a literal
// does. Null leaves the earlier origin in place.
void set_exit_origin(const char* origin) {
    if (origin) exit_origin = origin;
}

// Serves as fatal_report. The two reports with fixed buffers come first, so they are done before
// write_diagnostics() takes a lock and allocates.
static void leave_reports(const char* reason) {
    write_last_run_report(reason);
    write_freeze_dump(reason);
    write_diagnostics(reason);
}

void on_crash_signal(int signal) {
    static char reason[64];
    ReportText{reason, sizeof reason}.add("signal_%d", signal);
    ::signal(signal, SIG_DFL); // a crash in here ends the process
    // A report that hangs, on a lock or on a disk, is ended by SIGALRM after 3 seconds.
    end_process_after(REPORT_SECONDS);
    write_last_run_report(reason);
    // From here on on_atexit_report() leaves the last-run report alone, should another thread end
    // the program meanwhile. A fatal reason that was set earlier stays.
    if (!fatal_reason) fatal_reason = reason;
    write_freeze_dump(reason);
    // This one allocates and looks into everything: whatever is broken, the reports above stand.
    ::signal(SIGSEGV, SIG_DFL);
    ::signal(SIGABRT, SIG_DFL);
    write_diagnostics(reason);
    // The default action is back in place, so the process dies of the signal itself and its parent
    // sees that in the exit status.
    raise(signal);
}

void on_exit_signal(int signal) {
    exit_origin = signal == SIGINT ? "signal_sigint" : signal == SIGTERM ? "signal_sigterm" : "signal_soft";
    // Must come before the flag: the machine's thread may leave as soon as it sees exit_requested,
    // and write_diagnostics() has to find the request by then.
    if (signal == SIGUSR1) diagnostics_ask();
    exit_requested = 1;
    // Wakes the thread that ends the process if the program doesn't leave by itself. This and the
    // plain assignments above are things a signal handler may do.
    exit_deadline_begin();
}

// The thread that watches over the exit may come here, too. The first one writes, the other waits for it.
void on_atexit_report() {
    static std::mutex writing;
    static bool written;
    const std::lock_guard lock(writing);
    // After a fatal stop the report already names the real reason, which "atexit" must not
    // replace.
    if (!fatal_reason && !written) write_last_run_report("atexit");
    written = true;
    // Needs no test of `written`, because write_diagnostics() keeps its own record of the one file
    // per run.
    write_diagnostics(exit_origin);
}

void install_crash_handlers() {
    fatal_report = leave_reports;
    // A guest thread that overran its stack leaves none for the handler.
    static char crash_stack[256 << 10];
    const stack_t stack = {crash_stack, 0, sizeof crash_stack};
    // Holds for the calling thread alone, so this function has to run on the thread whose stack
    // overrun is to be reported. Other threads handle a crash on their own stack unless they set
    // up one too.
    sigaltstack(&stack, nullptr);
    struct sigaction crash = {}, leave = {};
    crash.sa_handler = on_crash_signal;
    // SA_NODEFER leaves the signal unblocked inside its handler, so a second crash there meets the
    // default action at once.
    crash.sa_flags = SA_ONSTACK | SA_NODEFER;
    leave.sa_handler = on_exit_signal;
    // SA_RESTART lets many interrupted system calls go on, so code that is in the middle of a read
    // doesn't see an error because of the signal.
    leave.sa_flags = SA_ONSTACK | SA_RESTART;
    sigaction(SIGSEGV, &crash, nullptr);
    for (const int signal : exit_signals) {
        struct sigaction now;
        sigaction(signal, nullptr, &now);
        // A SIGHUP that was ignored at start stays ignored, so such a run outlives its terminal.
        // The other signals get the handler whatever was set before.
        if (signal != SIGHUP || now.sa_handler != SIG_IGN) sigaction(signal, &leave, nullptr); // nohup
    }
    sigaction(SIGABRT, &crash, nullptr);
    // Functions given to atexit() run in reverse order, so those registered later have already run
    // when the report is written.
    atexit(on_atexit_report);
    exit_deadline_arm();
}
