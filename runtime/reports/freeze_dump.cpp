// The freeze dump's text, member by member. Other programs read it: members that this one has nothing for
// keep their empty form.
#include "reports/freeze_dump.h"

#include "base/host_services.h"
#include "board/cpu_context.h"
#include "board/game_addresses.h"
#include "board/guest_memory.h"
#include "board/interrupts.h"
#include "board/report_text.h"
#include "bus/cycle_clock.h"
#include "bus/memory_bus.h"
#include "ports/controller_port.h"
#include "processor/dispatch.h"
#include "processor/interpreter.h"
#include "processor/interrupt_poll.h"
#include "processor/recompiled/generated_module.h"
#include "reports/fatal_stop.h"

#include <atomic>
#include <cstdio>
#include <cstring>
#include <ctime>
#include <unistd.h>

namespace {

char backend_name[32] = "vantrel-runtime";
std::atomic<bool> written;
// Fixed memory, since a crash handler can't count on the heap. It needs no lock, because `written`
// lets a single caller through to it.
char buffer[65536];
ReportText text = {buffer, sizeof buffer};

void add_header(i64 epoch) {
    using ull = unsigned long long;
    // Variable arguments carry no types of their own, so each counter is cast to what its format
    // expects.
    text.add(
        "{\n  \"backend\":\"%s\",\n  \"wall_clock_epoch\":%lld,\n  \"frame_count\":%llu,\n  \"psx_cycle_count\":%llu,\n",
        backend_name, (long long)epoch, (ull)frame_number, (ull)psx_current_cycle());
    // Names of members and variables differ here: "dispatch_count" shows fast_m, while the
    // variable dispatch_count goes out further down as "bail_flattened".
    text.add("  \"current_func\":\"0x%08X\",\n  \"last_store_pc\":\"0x%08X\",\n  \"total_checks\":%llu,\n"
             "  \"dispatch_count\":%u,\n  \"in_exception\":%d,\n  \"exception_entries\":%llu,\n"
             "  \"exception_reentry_blocks\":%llu,\n",
             dispatch_key, store_pc, (ull)tot_chk, fast_m, exception_state, (ull)irq_poll_counters.delivered,
             (ull)irq_poll_counters.refused_nested);
    const SioStatus sio = sio_status();
    text.add(
        "  \"sio_stat\":\"0x%04X\",\n  \"sio_ctrl\":\"0x%04X\",\n  \"sio_card_active\":%d,\n  \"i_stat\":\"0x%08X\",\n"
        "  \"i_mask\":\"0x%08X\",\n  \"mc_max_state\":%d,\n  \"tx_writes\":%d,\n",
        sio.stat, sio.ctrl, sio.card_active, i_stat, i_mask, sio.card_max_state, sio.tx_writes);
    text.add(
        "  \"dirty_ram_blocks\":%llu,\n  \"dirty_ram_insns\":%llu,\n  \"dirty_pump_max_gap_insns\":%llu,\n"
        "  \"dirty_pump_count\":%llu,\n  \"tcp_send_stall_ms\":%llu,\n  \"tcp_clients_dropped\":%u,\n",
        (ull)dispatch_counters.interpreter_entries, (ull)interp_instruction_count,
        (ull)dispatch_counters.largest_poll_gap, (ull)dispatch_counters.spaced_polls, 0ull, 0u);
    text.add(
        "  \"bail_first\":%llu,\n  \"bail_resolved\":%llu,\n  \"bail_flattened\":%llu,\n  \"bail_anomaly\":%llu,\n"
        "  \"present_slow_count\":%u,\n  \"present_vsync_disabled\":%d,\n",
        (ull)resume_latch_sets, (ull)resume_latch_clears, (ull)dispatch_count, 0ull, present_slow_count,
        present_vsync_disabled);
    // All constants: each dump calls itself "fatal", and the caps are fixed numbers, while the
    // rings below go out empty.
    text.add(
        "  \"wedge_kind\":%u,\n  \"wedge_kind_name\":\"%s\",\n  \"caps\":{\"wtrace_all\":%u,\"wtrace\":%u,\"frames\":%u,\"sio_pc\":%u,\"thread\":%u,\"restore\":%u,\"fn_entry\":%u,\"dirty_block\":%u},\n",
        4u, "fatal", 262144u, 65536u, 3600u, 65536u, 65536u, 65536u, 65536u, 262144u);
    text.add("  \"heartbeat_ring\":[\n  ],\n");
    for (const char* ring : {"wtrace_all", "wtrace", "frame_history", "sio_pc_trace", "thread_trace",
                             "restore_trace", "fn_entry", "dirty_block"})
        text.add("  \"%s\":[],\n", ring);
    // The comma on its own line is valid JSON and leads on to "cpu", so add_cpu() has to follow to
    // complete the object.
    text.add("  \"main_stack\":[]\n,\n");
}

void add_cpu() {
    static const CpuContext none = {};
    // A dump without a context shows registers of zero, where the last-run report writes null for
    // the whole member.
    const CpuContext* ctx = current_ctx ? current_ctx : &none;
    const u32* r = ctx->gpr;
    const u32 sr = ctx->cop0[COP0_SR];
    text.add(
        "  \"cpu\":{\"pc\":\"0x%08X\",\"hi\":\"0x%08X\",\"lo\":\"0x%08X\",\"sr\":\"0x%08X\",\"cause\":\"0x%08X\",\"epc\":\"0x%08X\",\"iec\":%u,\"im2\":%u,\"gpr\":[",
        ctx->resume_pc, ctx->hi, ctx->lo, sr, ctx->cop0[COP0_CAUSE], ctx->cop0[COP0_EPC], sr & 1,
        sr >> 10 & 1);
    for (u32 i = 0; i < 32; i++) text.add("%s\"0x%08X\"", i ? "," : "", r[i]);
    text.add("]},\n  \"scratchpad\":\"");
    text.add_hex(scratchpad, SCRATCHPAD_BYTES);
    text.add("\",\n  \"ram_peeks\":{");
    // Without a J or JAL before the return address this is 0, and its peek below gets length 0 but
    // keeps its place.
    const u32 jal_target = report_jal_target(r[31]);
    text.add_ram_peek("ra", address_before(r[31], 32), 64);
    text.add(",");
    text.add_ram_peek("s0", address_before(r[16], 16), 48);
    text.add(",");
    text.add_ram_peek("jal_target", jal_target, jal_target ? 64 : 0);
    text.add(",");
    text.add_ram_peek("overlay_80165000", GAME_OVERLAY, 64);
    text.add("}\n}\n");
}

} // namespace

// Gives 1 when the name fits with a place to spare, else 0; a name that fills the buffer counts as
// cut off. "vantrel-runtime", 1000 and 0 make 43 characters, so size must be at least 45. The
// parameter hides the dump's own buffer.
int freeze_dump_name(char* buffer, int size, const char* backend, i64 epoch, u32 sequence) {
    if (!buffer || size <= 0 || !backend) return 0;
    ReportText name = {buffer, size};
    name.add("psx_freeze_dump_%s_%lld_%u.json", backend, (long long)epoch, sequence);
    return name.length < size - 1;
}

void freeze_dump_set_backend(const char* name) {
    // Names are cut to 31 characters. The name goes into the path and into the JSON as it stands,
    // so it must hold no slash, quote or backslash.
    if (name && *name) snprintf(backend_name, sizeof(backend_name), "%s", name);
}

void write_freeze_dump(const char*) {
    // The exchange picks one writer even among threads, or when a handler interrupts the writer.
    // Later callers don't wait, so the dump may still be unfinished when they return.
    if (written.exchange(true)) return;
    // Taken once, so that the file's name and "wall_clock_epoch" agree.
    const i64 epoch = time(nullptr);
    char path[128];
    if (!freeze_dump_name(path, sizeof(path), backend_name, epoch, 0)) return;
    text.length = 0;
    add_header(epoch);
    add_cpu();
    // A file that couldn't be written completely is removed, so that no reader takes half a dump
    // for a whole one.
    if (!text.write_file(path)) unlink(path);
}
