// The controller's block in a save state. Deadlines are stored as cycles from now on, so that they hold
// whatever the clock says after the load; of the sector slots only the one the guest reads is stored. A block
// is read into a copy and checked whole before any of it counts.
#include "drive/cdrom_state.h"

#include "base/environment.h"
#include "base/state_fields.h"
#include "board/clock.h"
#include "disc/disc_image.h"

#include <algorithm>
#include <cstdio>
#include <cstring>

// Where the format has reserved bytes: what the guest would notice if it were gone. Older files have zeros.
enum BlockMark : u8 { SETLOC_PENDING = 1, UNSEEN = 2, REST_IS_KNOWN = 4 };

struct CdromBlock {
    CdromState drive;
    i32 irq_due_delay, second_delay;
    CdromSectorSlot slot;
    i32 slot_unread;
    u8 marks;
    u8 volumes[2][4]; // written, applied
    i16 release_delay;
    u8 reserved;
    i32 reserved_frame;
    i32 read_time[3]; // minute, second, frame
    i32 speed_divisor, configured_divisor, instant_budget;
};

#define DRIVE(member, ...) STATE_FIELD(CdromBlock, drive.member __VA_OPT__(, ) __VA_ARGS__)
#define BLOCK(...) STATE_FIELD(CdromBlock, __VA_ARGS__)
#define SAMPLE -0x8000, 0x7FFF
#define DISC_LBA -LEAD_IN, 1000000
#define COUNTDOWN -0x40000000, 0x40000000

static constexpr StateField fields[] = {
    DRIVE(index, 0, 3),
    DRIVE(drive_status),
    DRIVE(request),
    DRIVE(irq_enable, 0, 0x1F),
    DRIVE(irq_flags, 0, 0x1F),
    DRIVE(irq_raised, 0, 1),
    DRIVE(response_sequence),
    DRIVE(irq_sequence),
    BLOCK(irq_due_delay, 0, INT32_MAX),
    DRIVE(parameters),
    DRIVE(parameter_count, 0, 16),
    DRIVE(response),
    DRIVE(response_position, 0, 16),
    DRIVE(response_length, 0, 16),
    BLOCK(slot.data),
    BLOCK(slot.position),
    BLOCK(slot_unread),
    BLOCK(slot.length),
    DRIVE(last_sector),
    DRIVE(last_lba, DISC_LBA),
    DRIVE(last_length, 0, WHOLE_SECTOR_BYTES),
    BLOCK(marks, 0, 7),
    BLOCK(volumes),
    BLOCK(release_delay, 0, HELD_IRQ_DELAY),
    DRIVE(consumer_wait, 0, SECTOR_SINGLE_SPEED),
    BLOCK(reserved),
    BLOCK(reserved_frame),
    DRIVE(last_mode),
    DRIVE(last_raw),
    DRIVE(last_header.mode),
    DRIVE(last_header.file),
    DRIVE(last_header.channel),
    DRIVE(last_header.submode),
    DRIVE(last_header.coding),
    DRIVE(setloc.minute),
    DRIVE(setloc.second),
    DRIVE(setloc.frame),
    DRIVE(setloc_lba, DISC_LBA),
    DRIVE(far_seek, 0, 1),
    DRIVE(reading, 0, 1),
    BLOCK(read_time, 0, 255),
    DRIVE(mode),
    DRIVE(read_command),
    DRIVE(sector_countdown, COUNTDOWN),
    DRIVE(filter_file),
    DRIVE(filter_channel),
    DRIVE(muted, 0, 1),
    DRIVE(playing, 0, 1),
    DRIVE(play_track, 0, 99),
    DRIVE(play_lba, DISC_LBA),
    DRIVE(play_countdown, COUNTDOWN),
    DRIVE(play_end_int4, 0, 1),
    DRIVE(xa_end_int4, 0, 1),
    DRIVE(audio_sectors_played),
    DRIVE(adpcm_left.newest, SAMPLE),
    DRIVE(adpcm_left.older, SAMPLE),
    DRIVE(adpcm_right.newest, SAMPLE),
    DRIVE(adpcm_right.older, SAMPLE),
    DRIVE(xa_file),
    DRIVE(xa_channel),
    DRIVE(xa_coding),
    DRIVE(xa_streaming, 0, 1),
    BLOCK(speed_divisor, 0, 1024),
    BLOCK(configured_divisor, 0, 1024),
    BLOCK(instant_budget, 1, RATE_MAX),
    DRIVE(second_command),
    DRIVE(second_pending, 0, 1),
    BLOCK(second_delay, 0, INT32_MAX),
    DRIVE(second_flag),
    DRIVE(queued_command),
    DRIVE(queued_parameters),
    DRIVE(queued_count, 0, 16),
    DRIVE(queued, 0, 1),
    DRIVE(int1_held, 0, 1),
    DRIVE(held_status),
};

static u8 marks() {
    return (u8)((cdrom.setloc_pending ? SETLOC_PENDING : 0) | (cdrom.unseen ? UNSEEN : 0) | REST_IS_KNOWN);
}

u32 cdrom_serialize(ByteWriter* writer) {
    const i32 time = std::max(cdrom.read_lba + LEAD_IN, 0);
    const CdromSectorSlot& slot = cdrom.slots[cdrom.current_slot];
    CdromBlock block = {.drive = cdrom,
                        .irq_due_delay = cdrom_cycles_until(cdrom.irq_due_cycle),
                        .second_delay = cdrom.second_pending ? cdrom_cycles_until(cdrom.second_deadline) : 0,
                        .slot = slot,
                        .slot_unread = cdrom_slot_unread(slot),
                        .marks = marks(),
                        .volumes = {},
                        .release_delay = (i16)cdrom_cycles_until(cdrom.int1_release_cycle),
                        .reserved = 0,
                        .reserved_frame = 0,
                        .read_time = {time / 4500, time / 75 % 60, time % 75},
                        .speed_divisor = cdrom_settings.speed_divisor,
                        .configured_divisor = cdrom_settings.configured_divisor,
                        .instant_budget = cdrom_settings.instant_budget};
    memset(block.slot.data + slot.length, 0, sizeof slot.data - (size_t)slot.length);
    memcpy(block.volumes[0], &cdrom_settings.pending_volumes, 4);
    memcpy(block.volumes[1], &cdrom_settings.applied_volumes, 4);
    if (cdrom.int1_held) { // sectors of sound may have come after the one that waits
        const CdromSectorSlot& held = cdrom.slots[cdrom.held_slot];
        memcpy(block.drive.last_sector, held.data, sizeof held.data);
        block.drive.last_length = held.length;
    }
    return (u32)state_fields_put(writer, &block, fields);
}

u32 cdrom_state_size() {
    ByteWriter count{};
    cdrom_serialize(&count);
    return (u32)count.size;
}

void cdrom_save_state(u8* block) {
    ByteWriter writer{block, block + cdrom_state_size(), 0};
    cdrom_serialize(&writer);
}

static void restore_slots(CdromState* drive, CdromSectorSlot slot, i16 release_delay) {
    if (slot.length < 0 || slot.length > WHOLE_SECTOR_BYTES) slot.length = 0;
    if (slot.position < 0 || slot.position > slot.length) slot.position = 0;
    drive->slots[0] = slot;
    if (!drive->int1_held) return;
    // The sector that still waits is the newest one.
    drive->held_slot = drive->written_slot = 1;
    memcpy(drive->slots[1].data, drive->last_sector, WHOLE_SECTOR_BYTES);
    drive->slots[1].length = drive->last_length;
    if (!release_delay && !drive->irq_flags) release_delay = HELD_IRQ_DELAY;
    if (release_delay) drive->int1_release_cycle = cycle_counter + (u32)release_delay;
}

// An open lid stays open for its whole time again.
static void restore_lid(CdromState* drive) {
    if (!cdrom_settings.disc || !(drive->drive_status & STATUS_SHELL_OPEN)) return;
    drive->shell_open_latch = 1;
    if (!(drive->drive_status & STATUS_ERROR)) return;
    drive->lid_open = 1;
    drive->lid_close_cycle = cycle_counter + LID_OPEN_TIME;
}

u32 cdrom_load_state(const u8* bytes, u32 length) {
    if (!bytes || length != cdrom_state_size()) return 0;
    CdromBlock block{};
    ByteWriter reader{(u8*)bytes, (u8*)bytes + length, 0};
    CdromState& drive = block.drive;
    if (!state_fields_get(&reader, &block, fields) || drive.response_position > drive.response_length)
        return 0;

    drive.setloc_pending = (block.marks & SETLOC_PENDING) != 0;
    drive.unseen = (block.marks & UNSEEN) != 0;
    drive.read_lba = (block.read_time[0] * 60 + block.read_time[1]) * 75 + block.read_time[2] - LEAD_IN;
    drive.irq_due_cycle = block.irq_due_delay ? cycle_counter + (u32)block.irq_due_delay : 0;
    drive.second_deadline = drive.second_pending ? cycle_counter + (u32)block.second_delay : 0;
    if (drive.reading && drive.sector_countdown > 0)
        drive.next_sector_cycle = cycle_counter + (u32)drive.sector_countdown;
    drive.last_frame = block.reserved_frame;
    restore_slots(&drive, block.slot, block.release_delay);
    restore_lid(&drive);
    cdrom = drive;
    if (block.marks & REST_IS_KNOWN) {
        memcpy(&cdrom_settings.pending_volumes, block.volumes[0], 4);
        memcpy(&cdrom_settings.applied_volumes, block.volumes[1], 4);
    }
    // The drive is as fast as this run's player wants it, unless the state is older than the game's start.
    const bool game_runs = block.speed_divisor == block.configured_divisor;
    cdrom_settings.speed_divisor = game_runs ? cdrom_settings.configured_divisor : block.speed_divisor;
    cdrom_stats.held_record = cdrom_stats.announced_record = NO_RECORD;
    return 1;
}

// For three seconds after a load, nothing that the guest waits for is far away.
enum { BOOST_VBLANKS = 180, LONGEST_BOOSTED_DELAY = 4096 };
static i32 boost_vblanks;

static int too_far(u64 deadline) { return deadline > cycle_counter + LONGEST_BOOSTED_DELAY; }

void cdrom_clamp_pending_delays(int verbose) {
    const u64 soon = cycle_counter + LONGEST_BOOSTED_DELAY;
    if (cdrom.second_pending && too_far(cdrom.second_deadline)) {
        if (verbose)
            printf("cdrom: savestate clamped pending cmd=0x%02X delay %d -> %d\n", cdrom.second_command,
                   cdrom_cycles_until(cdrom.second_deadline), LONGEST_BOOSTED_DELAY);
        cdrom.second_deadline = soon;
    }
    if (cdrom_data_read_active() && cdrom.sector_countdown > LONGEST_BOOSTED_DELAY) {
        if (verbose)
            printf("cdrom: savestate clamped read_delay %d -> %d\n", cdrom.sector_countdown,
                   LONGEST_BOOSTED_DELAY);
        cdrom.sector_countdown = LONGEST_BOOSTED_DELAY;
        cdrom.next_sector_cycle = soon;
    }
    if (too_far(cdrom.irq_due_cycle)) cdrom.irq_due_cycle = soon;
}

void cdrom_arm_post_load_boost() {
    const char* probe = env_text("PSX_POST_LOAD_PROBE");
    const int verbose = probe && *probe == '1';
    boost_vblanks = BOOST_VBLANKS;
    cdrom_clamp_pending_delays(verbose);
    if (verbose)
        printf("cdrom: savestate boost armed for %d vblanks (delay cap %d)\n", BOOST_VBLANKS,
               LONGEST_BOOSTED_DELAY);
}

void cdrom_post_load_boost_tick() {
    if (boost_vblanks <= 0) return;
    cdrom_clamp_pending_delays(0);
    boost_vblanks--;
}

int cdrom_post_load_boost_active() {
    return boost_vblanks > 0 &&
           ((cdrom.second_pending && cdrom.second_deadline > cycle_counter) || cdrom_data_read_active());
}
i32 cdrom_post_load_boost_left() { return boost_vblanks; }
