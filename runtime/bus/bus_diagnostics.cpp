#include "base/diagnostics.h"

#include "base/checksums.h"
#include "board/interrupts.h"
#include "bus/bus_watch.h"
#include "bus/capture.h"
#include "bus/cycle_clock.h"
#include "bus/dma_log.h"
#include "bus/frame_clock.h"
#include "bus/instruction_cache.h"
#include "bus/memory_bus.h"
#include "bus/root_counters.h"
#include "bus/shadow_tape.h"

static void show_interrupts(Diagnostics& out) {
    out.add("i_stat", Hex{i_stat}, "i_mask", Hex{i_mask}, "vblanks_acknowledged", vblank_acknowledge_count(),
            "irq7_enabled", i_mask_irq7_enabled_count(), "irq7_disabled", i_mask_irq7_disabled_count());
    u64 total;
    const IMaskLogEntry* const log = i_mask_log_get(nullptr, &total);
    out.ring("i_mask_writes", total, 4096, [&](u64 n) {
        const IMaskLogEntry& r = log[n % 4096];
        out.add("old", Hex{r.old_mask}, "new", Hex{r.new_mask}, "function", Hex{r.dispatch_key}, "pc",
                Hex{r.store_pc}, "width", r.width, "in_exception", r.exception_state, "irq7_enabled",
                r.irq7_enabled, "irq7_disabled", r.irq7_disabled);
    });
}

static void show_accesses(Diagnostics& out) {
    out.add("stores", guest_store_count, "io_accesses", io_access_count, "steady_io_reads", steady_read_count,
            "kseg2_reads", kseg2_reads, "kseg2_writes", kseg2_writes, "unmapped_io_reads", unmapped_io_reads,
            "unmapped_io_writes", unmapped_io_writes, "sr", Hex{sr_word_get()});
    out.add("cache_control", Hex{cache_control}, "memory_control", memory_control, "ram_size_register",
            Hex{ram_size_register}, "instruction_cache", icache_enabled);
    out.add("poke_refusals", guest_poke_refusals);
    out.list("poked_pages", [&] {
        for (u32 index = 0; const PokedPage* page = guest_poke_journal(index); index++)
            out.object(nullptr, [&] {
                out.add("number", page->number, "crc_before", Hex{crc32(page->before, sizeof page->before)});
            });
    });
    out.list("word_watch", [&] {
        for (const WordWatchEntry& r : word_watch_ring)
            if (r.store_pc)
                out.object(nullptr, [&] {
                    out.add("seq", r.sequence, "frame", r.frame, "new", Hex{r.new_value}, "old",
                            Hex{r.old_value}, "pc", Hex{r.store_pc}, "dma_channel", (i32)r.dma_channel,
                            "dma_address", Hex{r.dma_address}, "dma_bcr", Hex{r.dma_bcr});
                });
    });
    const StoreValueHit* hits;
    u64 total;
    store_value_watch_get(&hits, &total, nullptr);
    out.ring("store_value_watch", total, 4096, [&](u64 n) {
        const StoreValueHit& r = hits[n % 4096];
        out.add("cycle", r.cycle, "address", Hex{r.address}, "value", Hex{r.value}, "pc", Hex{r.store_pc},
                "width", r.width, "tag", r.tag, "tag_a", r.tag_a, "tag_b", r.tag_b, "function",
                Hex{r.dispatch_key});
    });
    const BusWriteNote* notes;
    const u32 noted = bus_write_watch_get(&notes);
    out.ring("write_notes", noted, noted, [&](u64 n) {
        out.add("cycle", notes[n].cycle, "pc", Hex{notes[n].store_pc}, "tag", notes[n].tag, "tags",
                notes[n].tags, "data", notes[n].data, "function", Hex{notes[n].dispatch_key});
    });
}

static void show_dma_channels(Diagnostics& out) {
    DmaStatusSnapshot status;
    dma_get_status(&status);
    out.add("dpcr", Hex{status.dpcr}, "dicr", Hex{status.dicr}, "list_running", dma_gpu_list_active() != 0);
    out.list("channels", [&] {
        for (const auto& c : status.channels)
            out.object(nullptr, [&] {
                out.add("madr", Hex{c.regs.madr}, "bcr", Hex{c.regs.bcr}, "chcr", Hex{c.regs.chcr}, "busy",
                        c.busy, "words_left", c.words_left, "progress", c.progress);
            });
    });
    const DmaLogRecord* log;
    const u64 total = dma_get_log(&log);
    out.ring("log", total, 16384, [&](u64 n) {
        const DmaLogRecord& r = log[n % 16384];
        out.add("frame", r.frame, "kind", std::string(1, (char)r.kind), "channel", r.channel, "words",
                r.words, "madr", Hex{r.madr}, "bcr", Hex{r.bcr}, "chcr", Hex{r.chcr}, "dicr",
                Hex{r.dicr_after}, "i_stat", Hex{r.i_stat_after}, "pc", Hex{r.store_pc});
        out.add("dpcr", Hex{r.dpcr}, "dicr_before", Hex{r.dicr_before}, "i_stat_before", Hex{r.i_stat_before},
                "function", Hex{r.function});
        if (r.kind == 'W')
            out.add("address", Hex{r.address}, "value", Hex{r.value}, "byte_mask", Hex{r.byte_mask});
    });
}

static void show_display_lists(Diagnostics& out) {
    DmaListStats s;
    dma_get_list_stats(&s);
    out.add("starts", s.starts, "overlapping", s.overlapping_starts, "completed", s.completions, "cancelled",
            s.cancels, "strides", s.strides, "last_nodes", s.last_nodes, "max_nodes", s.max_nodes,
            "last_steps", s.last_steps, "max_steps", s.max_steps, "last_cycles", s.last_cycles, "max_cycles",
            s.max_cycles, "chcr_polls", s.chcr_polls, "chcr_polls_in_list", s.chcr_polls_in_list, "start_pc",
            Hex{s.start_pc});
    out.ring("cancels", s.cancels, std::size(s.cancel_records), [&](u64 n) {
        const DmaListCancel& r = s.cancel_records[n % std::size(s.cancel_records)];
        out.add("pc", Hex{r.store_pc}, "chcr", Hex{r.chcr}, "nodes", r.nodes, "steps", r.steps, "cycles",
                r.cycles, "polls", r.polls);
    });
}

static std::vector<u32> held_words(const u32 (&words)[CD_DMA_LOGGED_WORDS], u32 count) {
    return {words, words + std::min<u32>(count, CD_DMA_LOGGED_WORDS)};
}

static void show_drive_transfers(Diagnostics& out) {
    const CdDmaLogRecord* log;
    const u64 total = cd_dma_get_log(&log);
    out.ring("transfers", total, 8192, [&](u64 n) {
        const CdDmaLogRecord& r = log[n % 8192];
        out.add("frame_start", r.frame_start, "frame_end", r.frame_end, "address", Hex{r.address_start},
                "words_planned", r.words_planned, "words_moved", r.words_moved, "completed", r.completed != 0,
                "pc", Hex{r.store_pc}, "first_words", held_words(r.first_words, r.first_count), "last_words",
                held_words(r.last_words, r.last_count));
        out.add("address_end", Hex{r.address_end}, "bcr", Hex{r.bcr}, "chcr", Hex{r.chcr}, "dpcr",
                Hex{r.dpcr}, "dicr", std::to_array({r.dicr_start, r.dicr_end}), "i_stat",
                std::to_array({r.i_stat_start, r.i_stat_end}), "function", Hex{r.function});
        out.add("sector_length", r.sector_length, "position",
                std::to_array({r.position_start, r.position_end}), "ready",
                std::to_array({r.ready_start, r.ready_end}), "mode", r.mode, "request", r.request,
                "drive_status", r.drive_status);
    });
    out.ring("blocks", cd_dma_block_count(), 65536, [&](u64 n) {
        i32 lba;
        u32 address = 0, length = 0;
        cd_dma_block_get((u32)n, &lba, &address, &length);
        out.add("lba", lba, "address", Hex{address}, "bytes", length);
    });
}

static void show_timers(Diagnostics& out) {
    for (u32 n = 0; n < std::size(root_counters); n++)
        out.object(nullptr, [&] {
            const RootCounter& timer = root_counters[n];
            out.add("count", timer.count, "mode", Hex{timer.mode}, "target", timer.target, "interrupts",
                    root_counter_interrupts[n]);
        });
}

void bus_diagnostics(Diagnostics& out) {
    out.add("frame_cycles", get_frame_cycles(), "next_event", next_event_deadline, "clock_percent",
            clock_percent);
    const EventClockStats& clock = event_clock_stats;
    out.object("devices", [&] {
        out.add("catch_ups", clock.catch_ups, "cycles", clock.cycles, "steps", clock.steps, "deadlines",
                clock.deadlines, "cycles_ahead", clock.cycles_ahead, "longest", clock.longest);
    });
    out.object("interrupts", [&] { show_interrupts(out); });
    out.object("accesses", [&] { show_accesses(out); });
    out.list("timers", [&] { show_timers(out); });
    out.object("dma", [&] { show_dma_channels(out); });
    out.object("display_lists", [&] { show_display_lists(out); });
    out.object("drive_dma", [&] { show_drive_transfers(out); });
    out.json("verified_functions",
             [](char* buffer, int size) { return shadow_segment_report(buffer, size); });
    out.json("verified_blocks", [](char* buffer, int size) { return shadow_block_report(buffer, size); });
    out.object("recorded_accesses", [&] {
        out.add("poisoned", datashard_poison.count, "by_thread_switch", datashard_poison.by_thread_switch,
                "by_dma", datashard_poison.by_dma);
    });
}
