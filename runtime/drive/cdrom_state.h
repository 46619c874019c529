// The record behind the CD-ROM registers and what the cdrom_*.cpp files do for each other:
// registers take bytes and raise the interrupt, commands act on the drive, the drive turns cycles into
// sectors, audio decodes them, disc holds the lid and the player's discs, save turns all of it into a block.
#pragma once

#include "drive/cdrom.h"
#include "sound/cd_audio_ring.h"

#include <initializer_list>

enum { WHOLE_SECTOR_BYTES = 2340, SLOTS = 8, SECTORS_PER_SECOND = 75, LEAD_IN = 150 };

// Cycles.
enum : i32 {
    SECTOR_SINGLE_SPEED = 0x6E400,
    SECTOR_DOUBLE_SPEED = 0x37200,
    FIRST_SECTOR_SINGLE_SPEED = 0xDC800,
    FIRST_SECTOR_DOUBLE_SPEED = 0x6E400,
    FRAME_CYCLES = 564480,
    SHORTEST_DELAY = 500,
    IRQ_DELAY = 5000, // from the response to the interrupt line
    HELD_IRQ_DELAY = 500,
    LID_OPEN_TIME = 2 * 33868800,
};

enum { RATE_MAX = 4096 }; // sectors a frame

// Sources in the event ring beside EVENT_SOURCE_CDROM.
enum { EVENT_SOURCE_CD_COMMAND = 17, EVENT_SOURCE_CD_READ = 18 };

enum CdromInterrupt { INT_DATA_READY = 1, INT_COMPLETE, INT_ACKNOWLEDGE, INT_DATA_END, INT_ERROR };

enum DriveStatus {
    STATUS_ERROR = 0x01,
    STATUS_MOTOR = 0x02,
    STATUS_SEEK_ERROR = 0x04,
    STATUS_ID_ERROR = 0x08,
    STATUS_SHELL_OPEN = 0x10,
    STATUS_READING = 0x20,
    STATUS_SEEKING = 0x40,
    STATUS_PLAYING = 0x80,
};

// Second byte of an error response.
enum ErrorCode {
    ERROR_SEEK = 0x04,
    ERROR_DOOR_OPENED = 0x08,
    ERROR_PARAMETER = 0x10,
    ERROR_WRONG_STATE = 0x20,
    ERROR_NOT_READY = 0x80,
};

enum DriveMode {
    MODE_AUTO_PAUSE = 0x02,
    MODE_REPORT = 0x04,
    MODE_FILTER = 0x08,
    MODE_WHOLE_SECTOR = 0x20,
    MODE_XA = 0x40,
    MODE_DOUBLE_SPEED = 0x80,
};

enum Submode { SUBMODE_AUDIO = 0x04, SUBMODE_REAL_TIME = 0x40, SUBMODE_END_OF_FILE = 0x80 };

struct CdromSectorSlot {
    u8 data[WHOLE_SECTOR_BYTES];
    i32 length; // 0 = empty
    i32 position;
};

// Bytes 15 to 19 of a whole sector.
struct CdromSectorHeader {
    u8 mode, file, channel, submode, coding;
};

struct CdromSeekTime {
    u8 minute, second, frame;
};

struct CdromVolumes {
    u8 left_left, left_right, right_left, right_right; // 0x80 = unity
};

struct AdpcmHistory {
    i32 newest, older;
};

// Everything the guest can see or feel of the drive; power-on is all of it at once.
struct CdromState {
    u8 index;
    u8 drive_status;
    u8 request;
    u8 irq_enable;
    u8 irq_flags; // the response that the guest has not acknowledged, 0 = none
    i32 irq_raised;
    i32 response_sequence;
    i32 irq_sequence;
    u64 irq_due_cycle; // 0 = at once
    u8 unseen;         // the guest has not looked since it gave the command that this response answers
    u8 parameters[16];
    i32 parameter_count;
    u8 response[16];
    i32 response_position;
    i32 response_length;

    u8 second_command;
    i32 second_pending;
    u64 second_deadline;
    i32 second_flag;
    u8 queued_command;
    u8 queued_parameters[16];
    i32 queued_count;
    i32 queued;

    u8 mode;
    CdromSeekTime setloc;
    i32 setloc_lba; // -1 = none
    u8 setloc_pending;
    i32 far_seek;
    u8 filter_file, filter_channel;
    u8 muted;

    i32 reading;
    u8 read_command;
    i32 read_lba; // next sector
    i32 sector_countdown;
    u64 next_sector_cycle;
    i32 consumer_wait;

    CdromSectorSlot slots[SLOTS];
    u32 current_slot; // the data FIFO
    u32 written_slot;
    u8 last_sector[WHOLE_SECTOR_BYTES];
    i32 last_lba; // -1 = none
    i32 last_length;
    i32 last_frame;
    u8 last_mode;
    u8 last_raw;
    CdromSectorHeader last_header;

    // A sector that arrived before the guest was done with the one before.
    u8 int1_held;
    u8 held_status;
    u32 held_slot;
    u64 int1_release_cycle; // 0 = none

    i32 playing;
    i32 play_track; // also while the music is paused; 0 = none
    i32 play_lba;   // next sector
    i32 play_countdown;
    i32 play_end_int4;
    i32 xa_end_int4;
    u64 audio_sectors_played;
    AdpcmHistory adpcm_left, adpcm_right;
    u8 xa_file, xa_channel, xa_coding; // 0xFF = none
    i32 xa_streaming;

    u8 lid_open;
    u8 shell_open_latch; // GetStat reports a closed shell once
    u8 lid_error_pending;
    u64 lid_close_cycle;
};

extern CdromState cdrom;

// The host's side and what a power-on leaves alone.
struct CdromSettings {
    DiscImage* disc;
    i32 speed_divisor = 1; // in effect
    i32 configured_divisor = 1;
    i32 instant_budget = 32;
    CdromVolumes pending_volumes = {0x80, 0, 0, 0x80};
    CdromVolumes applied_volumes = {0x80, 0, 0, 0x80};
    char region[4] = {'S', 'C', 'E', 'A'};
};

extern CdromSettings cdrom_settings;

// Registers.
void cdrom_respond(u8 interrupt, std::initializer_list<u8> bytes);
void cdrom_respond(u8 interrupt, const u8* bytes, i32 count);
void cdrom_update_irq();
void cdrom_run_queued_command();
int cdrom_slot_unread(const CdromSectorSlot& slot);
i32 cdrom_cycles_until(u64 cycle); // 0 when it has passed

// Commands.
void cdrom_execute_command(u8 command);
void cdrom_deliver_second_response();
i32 cdrom_setloc_target(); // LBA

// Drive.
void cdrom_start_read(u8 command);
void cdrom_stop_read();
i32 cdrom_scaled_delay(i32 cycles);
int cdrom_route_waits(); // the drive stands still until the guest is done
void cdrom_log_read_error(i32 lba);

// Audio.
void cdrom_start_play(u32 track, i32 lba);
void cdrom_stop_play();
void cdrom_play_tick(u32 cycles);
void cdrom_post_play_end();
void cdrom_reset_xa();
int cdrom_decode_xa(const u8* sector, const CdromSectorHeader& header); // 0 = no coding it knows

// Disc.
void cdrom_lid_tick();
void cdrom_empty_slots();

// Warm routes.
void cdrom_reset_route();
void cdrom_remove_routes();
void cdrom_note_setloc(i32 lba);
i32 cdrom_route_rate(); // sectors a frame; 0 = no route is active
void cdrom_note_route_sector();
void cdrom_note_route_wait(u32 cycles);

// Diagnostics.
enum : u64 { NO_RECORD = ~0ull };
struct CdromStats {
    u64 int1_holds, int1_lost, int1_delivered, stale_reads, slot_overwrites, consumer_waits,
        consumer_wait_cycles;
    // Stream records of the sector that waits and of the one last announced.
    u64 held_record = NO_RECORD, announced_record = NO_RECORD;
};
extern CdromStats cdrom_stats;

enum CdromCountedCommand {
    CDROM_READ_STARTS,
    CDROM_PAUSES,
    CDROM_SEEKS,
    CDROM_MOTOR_ONS,
    CDROM_STOPS,
    CDROM_COUNTED_COMMANDS
};
void cdrom_count_command(CdromCountedCommand command, i32 cycles);
u64 cdrom_note_due_sector(u64 scheduled_cycle, i32 lba); // its stream record
void cdrom_mark_sector(u64 record, u8 flag);
void cdrom_log_sector(int data, int xa_decoded, int xa_audio, const u8* bytes);
void cdrom_note_activity();
int cdrom_active_within(i32 frames);
