#include "base/diagnostics.h"

#include "base/checksums.h"
#include "board/clock.h"
#include "board/event_ring.h"
#include "board/forgiven.h"
#include "board/guest_memory.h"
#include "board/trace_rings.h"
#include "board/video_standard.h"

static void show_memory(Diagnostics& out) {
    out.add("ram_bytes", guest_ram_size_get(), "ram_crc", Hex{crc32(guest_ram_base(), guest_ram_size_get())},
            "scratchpad_crc", Hex{crc32(scratchpad_base(), SCRATCHPAD_BYTES)}, "bios_checksum",
            Hex{bios_checksum_get()}, "enhancement_bytes", enhancement_memory_len1 + enhancement_memory_len2);
}

// PSX_PARITY_TRACE
static void show_threads(Diagnostics& out) {
    out.add("recorded", thread_trace_sequence(), "stopped", thread_trace_stopped() != 0);
    out.newest("newest", thread_trace_copy, [&](const ThreadTraceRecord& r) {
        out.add("seq", r.sequence, "frame", r.frame, "cycle", r.cycle, "kind",
                thread_trace_kind_name(r.kind));
        out.add("tcb", Hex{r.current_tcb}, "pc", Hex{r.pc}, "ra", Hex{r.ra}, "sp", Hex{r.sp}, "argument",
                Hex{r.argument}, "tcb_resume_pc", Hex{r.tcb_resume_pc}, "tcb_status", Hex{r.tcb_status});
        out.add("watch_values", r.watch_values, "hit_values", r.hit_values, "hit_cycles", r.hit_cycles,
                "hit_frames", r.hit_frames, "hit_tcbs", r.hit_tcbs);
    });
}

// PSX_DEVTRACE
static void show_device_interrupts(Diagnostics& out) {
    out.add("recorded", irq_trace_sequence());
    out.newest("newest", irq_trace_copy, [&](const IrqTraceRecord& r) {
        out.add("seq", r.sequence, "frame", r.frame, "cycle", r.cycle, "kind", irq_trace_kind_name(r.kind),
                "value", r.value);
    });
}

static void show_unexpected_returns(Diagnostics& out) {
    for (u32 index = 0; const EntryPair* pair = entry_pair_slot(index); index++)
        if (pair->used)
            out.object(nullptr, [&] {
                out.add("a", Hex{pair->key_a}, "a_value", Hex{pair->first_value}, "b", Hex{pair->key_b},
                        "b_value", Hex{pair->second_value}, "hits", pair->hits, "frame", pair->first_frame);
            });
}

void board_diagnostics(Diagnostics& out) {
    out.add("cycle", psx_current_cycle(), "video", get_video_standard() ? "PAL" : "NTSC",
            "video_standard_changes", get_video_standard_changes());
    out.object("memory", [&] { show_memory(out); });
    out.add("events_recorded", event_ring_count());
    out.json("events", [](char* buffer, int size) { return event_ring_format(buffer, size, 1024); });
    out.object("thread_trace", [&] { show_threads(out); });
    out.object("device_interrupt_trace", [&] { show_device_interrupts(out); });
    out.newest("thread_switches", tcb_op_copy, [&](const TcbOpRecord& r) {
        out.add("seq", r.sequence, "frame", r.frame, "operation", r.operation ? "restore" : "save", "tcb",
                Hex{r.tcb}, "pc", Hex{r.resume_pc}, "sp", Hex{r.sp}, "ra", Hex{r.ra}, "sr", Hex{r.sr}, "epc",
                Hex{r.epc});
    });
    out.list("entry_pairs", [&] { show_unexpected_returns(out); });
    out.object("ignored", [&] {
        out.add("gp0_commands", forgiven_count(FORGIVEN_GP0), "gp1_commands", forgiven_count(FORGIVEN_GP1),
                "long_dma", forgiven_count(FORGIVEN_DMA), "gte_commands", forgiven_count(FORGIVEN_GTE),
                "cop0_commands", forgiven_count(FORGIVEN_COP0), "null_calls",
                forgiven_count(FORGIVEN_NULL_CALL));
    });
}
