// The drive: cycles in, sectors out. Each data sector goes into the next of eight slots and is announced with
// INT1; one that arrives before the guest is done with the last waits for its acknowledge.
#include "drive/cdrom_state.h"
#include "drive/cdrom_trace.h"

#include "base/environment.h"
#include "base/host_clock.h"
#include "base/host_services.h"
#include "base/osd.h"
#include "board/clock.h"
#include "board/event_ring.h"
#include "board/video_standard.h"
#include "disc/disc_image.h"
#include "sound/cd_audio_ring.h"

#include <algorithm>
#include <cstdio>
#include <cstring>

// Moves the drive forward with the guest's cycles. cdrom_tick settles the lid, the interrupt line
// and waiting answers first, then read_tick counts down to the next sector, fetches it from the
// image and has deliver_sector decode it as sound or store it as data. offer_sector then announces
// a data sector, holds it back or hands it straight to DMA. written_slot is the drive's end of the
// slots and current_slot the guest's; they part while a sector is held. Periods shrink with the
// speed settings, except in the XA and filter modes, which keep the console's own pace.
static i32 native_period() {
    return cdrom.mode & MODE_DOUBLE_SPEED ? SECTOR_DOUBLE_SPEED : SECTOR_SINGLE_SPEED;
}

// A divisor of 4 turns 30000 cycles into 7500, unless SHORTEST_DELAY is longer. A divisor of 0
// ignores the delay and shares a frame out among instant_budget sectors.
i32 cdrom_scaled_delay(i32 cycles) {
    const i32 divisor = cdrom_settings.speed_divisor;
    return std::max<i32>(SHORTEST_DELAY,
                         divisor ? cycles / divisor : FRAME_CYCLES / cdrom_settings.instant_budget);
}

// A warm route has a speed of its own.
static i32 scaled_read_delay(i32 cycles) {
    // The rate is in sectors a frame and takes the place of the divisor; 0 leaves the divisor in
    // charge.
    const i32 rate = cdrom_route_rate();
    return rate ? std::max<i32>(SHORTEST_DELAY, FRAME_CYCLES / rate) : cdrom_scaled_delay(cycles);
}

// Stands in until a DMA hook is installed, so that cdrom_dma_waits can be called without a null
// check.
static int no_dma() { return 0; }
int (*cdrom_dma_waits)() = no_dma;
// True when DMA is waiting and the announced slot still has a whole word for it.
static int dma_takes_current_sector() { return cdrom_dma_waits() && cdrom_dma_word_ready(); }

// Only the announcement is forgotten; the sector's bytes and held_slot stay. release_held_sector
// copies status and record out before it calls this.
static void drop_held_sector() {
    cdrom.int1_held = 0;
    cdrom.held_status = 0;
    cdrom.int1_release_cycle = 0;
    cdrom_stats.held_record = NO_RECORD;
}

// The slots aren't emptied, so the guest can still fetch the sector announced last.
void cdrom_stop_read() {
    cdrom.reading = 0;
    cdrom.read_command = 0;
    cdrom.sector_countdown = 0;
    cdrom.next_sector_cycle = 0;
    drop_held_sector();
}

static void print_read_start(i32 delay) {
    static const int enabled = env_flag("PSX_RB_CD_BISECT", 0);
    if (!enabled) return;
    fprintf(
        stderr,
        "vantrel: rb cd-bisect ReadN-arm cyc=%llu csv=%u rd0=%d mode=%02x div=%d cmd=%02x lba=%d seek=%02d:%02d:%02d irq_f=%02x present_d=%d\n",
        (unsigned long long)cycle_counter, frame_cycles, delay, cdrom.mode, cdrom_settings.speed_divisor,
        cdrom.read_command, cdrom.read_lba, cdrom.setloc.minute, cdrom.setloc.second, cdrom.setloc.frame,
        cdrom.irq_flags, cdrom_cycles_until(cdrom.irq_due_cycle));
    fflush(stderr);
}

void cdrom_start_read(u8 command) {
    // Must be read before the XA state is reset below, as the choice of delay depends on it.
    const bool streamed = cdrom.xa_streaming;
    cdrom_stop_play();
    cdrom_empty_slots();
    drop_held_sector();
    if (cdrom.mode & MODE_XA) {
        cdrom_reset_xa();
        cdrom_audio_ring_clear();
    }
    cdrom.setloc_pending = 0;
    cdrom.read_lba = cdrom_setloc_target();
    cdrom.read_command = command;
    i32 delay = cdrom.mode & MODE_DOUBLE_SPEED ? FIRST_SECTOR_DOUBLE_SPEED : FIRST_SECTOR_SINGLE_SPEED;
    // Sound has to arrive at the rate at which it is played, so only plain data reads are sped up.
    if (!(cdrom.mode & (MODE_XA | MODE_FILTER)) && !streamed) delay = scaled_read_delay(delay);
    cdrom.sector_countdown = delay;
    // The countdown decides when the sector comes. The absolute cycle is kept beside it for
    // cdrom_note_due_sector and is set again with each new period.
    cdrom.next_sector_cycle = cycle_counter + (u32)delay;
    cdrom.reading = 1;
    cdrom.drive_status = (cdrom.drive_status & ~STATUS_PLAYING) | STATUS_READING;
    cdrom_count_command(CDROM_READ_STARTS, delay);
    event_ring_append(EVENT_ENQ, EVENT_SOURCE_CD_READ, (u32)delay);
    print_read_start(delay);
}

// Past the disc's end there is silence; a sector that the host cannot read is an error.
static int host_read_failed(i32 lba) { return (u32)lba < disc_sector_count(cdrom_settings.disc); }

void cdrom_log_read_error(i32 lba) {
    enum { SHOWN_MS = 4000, PERIOD_MS = 10000 };
    static bool logged;
    static u32 shown_at;
    // Errors at 0, 3 and 12 seconds show a toast at 0 and 12, but only the first is printed. The
    // unsigned difference stays right when the tick count wraps round.
    if (!logged || host_ticks() - shown_at >= PERIOD_MS) {
        osd_show_toast("The disc image can't be read any more", SHOWN_MS);
        shown_at = host_ticks();
    }
    if (!logged) fprintf(stderr, "vantrel: cannot read sector %d of the disc image\n", lba);
    logged = true;
}

// user_data can point into the object's own bytes, so a copy would still refer to the original.
// Pass it by reference.
struct ReadSector {
    u8 bytes[SECTOR_BYTES]; // whole when raw, else only the user data at their place
    u8 raw;
    CdromSectorHeader header;
    const u8* user_data;
};

static int read_sector(i32 lba, ReadSector* sector) {
    *sector = {};
    // In a raw mode 2 sector the user data follows 12 bytes of sync, 4 of header and 8 of
    // subheader.
    sector->user_data = sector->bytes + 24;
    sector->raw = (u8)disc_read_sector_raw(cdrom_settings.disc, (u32)lba, sector->bytes, SECTOR_BYTES);
    // Without a raw sector the header stays zero and only user data is read, to its usual place. A
    // failed read counts as an error inside the disc alone; past the end the sector still goes
    // through. A negative number turns into a huge unsigned one and so counts as past the end.
    if (!sector->raw)
        return disc_read_sector(cdrom_settings.disc, (u32)lba, sector->bytes + 24) || !host_read_failed(lba);
    sector->user_data = disc_sector_user_data(sector->bytes);
    sector->header.mode = sector->bytes[15];
    // Copies file, channel, submode and coding in one go, so these fields must stay next to each
    // other and in this order in CdromSectorHeader.
    if (sector->header.mode == 2) memcpy(&sector->header.file, sector->bytes + 16, 4);
    return 1;
}

static void store_data_sector(const ReadSector& sector, i32 lba) {
    cdrom.written_slot = (cdrom.written_slot + 1) % SLOTS;
    CdromSectorSlot& slot = cdrom.slots[cdrom.written_slot];
    // The drive never waits for a free slot. A sector still unread after a full round is
    // overwritten and merely counted.
    if (cdrom_slot_unread(slot)) cdrom_stats.slot_overwrites++;
    // Puts the read position back to 0 and zeroes the data, which leaves the made-up subheader
    // below at zero.
    slot = {};
    if (!(cdrom.mode & MODE_WHOLE_SECTOR)) {
        slot.length = USER_DATA_BYTES;
        memcpy(slot.data, sector.user_data, USER_DATA_BYTES);
    } else if (sector.raw) {
        slot.length = WHOLE_SECTOR_BYTES;
        // The 12 bytes of sync at the front aren't part of what the guest gets.
        memcpy(slot.data, sector.bytes + 12, WHOLE_SECTOR_BYTES);
    } else { // header and subheader made up around the user data
        slot.length = 12 + USER_DATA_BYTES;
        put_bcd_time(slot.data, lba + LEAD_IN);
        slot.data[3] = 2;
        memcpy(slot.data + 12, sector.user_data, USER_DATA_BYTES);
    }
    memcpy(cdrom.last_sector, slot.data, sizeof slot.data);
    cdrom.last_length = slot.length;
    cdrom_note_activity();
    cdrom_note_route_sector();
}

// Sound is noted as the last sector but takes no slot, so the guest can't fetch it and no unread
// data is displaced.
static void store_other_sector(const ReadSector& sector) {
    memset(cdrom.last_sector, 0, sizeof cdrom.last_sector);
    memcpy(cdrom.last_sector, sector.user_data, USER_DATA_BYTES);
    cdrom.last_length = USER_DATA_BYTES;
}

static bool passes_filter(const CdromSectorHeader& header) {
    return !(cdrom.mode & MODE_FILTER) ||
           (header.file == cdrom.filter_file && header.channel == cdrom.filter_channel);
}

// XA sound goes to the sound hardware when the guest asked for that, and is never data under a filter.
static int deliver_sector(const ReadSector& sector, i32 lba) {
    const CdromSectorHeader& header = sector.header;
    // Both bits must be set: if either is missing it shows up in ~submode and the result is false.
    const bool xa_sound = !(~header.submode & (SUBMODE_REAL_TIME | SUBMODE_AUDIO));
    int decoded = 0;
    if (xa_sound && (cdrom.mode & MODE_XA) && !cdrom.muted) {
        if (passes_filter(header))
            decoded = cdrom_decode_xa(sector.bytes, header);
        else
            cdrom_trace(CDROM_TRACE_XA_FILTERED_OR_AUDIO, 0, header.file << 8 | header.channel, 0);
    }
    // A sector that wasn't decoded is data, with one exception: XA sound under a filter. With both
    // XA and the filter off, sound sectors go to the guest like any other.
    const int data = !decoded && !(xa_sound && (cdrom.mode & MODE_FILTER));
    // The last sound sector of the chosen channel asks read_tick for INT4. Auto-pause clears
    // cdrom.reading already here, and read_tick looks at that before it plans another sector.
    if ((header.submode & SUBMODE_END_OF_FILE) && (header.submode & SUBMODE_AUDIO) && passes_filter(header)) {
        cdrom.xa_end_int4 = 1;
        if (cdrom.mode & MODE_AUTO_PAUSE) cdrom_stop_read();
    }
    if (data)
        store_data_sector(sector, lba);
    else
        store_other_sector(sector);
    cdrom.last_lba = lba;
    cdrom.last_frame = (i32)frame_number;
    cdrom.last_mode = cdrom.mode;
    cdrom.last_raw = sector.raw;
    cdrom.last_header = header;
    cdrom_log_sector(data, decoded, xa_sound, data ? cdrom.last_sector : sector.user_data);
    return data;
}

static void announce_sector(u32 slot, u8 status, u64 record) {
    // From here on the guest and DMA read from the new slot; whatever was left in the old one is
    // out of their reach.
    cdrom.current_slot = slot;
    cdrom_respond(INT_DATA_READY, {status});
    cdrom_stats.int1_delivered++;
    cdrom_stats.announced_record = record;
    cdrom_mark_sector(record, STREAM_INT1_POSTED);
}

static void hold_sector(u64 record) {
    // One announcement can be held. A newer sector takes its place, and the older one is never
    // announced although its bytes may still be in their slot.
    if (cdrom.int1_held) {
        cdrom_stats.int1_lost++;
        cdrom_trace(CDROM_TRACE_INT1_LOST, 0, cdrom.last_lba, 0);
        cdrom_mark_sector(cdrom_stats.held_record, STREAM_LOST);
    }
    cdrom.int1_held = 1;
    cdrom.held_status = cdrom.drive_status;
    cdrom.held_slot = cdrom.written_slot;
    cdrom_stats.int1_holds++;
    cdrom_stats.held_record = record;
    cdrom_mark_sector(record, STREAM_HELD);
}

static void release_held_sector() {
    // 0 means that no release is planned. The acknowledge register plans one, and so does
    // offer_sector when no acknowledge is to be expected.
    if (!cdrom.int1_release_cycle || cdrom.int1_release_cycle > cycle_counter) return;
    cdrom.int1_release_cycle = 0;
    // If a new answer has set the flags meanwhile, the sector stays held and the next acknowledge
    // plans another release.
    if (!cdrom.int1_held || cdrom.irq_flags) return;
    if (dma_takes_current_sector()) {
        cdrom.int1_release_cycle = cycle_counter + HELD_IRQ_DELAY;
        return;
    }
    // Copied first, because drop_held_sector clears both. held_slot survives it and can be used
    // afterwards.
    const u64 record = cdrom_stats.held_record;
    const u8 status = cdrom.held_status;
    drop_held_sector();
    announce_sector(cdrom.held_slot, status, record);
}

// The data FIFO keeps the announced sector until the next one is announced, so that a guest which is late,
// or DMA in the middle of it, never gets half of another. Only DMA that has emptied it and wants more is
// served at once.
static void offer_sector(u64 record) {
    // DMA is waiting and less than a word is left in the announced slot, so it moves on to the new
    // sector without another interrupt.
    if (cdrom.irq_flags && cdrom_dma_waits() && !dma_takes_current_sector()) {
        cdrom.current_slot = cdrom.written_slot;
        cdrom_mark_sector(record, STREAM_TAKEN_BY_DMA);
    } else if (cdrom.irq_flags) {
        hold_sector(record);
    } else if (dma_takes_current_sector()) {
        hold_sector(record);
        // With no flags set, no acknowledge is due that would start the release, so it is planned
        // here.
        cdrom.int1_release_cycle = cycle_counter + HELD_IRQ_DELAY;
    } else {
        if (cdrom_slot_unread(cdrom.slots[cdrom.current_slot]))
            cdrom_trace(CDROM_TRACE_LID_OR_UNREAD, 0, cdrom.slots[cdrom.current_slot].position, 0);
        announce_sector(cdrom.written_slot, cdrom.drive_status, record);
    }
}

static i32 next_period() {
    if (cdrom.xa_streaming || (cdrom.mode & (MODE_XA | MODE_FILTER))) return native_period();
    return scaled_read_delay(native_period());
}

// The guest still works on the last sector, and DMA isn't taking it away.
static int guest_is_busy() { return cdrom.int1_held || (cdrom.irq_flags && !cdrom_dma_waits()); }

// While this is true the countdown stands still, so cdrom_cycles_to_next_event must not count on
// it.
int cdrom_route_waits() { return cdrom_route_rate() && guest_is_busy(); }

// A drive that runs faster than the console's own waits for the guest, for as long as the real one would have
// taken. Answers the cycles that are left for reading.
static u32 wait_for_guest(u32 cycles) {
    if (!guest_is_busy()) return cycles;
    // On a route the wait has no limit: the countdown stops until the guest is done.
    if (cdrom_route_rate()) {
        cdrom_note_route_wait(cycles);
        return 0;
    }
    const u8 streaming = MODE_XA | MODE_WHOLE_SECTOR | MODE_FILTER;
    if (cdrom.xa_streaming || (cdrom.mode & streaming) || cdrom_settings.speed_divisor == 1) return cycles;
    // Waits for one sector add up to at most one native period. With a period of 1000, 900 already
    // waited and 300 cycles arriving, 100 more are waited and 200 count towards reading. read_tick
    // starts the sum again with each sector.
    const u32 waited = std::min(cycles, (u32)std::max(native_period() - cdrom.consumer_wait, 0));
    cdrom.consumer_wait += (i32)waited;
    cdrom_stats.consumer_waits += waited > 0;
    cdrom_stats.consumer_wait_cycles += waited;
    return cycles - waited;
}

static void report_read_error() {
    cdrom_log_read_error(cdrom.read_lba);
    cdrom_stop_read();
    // cdrom_stop_read doesn't clear this bit. The error bit goes into the answer alone, and
    // reading resumes only with a new command.
    cdrom.drive_status &= ~STATUS_READING;
    cdrom_respond(INT_ERROR, {(u8)(cdrom.drive_status | STATUS_ERROR), ERROR_SEEK});
}

static void read_tick(u32 cycles) {
    cdrom.sector_countdown -= (i32)wait_for_guest(cycles);
    if (cdrom.sector_countdown > 0) return;
    // The flags are clear, so the held sector is about to be released. Reading another now would
    // push it out and lose it.
    if (cdrom.int1_held && !cdrom.irq_flags) return; // it is announced first

    ReadSector sector;
    if (!read_sector(cdrom.read_lba, &sector)) {
        if (cdrom.irq_flags)
            cdrom.sector_countdown = SHORTEST_DELAY; // try again until the guest can hear of it
        else
            report_read_error();
        return;
    }
    const u64 record = cdrom_note_due_sector(cdrom.next_sector_cycle, cdrom.read_lba);
    // The sector is delivered under its own number and read_lba moves on. The call can also end
    // the read, through auto-pause.
    const int data = deliver_sector(sector, cdrom.read_lba++);
    if (data) cdrom_mark_sector(record, STREAM_DATA);
    if (cdrom.xa_end_int4 && !cdrom.irq_flags) {
        // INT4 goes out in place of this sector's own INT1.
        cdrom.xa_end_int4 = 0;
        cdrom_respond(INT_DATA_END, {cdrom.drive_status});
    } else if (data) {
        offer_sector(record);
    }
    // Auto-pause may have stopped the read, and then no next sector may be planned.
    if (!cdrom.reading) return;
    const i32 period = next_period();
    cdrom.consumer_wait = 0;
    // Any overshoot is carried over so that the average rate holds: -20 with a period of 1000
    // leaves 980. A drive more than a period behind, say at -2500, starts a full period instead of
    // catching up in a burst.
    cdrom.sector_countdown += period;
    if (cdrom.sector_countdown <= 0) cdrom.sector_countdown = period;
    cdrom.next_sector_cycle = cycle_counter + (u32)cdrom.sector_countdown;
}

// Answers and queued commands come before sectors because an INT1 can only be announced while no
// flags are set. The lid and the interrupt line are looked at again at the end, since the steps
// between may have posted new answers.
void cdrom_tick(u32 cycles) {
    cdrom_lid_tick();
    cdrom_update_irq();
    cdrom_deliver_second_response();
    cdrom_run_queued_command();
    release_held_sector();
    if (cdrom.reading) read_tick(cycles);
    if (cdrom.playing) cdrom_play_tick(cycles);
    cdrom_post_play_end();
    cdrom_lid_tick();
    cdrom_update_irq();
}

u32 cdrom_data_read_recent() {
    if (cdrom.xa_streaming) return 0;
    return cdrom.reading || cdrom_active_within(30);
}
u32 cdrom_data_read_active() { return cdrom.reading && !cdrom.xa_streaming; }
u32 cdrom_xa_streaming() { return cdrom.xa_streaming != 0; }
u32 cdrom_playing_audio() { return cdrom.playing != 0; }
u32 cdrom_stream_read_active() {
    return cdrom.xa_streaming ||
           (cdrom.reading && (cdrom.mode & (MODE_XA | MODE_WHOLE_SECTOR | MODE_FILTER)));
}

// Only noted here; the drive runs at the new speed once cdrom_apply_speed_divisor is called.
// Negative values become 0, which means instant.
void cdrom_set_speed_divisor(i32 divisor) { cdrom_settings.configured_divisor = std::max(divisor, 0); }
i32 cdrom_apply_speed_divisor() { return cdrom_settings.speed_divisor = cdrom_settings.configured_divisor; }
void cdrom_set_instant_budget(i32 sectors_per_frame) {
    // The lower bound matters, because cdrom_scaled_delay divides by the budget.
    cdrom_settings.instant_budget = std::clamp<i32>(sectors_per_frame, 1, RATE_MAX);
}
i32 cdrom_instant_budget() { return cdrom_settings.instant_budget; }
