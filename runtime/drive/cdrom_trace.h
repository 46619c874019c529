// What the drive did lately: rings of register accesses, commands, sectors and their timing, and counters.
// None of it influences the guest.
#pragma once

#include "base/types.h"

C_LINKAGE_BEGIN

enum CdromTraceKind {
    CDROM_TRACE_XA_DECODED = 'A',
    CDROM_TRACE_COMMAND = 'C',
    CDROM_TRACE_DMA_WORD = 'D',
    CDROM_TRACE_LINE_RAISED = 'F',
    CDROM_TRACE_RESPONSE = 'I',
    CDROM_TRACE_DISC_SWAPPED = 'M',
    CDROM_TRACE_RESET = 'N',
    CDROM_TRACE_LID_OR_UNREAD = 'O',
    CDROM_TRACE_INT1_LOST = 'P',
    CDROM_TRACE_QUEUED = 'Q',
    CDROM_TRACE_REGISTER_READ = 'R',
    CDROM_TRACE_SECTOR = 'S',
    CDROM_TRACE_REGISTER_WRITE = 'W',
    CDROM_TRACE_CANCELLED_OR_XA_UNKNOWN = 'X',
    CDROM_TRACE_XA_FILTERED_OR_AUDIO = 'a',
    CDROM_TRACE_MASKED = 'f',
    CDROM_TRACE_NOT_DATA = 's',
    CDROM_TRACE_LID_CLOSED = 'w',
};

typedef struct CdromTraceRecord {
    u64 sequence;
    i32 a, b;
    u32 function, store_pc, frame, i_stat;
    u8 kind, c;
    u8 index, status, enable, flags, parameter_count, response_position, response_length, data_ready;
    u8 request, mode, second_command, second_pending, reading, read_command;
    i32 data_position, data_length, second_delay, sector_countdown;
} CdromTraceRecord;

typedef struct CdromCommandLogRecord {
    u64 sequence, cycle;
    u32 frame, function, store_pc, i_stat;
    u8 kind; // CDROM_TRACE_COMMAND or CDROM_TRACE_QUEUED
    u8 command, parameter_count, parameters[16];
    u8 status, request, enable, flags, mode;
    u8 setloc[3], position[3];
    u8 read_command, reading, second_command, second_pending, queued_command, queued;
    u8 response_length, response[16];
} CdromCommandLogRecord;

typedef struct CdromSectorLogRecord {
    u64 sequence;
    i32 lba;
    u16 length;
    u32 frame;
    u8 mode, raw, header_mode, file, channel, submode, coding;
    u8 data, xa_decoded, xa_audio;
    u16 stored_bytes;
    u8 bytes[128];
} CdromSectorLogRecord;

enum CdromStreamFlags {
    STREAM_DATA = 0x01,
    STREAM_TAKEN_BY_DMA = 0x02, // without an interrupt of its own
    STREAM_HELD = 0x04,
    STREAM_LOST = 0x08,
    STREAM_INT1_POSTED = 0x10,
    STREAM_LINE_RAISED = 0x20,
};

typedef struct CdromStreamRecord {
    u64 sequence, scheduled_cycle, actual_cycle, posted_cycle, raised_cycle;
    u32 frame;
    i32 lba;
    u8 flags;
} CdromStreamRecord;

typedef struct CdromActivityRecord {
    i32 first_frame, last_frame;
    i64 first_ms, last_ms;
    i32 sectors, rate, divisor;
} CdromActivityRecord;

typedef struct CdromDebugSnapshot {
    u64 trace_count;
    u8 index, status, request, enable, flags, mode, setloc[3];
    u8 second_command, queued_command, queued, queued_count;
    i32 disc_present, parameter_count, response_position, response_length, data_position, data_ready,
        data_length;
    i32 reading, position[3];
    u8 read_command, filter_file, filter_channel, muted;
    i32 sector_countdown, irq_due_delay, second_pending, second_delay, second_flag, divisor;
    u32 i_stat;
    i32 last_lba, last_length, last_frame;
    u8 last_mode, last_raw;
    u64 int1_holds, int1_lost, stale_reads, slot_overwrites, consumer_waits, consumer_wait_cycles;
    u8 int1_held;
} CdromDebugSnapshot;

typedef struct CdromLastSectorInfo {
    i32 data_ready, data_position, data_length, last_lba, last_length, last_frame;
    u8 last_mode, last_raw;
} CdromLastSectorInfo;

void cdrom_trace(u8 kind, i32 a, i32 b, u8 c);
void cdrom_log_command(u8 kind, u8 command, const u8* parameters, i32 count);

// Each answers how many records were ever written and gives the ring.
u64 cdrom_trace_ring(const CdromTraceRecord** ring);
u64 cdrom_command_log(const CdromCommandLogRecord** ring);
u64 cdrom_sector_log(const CdromSectorLogRecord** ring);
void cdrom_clear_trace(void);
void cdrom_clear_command_log(void);
void cdrom_clear_sector_log(void);

void cdrom_get_debug_snapshot(CdromDebugSnapshot* snapshot);
u32 cdrom_copy_last_sector(u32 offset, u32 maximum, u8* out, CdromLastSectorInfo* info);
u32 cdrom_copy_activity_records(CdromActivityRecord* out, u32 maximum); // the newest, oldest first
u32 cdrom_activity_record_count(void);

// Timing of the data sectors since the last reset of the statistics.
u64 cdrom_stream_record_count(void);
int cdrom_get_stream_record(u64 sequence, CdromStreamRecord* out);
void cdrom_reset_stream_stats(void);
int cdrom_stream_stats_json(char* buffer, int size);
int cdrom_warm_route_stats_json(char* buffer, int size);
u64 cdrom_int1_delivered_count(void);
i32 cdrom_setloc_lba(void); // -1 = none

C_LINKAGE_END
