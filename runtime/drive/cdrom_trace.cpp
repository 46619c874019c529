// Fills the rings from the drive's record, and sums the timing of its sectors up.
#include "drive/cdrom_trace.h"

#include "base/host_services.h"
#include "base/trace_ring.h"
#include "board/clock.h"
#include "board/execution.h"
#include "board/interrupts.h"
#include "drive/cdrom_state.h"

#include <time.h>

#include <algorithm>
#include <cstdio>
#include <cstring>
#include <string>

static_assert(sizeof(CdromTraceRecord) == 64);

CdromStats cdrom_stats;

static TraceRing<CdromTraceRecord, 65536> trace;
static TraceRing<CdromCommandLogRecord, 8192> command_log;
static TraceRing<CdromSectorLogRecord, 8192> sector_log;
static TraceRing<CdromStreamRecord, 4096> stream;
static TraceRing<CdromActivityRecord, 128> activity;

// The stream statistics cover what came after their last reset.
static struct {
    u64 first_record;
    u64 start_cycle;
    struct {
        u64 count, cycles;
    } commands[CDROM_COUNTED_COMMANDS];
} window;

static const CdromSectorSlot& data_fifo() { return cdrom.slots[cdrom.current_slot]; }

static int data_ready() { return (cdrom.request & 0x80) && cdrom_slot_unread(data_fifo()); }

void cdrom_trace(u8 kind, i32 a, i32 b, u8 c) {
    const u64 sequence = trace.sequence;
    const CdromSectorSlot& slot = data_fifo();
    trace.next() = {sequence,
                    a,
                    b,
                    current_function_pc,
                    store_pc,
                    (u32)frame_number,
                    i_stat,
                    kind,
                    c,
                    cdrom.index,
                    cdrom.drive_status,
                    cdrom.irq_enable,
                    cdrom.irq_flags,
                    (u8)cdrom.parameter_count,
                    (u8)cdrom.response_position,
                    (u8)cdrom.response_length,
                    (u8)data_ready(),
                    cdrom.request,
                    cdrom.mode,
                    cdrom.second_command,
                    (u8)cdrom.second_pending,
                    (u8)cdrom.reading,
                    cdrom.read_command,
                    slot.position,
                    slot.length,
                    cdrom.second_pending ? cdrom_cycles_until(cdrom.second_deadline) : 0,
                    cdrom.sector_countdown};
}

static void put_time(u8* out, i32 lba) {
    const i32 time = std::max(lba + LEAD_IN, 0);
    out[0] = (u8)(time / 4500);
    out[1] = (u8)(time / 75 % 60);
    out[2] = (u8)(time % 75);
}

void cdrom_log_command(u8 kind, u8 command, const u8* parameters, i32 count) {
    const u64 sequence = command_log.sequence;
    CdromCommandLogRecord& record = command_log.next();
    record = {.sequence = sequence,
              .cycle = cycle_counter,
              .frame = (u32)frame_number,
              .function = current_function_pc,
              .store_pc = store_pc,
              .i_stat = i_stat,
              .kind = kind,
              .command = command,
              .parameter_count = (u8)count,
              .parameters = {},
              .status = cdrom.drive_status,
              .request = cdrom.request,
              .enable = cdrom.irq_enable,
              .flags = cdrom.irq_flags,
              .mode = cdrom.mode,
              .setloc = {cdrom.setloc.minute, cdrom.setloc.second, cdrom.setloc.frame},
              .position = {},
              .read_command = cdrom.read_command,
              .reading = (u8)cdrom.reading,
              .second_command = cdrom.second_command,
              .second_pending = (u8)cdrom.second_pending,
              .queued_command = cdrom.queued_command,
              .queued = (u8)cdrom.queued,
              .response_length = (u8)cdrom.response_length,
              .response = {}};
    memcpy(record.parameters, parameters, (size_t)count);
    memcpy(record.response, cdrom.response, sizeof record.response);
    put_time(record.position, cdrom.read_lba);
}

void cdrom_log_sector(int data, int xa_decoded, int xa_audio, const u8* bytes) {
    const CdromSectorHeader& header = cdrom.last_header;
    const u64 sequence = sector_log.sequence;
    CdromSectorLogRecord& record = sector_log.next();
    record = {sequence,
              cdrom.last_lba,
              (u16)cdrom.last_length,
              (u32)frame_number,
              cdrom.last_mode,
              cdrom.last_raw,
              header.mode,
              header.file,
              header.channel,
              header.submode,
              header.coding,
              (u8)data,
              (u8)xa_decoded,
              (u8)xa_audio,
              sizeof record.bytes,
              {}};
    memcpy(record.bytes, bytes, sizeof record.bytes);
    cdrom_trace(CDROM_TRACE_SECTOR, 0, cdrom.last_lba, 0);
    if (!data)
        cdrom_trace(
            CDROM_TRACE_NOT_DATA, 0,
            (i32)((u32)header.file << 24 | header.channel << 16 | header.submode << 8 | header.coding), 0);
}

u64 cdrom_trace_ring(const CdromTraceRecord** ring) {
    if (ring) *ring = trace.records;
    return trace.sequence;
}
u64 cdrom_command_log(const CdromCommandLogRecord** ring) {
    if (ring) *ring = command_log.records;
    return command_log.sequence;
}
u64 cdrom_sector_log(const CdromSectorLogRecord** ring) {
    if (ring) *ring = sector_log.records;
    return sector_log.sequence;
}
void cdrom_clear_trace() { trace.clear(); }
void cdrom_clear_command_log() { command_log.clear(); }
void cdrom_clear_sector_log() { sector_log.clear(); }

u64 cdrom_int1_delivered_count() { return cdrom_stats.int1_delivered; }
i32 cdrom_setloc_lba() { return cdrom.setloc_lba; }

void cdrom_get_debug_snapshot(CdromDebugSnapshot* snapshot) {
    const CdromSectorSlot& slot = data_fifo();
    *snapshot = {.trace_count = trace.sequence,
                 .index = cdrom.index,
                 .status = cdrom.drive_status,
                 .request = cdrom.request,
                 .enable = cdrom.irq_enable,
                 .flags = cdrom.irq_flags,
                 .mode = cdrom.mode,
                 .setloc = {cdrom.setloc.minute, cdrom.setloc.second, cdrom.setloc.frame},
                 .second_command = cdrom.second_command,
                 .queued_command = cdrom.queued_command,
                 .queued = (u8)cdrom.queued,
                 .queued_count = (u8)cdrom.queued_count,
                 .disc_present = cdrom_disc_present(),
                 .parameter_count = cdrom.parameter_count,
                 .response_position = cdrom.response_position,
                 .response_length = cdrom.response_length,
                 .data_position = slot.position,
                 .data_ready = data_ready(),
                 .data_length = slot.length,
                 .reading = cdrom.reading,
                 .position = {},
                 .read_command = cdrom.read_command,
                 .filter_file = cdrom.filter_file,
                 .filter_channel = cdrom.filter_channel,
                 .muted = cdrom.muted,
                 .sector_countdown = cdrom.sector_countdown,
                 .irq_due_delay = cdrom_cycles_until(cdrom.irq_due_cycle),
                 .second_pending = cdrom.second_pending,
                 .second_delay = cdrom_cycles_until(cdrom.second_deadline),
                 .second_flag = cdrom.second_flag,
                 .divisor = cdrom_settings.speed_divisor,
                 .i_stat = i_stat,
                 .last_lba = cdrom.last_lba,
                 .last_length = cdrom.last_length,
                 .last_frame = cdrom.last_frame,
                 .last_mode = cdrom.last_mode,
                 .last_raw = cdrom.last_raw,
                 .int1_holds = cdrom_stats.int1_holds,
                 .int1_lost = cdrom_stats.int1_lost,
                 .stale_reads = cdrom_stats.stale_reads,
                 .slot_overwrites = cdrom_stats.slot_overwrites,
                 .consumer_waits = cdrom_stats.consumer_waits,
                 .consumer_wait_cycles = cdrom_stats.consumer_wait_cycles,
                 .int1_held = cdrom.int1_held};
    u8 time[3];
    put_time(time, cdrom.read_lba);
    std::copy(time, time + 3, snapshot->position);
}

u32 cdrom_copy_last_sector(u32 offset, u32 maximum, u8* out, CdromLastSectorInfo* info) {
    const CdromSectorSlot& slot = data_fifo();
    if (info)
        *info = {data_ready(),      slot.position,    slot.length,     cdrom.last_lba,
                 cdrom.last_length, cdrom.last_frame, cdrom.last_mode, cdrom.last_raw};
    if (!out || offset >= (u32)cdrom.last_length) return 0;
    const u32 count = std::min(maximum, (u32)cdrom.last_length - offset);
    memcpy(out, cdrom.last_sector + offset, count);
    return count;
}

// Data reads with less than half a second between them are one activity.
int cdrom_active_within(i32 frames) {
    return activity.sequence && activity.newest().last_frame + frames >= (i32)frame_number;
}

void cdrom_note_activity() {
    timespec now;
    clock_gettime(CLOCK_MONOTONIC, &now);
    const i64 ms = now.tv_sec * 1000ll + now.tv_nsec / 1000000;
    if (!cdrom_active_within(30)) activity.next() = {(i32)frame_number, 0, ms, 0, 0, 0, 0};
    CdromActivityRecord& record = activity.records[(activity.sequence - 1) % std::size(activity.records)];
    const i32 route_rate = cdrom_route_rate();
    record.sectors++;
    record.last_frame = (i32)frame_number;
    record.last_ms = ms;
    record.rate = route_rate ? route_rate : cdrom_settings.instant_budget;
    record.divisor = route_rate ? 0 : cdrom_settings.speed_divisor;
}

u32 cdrom_activity_record_count() { return (u32)activity.sequence; }
u32 cdrom_copy_activity_records(CdromActivityRecord* out, u32 maximum) {
    const u32 count = std::min(activity.held(), maximum);
    for (u32 i = 0; i < count; i++) out[i] = activity.newest(count - 1 - i);
    return count;
}

u64 cdrom_note_due_sector(u64 scheduled_cycle, i32 lba) {
    const u64 sequence = stream.sequence;
    stream.next() = {sequence,
                     scheduled_cycle ? scheduled_cycle : cycle_counter,
                     cycle_counter,
                     0,
                     0,
                     (u32)frame_number,
                     lba,
                     0};
    return sequence;
}

void cdrom_mark_sector(u64 sequence, u8 flag) {
    CdromStreamRecord& record = stream.records[sequence % std::size(stream.records)];
    if (record.sequence != sequence || sequence >= stream.sequence || (record.flags & flag)) return;
    record.flags |= flag;
    if (flag == STREAM_INT1_POSTED) record.posted_cycle = cycle_counter;
    if (flag == STREAM_LINE_RAISED) record.raised_cycle = cycle_counter;
}

u64 cdrom_stream_record_count() { return stream.sequence; }
int cdrom_get_stream_record(u64 sequence, CdromStreamRecord* out) {
    if (sequence >= stream.sequence || stream.sequence - sequence > std::size(stream.records)) return 0;
    *out = stream.records[sequence % std::size(stream.records)];
    return 1;
}

void cdrom_count_command(CdromCountedCommand command, i32 cycles) {
    window.commands[command].count++;
    window.commands[command].cycles += (u32)cycles;
}

void cdrom_reset_stream_stats() {
    window = {};
    window.first_record = stream.sequence;
    window.start_cycle = cycle_counter;
}

struct DelayStats {
    u64 count, total, maximum;
    void add(u64 cycles) {
        count++;
        total += cycles;
        maximum = std::max(maximum, cycles);
    }
    u64 average() const { return count ? total / count : 0; }
};

// Of the sectors since the last reset that the ring still holds.
struct StreamSummary {
    u64 records, dropped;
    u64 data, exact, early, over_a_sector, held, lost, taken, late_bins[5];
    u64 first_cycle, last_cycle; // of the data sectors
    DelayStats late, armed, exposed;

    void add(const CdromStreamRecord& record);
};

void StreamSummary::add(const CdromStreamRecord& record) {
    const i64 lateness = (i64)(record.actual_cycle - record.scheduled_cycle);
    exact += lateness == 0;
    early += lateness < 0;
    if (lateness > 0) late.add((u64)lateness);
    late_bins[lateness <= 0 ? 0 : lateness <= 64 ? 1 : lateness <= 1024 ? 2 : lateness <= 5000 ? 3 : 4]++;
    if (record.flags & STREAM_DATA) {
        if (!data++) first_cycle = record.actual_cycle;
        last_cycle = record.actual_cycle;
    }
    if (record.flags & STREAM_INT1_POSTED) armed.add(record.posted_cycle - record.actual_cycle);
    if (record.flags & STREAM_LINE_RAISED) {
        exposed.add(record.raised_cycle - record.actual_cycle);
        over_a_sector += record.raised_cycle - record.actual_cycle > SECTOR_SINGLE_SPEED;
    }
    held += (record.flags & STREAM_HELD) != 0;
    lost += (record.flags & STREAM_LOST) != 0;
    taken += (record.flags & STREAM_TAKEN_BY_DMA) != 0;
}

static StreamSummary summarise_stream() {
    const u64 newest = stream.sequence, first = std::max(window.first_record, newest - stream.held());
    StreamSummary summary{};
    summary.records = newest - first;
    summary.dropped = first - window.first_record;
    for (u64 i = first; i < newest; i++) summary.add(stream.records[i % std::size(stream.records)]);
    return summary;
}

int cdrom_stream_stats_json(char* buffer, int size) {
    const StreamSummary s = summarise_stream();
    std::string text;
    const auto put = [&text](const std::string& name, u64 value) {
        text += (text.empty() ? "{\"" : ",\"") + name + "\":" + std::to_string(value);
    };
    put("stream_starts", window.commands[CDROM_READ_STARTS].count);
    put("records", s.records);
    put("dropped", s.dropped);
    put("data_sectors", s.data);
    put("schedule_exact", s.exact);
    put("schedule_early", s.early);
    put("schedule_late", s.late.count);
    put("late_cycles_avg", s.late.average());
    put("late_cycles_max", s.late.maximum);
    text += ",\"late_bins\":[";
    for (const u64& count : s.late_bins)
        text += std::to_string(count) + (&count == &s.late_bins[4] ? "]" : ",");
    put("irq_armed", s.armed.count);
    put("arm_delay_avg", s.armed.average());
    put("arm_delay_max", s.armed.maximum);
    put("intc_exposed", s.exposed.count);
    put("exposure_delay_avg", s.exposed.average());
    put("exposure_delay_max", s.exposed.maximum);
    put("exposure_over_1x_sector", s.over_a_sector);
    put("pended", s.held);
    put("lost", s.lost);
    put("dma_refills", s.taken);
    put("data_span_cycles", s.last_cycle - s.first_cycle);
    put("window_cycles", cycle_counter - window.start_cycle);
    static const char* const names[] = {"read_start", "pause", "seek", "motor", "stop"};
    u64 latency = 0;
    for (int i = 0; i < CDROM_COUNTED_COMMANDS; i++) {
        put(std::string(names[i]) + "_count", window.commands[i].count);
        put(std::string(names[i]) + "_cycles", window.commands[i].cycles);
        latency += window.commands[i].cycles;
    }
    put("latency_upper_cycles", latency);
    return snprintf(buffer, buffer ? (size_t)std::max(size, 0) : 0, "%s}", text.c_str());
}
