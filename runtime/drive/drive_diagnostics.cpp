#include "base/diagnostics.h"

#include "base/checksums.h"
#include "disc/disc_image.h"
#include "drive/cdrom_state.h"
#include "drive/cdrom_trace.h"

#include <cstring>

static void show_state(Diagnostics& out) {
    CdromDebugSnapshot s;
    cdrom_get_debug_snapshot(&s);
    out.add("disc_present", s.disc_present, "disc", cdrom_current_disc_index(), "discs", cdrom_disc_count(),
            "sectors", cdrom_disc_sector_count(), "tracks", cdrom_disc_track_count(), "status", s.status,
            "mode", s.mode, "reading", s.reading, "streaming", cdrom_stream_read_active(), "playing",
            cdrom_playing_audio(), "xa", cdrom_xa_streaming());
    out.add("irq_enable", s.enable, "irq_flags", s.flags, "second_command", s.second_command,
            "second_pending", s.second_pending, "second_delay", s.second_delay, "queued_command",
            s.queued_command, "queued", s.queued, "sector_countdown", s.sector_countdown, "speed_divisor",
            s.divisor, "setloc_lba", cdrom_setloc_lba());
    out.add("index", s.index, "request", s.request, "setloc", s.setloc, "position", s.position,
            "read_command", s.read_command, "filter_file", s.filter_file, "filter_channel", s.filter_channel,
            "muted", s.muted, "parameters", s.parameter_count, "response_position", s.response_position,
            "response_length", s.response_length, "irq_delay", s.irq_due_delay, "second_flag", s.second_flag,
            "int1_held", s.int1_held);
    out.add("int1_delivered", cdrom_int1_delivered_count(), "int1_holds", s.int1_holds, "int1_lost",
            s.int1_lost, "stale_reads", s.stale_reads, "slot_overwrites", s.slot_overwrites, "consumer_waits",
            s.consumer_waits, "consumer_wait_cycles", s.consumer_wait_cycles);
}

static void show_disc_list(Diagnostics& out) {
    for (i32 index = 1; const char* const path = cdrom_disc_path(index); index++) {
        const char* const slash = strrchr(path, '/');
        out.add(nullptr, slash ? slash + 1 : path);
    }
}

static void show_last_sector(Diagnostics& out) {
    u8 bytes[2352];
    CdromLastSectorInfo info;
    const u32 count = cdrom_copy_last_sector(0, sizeof bytes, bytes, &info);
    out.add("lba", info.last_lba, "frame", info.last_frame, "length", info.last_length, "crc",
            Hex{crc32(bytes, count)}, "position", info.data_position, "ready", info.data_ready);
    u8 subchannel[12];
    if (disc_read_subq(cdrom_settings.disc, (u32)info.last_lba, subchannel, sizeof subchannel))
        out.add("subchannel_q", subchannel);
}

static void show_commands(Diagnostics& out) {
    const CdromCommandLogRecord* log;
    const u64 total = cdrom_command_log(&log);
    out.ring("commands", total, 8192, [&](u64 n) {
        const CdromCommandLogRecord& r = log[n % 8192];
        out.add("cycle", r.cycle, "frame", r.frame, "queued", r.kind == CDROM_TRACE_QUEUED, "command",
                r.command, "parameters", std::vector(r.parameters, r.parameters + r.parameter_count),
                "status", r.status, "mode", r.mode, "position", r.position, "pc", Hex{r.store_pc});
        out.add("function", Hex{r.function}, "i_stat", Hex{r.i_stat}, "irq_enable", r.enable, "irq_flags",
                r.flags, "request", r.request, "setloc", r.setloc, "reading", r.reading, "read_command",
                r.read_command, "second_command", r.second_command, "second_pending", r.second_pending,
                "queued_command", r.queued_command, "response",
                std::vector(r.response, r.response + std::min<size_t>(r.response_length, sizeof r.response)));
    });
}

static void show_sectors(Diagnostics& out) {
    const CdromSectorLogRecord* log;
    const u64 total = cdrom_sector_log(&log);
    out.ring("sectors", total, 8192, [&](u64 n) {
        const CdromSectorLogRecord& r = log[n % 8192];
        out.add("lba", r.lba, "frame", r.frame, "length", r.length, "mode", r.mode, "submode", r.submode,
                "file", r.file, "channel", r.channel, "coding", r.coding, "data", r.data != 0, "xa",
                r.xa_decoded != 0, "xa_audio", r.xa_audio != 0, "raw", r.raw != 0);
    });
    out.ring("timing", cdrom_stream_record_count(), 4096, [&](u64 n) {
        CdromStreamRecord r{};
        cdrom_get_stream_record(n, &r);
        out.add("lba", r.lba, "frame", r.frame, "scheduled", r.scheduled_cycle, "actual", r.actual_cycle,
                "posted", r.posted_cycle, "raised", r.raised_cycle, "flags", r.flags);
    });
}

static void show_registers(Diagnostics& out) {
    const CdromTraceRecord* trace;
    const u64 total = cdrom_trace_ring(&trace);
    out.ring("trace", total, 65536, [&](u64 n) {
        const CdromTraceRecord& r = trace[n % 65536];
        out.add("kind", std::string(1, (char)r.kind), "frame", r.frame, "a", r.a, "b", r.b, "c", r.c, "pc",
                Hex{r.store_pc}, "flags", r.flags, "status", r.status);
        out.add("function", Hex{r.function}, "i_stat", Hex{r.i_stat}, "index", r.index, "irq_enable",
                r.enable, "request", r.request, "mode", r.mode, "parameters", r.parameter_count,
                "response_position", r.response_position, "response_length", r.response_length);
        out.add("data_ready", r.data_ready, "data_position", r.data_position, "data_length", r.data_length,
                "reading", r.reading, "read_command", r.read_command, "second_command", r.second_command,
                "second_pending", r.second_pending, "second_delay", r.second_delay, "sector_countdown",
                r.sector_countdown);
    });
}

void drive_diagnostics(Diagnostics& out) {
    out.object("state", [&] { show_state(out); });
    out.list("disc_list", [&] { show_disc_list(out); });
    out.object("last_sector", [&] { show_last_sector(out); });
    out.json("stream", cdrom_stream_stats_json);
    out.json("routes", cdrom_warm_route_stats_json);
    out.add("activity_recorded", cdrom_activity_record_count());
    out.newest("activity", cdrom_copy_activity_records, [&](const CdromActivityRecord& r) {
        out.add("first_frame", r.first_frame, "last_frame", r.last_frame, "ms", r.last_ms - r.first_ms,
                "sectors", r.sectors, "rate", r.rate, "divisor", r.divisor);
    });
    show_commands(out);
    show_sectors(out);
    show_registers(out);
}
