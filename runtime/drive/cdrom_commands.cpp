// A command runs as its byte is written and answers at once; those that take time answer again when their
// deadline has passed and the guest has acknowledged the first answer. Any command cancels the second answer
// of the last.
#include "drive/cdrom_state.h"
#include "drive/cdrom_trace.h"

#include "board/clock.h"
#include "board/event_ring.h"
#include "disc/disc_image.h"
#include "sound/cd_audio_ring.h"

#include <algorithm>
#include <cstdlib>
#include <cstring>

// Runs the guest's command bytes through one table with a first step and, for some, a finishing
// step. The first step reads cdrom.parameters, changes the shared cdrom state and responds; if
// there is more to come it leaves its number and a deadline through answer_again_after.
// cdrom_deliver_second_response, called from the drive's tick and from the acknowledge register,
// later finds the finishing step by that number. Reads and CD audio are started and stopped here,
// but they advance in the tick. A step that stops the drive works out its delay first, because
// stopping clears the state the delay depends on.
enum : i32 {
    MOTOR_DELAY = 30000,
    INIT_DELAY = 0x20000,
    GET_ID_DELAY = 33868,
    READ_TOC_DELAY = 30000000,
    FAR_SEEK_DELAY = 0x1B9000,
    NEAR_SEEK_DELAY = 2048,
    PAUSE_AT_REST_DELAY = 5000,
};

// Each ten is stored as sixteen, so six comes off for every one in the high digit: 0x25 is 37,
// less 2 * 6, which gives 25. Digits above 9 aren't checked; 0x1A gives 20.
static u32 from_bcd(u8 value) { return value - (value >> 4) * 6u; }

static void acknowledge() { cdrom_respond(INT_ACKNOWLEDGE, {cdrom.drive_status}); }
static void complete() { cdrom_respond(INT_COMPLETE, {cdrom.drive_status}); }
// The extra bits go into this one answer. cdrom.drive_status keeps its value, so a later command
// doesn't report the error again.
static void refuse(u8 extra_status, u8 code) {
    cdrom_respond(INT_ERROR, {(u8)(cdrom.drive_status | extra_status), code});
}
static void refuse(u8 extra_status) { cdrom_respond(INT_ERROR, {(u8)(cdrom.drive_status | extra_status)}); }

// There is room for one second answer. A step must call it while it runs, not earlier, since
// cdrom_execute_command clears second_pending just before the step. The deadline counts from the
// command, not from the guest's acknowledge.
static void answer_again_after(u8 command, i32 cycles) {
    cdrom.second_command = command;
    cdrom.second_pending = 1;
    cdrom.second_flag = 1;
    cdrom.second_deadline = cycle_counter + (u32)cycles;
}

// An empty drive answers like one with an open shell, since cdrom_disc_present is false for both.
static u8 status_of_shell() { return cdrom_disc_present() ? STATUS_MOTOR : STATUS_SHELL_OPEN; }

// cdrom_stop_read leaves the status bits as they are, so each caller here sets or masks
// cdrom.drive_status afterwards and before it answers.
static void stop_everything() {
    cdrom_stop_read();
    cdrom_stop_play();
    cdrom_reset_xa();
    cdrom_audio_ring_clear();
}

static i32 motor_delay() { return cdrom.xa_streaming ? MOTOR_DELAY : cdrom_scaled_delay(MOTOR_DELAY); }

// A closed shell is reported as opened once.
static void get_stat() {
    cdrom.drive_status |= status_of_shell();
    acknowledge();
    // The answer has gone out with the bit still set; only now may it be cleared. While the lid is
    // open the latch stays, so the one report after closing isn't used up early.
    if (cdrom.lid_open || !cdrom.shell_open_latch) return;
    cdrom.shell_open_latch = 0;
    cdrom.drive_status &= ~STATUS_SHELL_OPEN;
}

// Turns minute, second and frame into a sector number, at 75 frames a second: 00:02:16 is 2 * 75 +
// 16 = 166, less LEAD_IN. A time inside the lead-in gives a negative number, which play raises to
// 0.
i32 cdrom_setloc_target() {
    return (cdrom.setloc.minute * 60 + cdrom.setloc.second) * 75 + cdrom.setloc.frame - LEAD_IN;
}

static void set_loc() {
    if (cdrom.parameter_count >= 3) {
        // Distance is measured from the last sector delivered or, when there was none, from the
        // previous target. It has to be taken before setloc_lba is overwritten below.
        const i32 reference = cdrom.last_lba >= 0 ? cdrom.last_lba : cdrom.setloc_lba;
        cdrom.setloc = {(u8)from_bcd(cdrom.parameters[0]), (u8)from_bcd(cdrom.parameters[1]),
                        (u8)from_bcd(cdrom.parameters[2])};
        cdrom.setloc_lba = cdrom_setloc_target();
        // Tells play and read that a new target is waiting, so that they go there and don't carry
        // on where they were.
        cdrom.setloc_pending = 1;
        // Sixteen sectors either way still count as near, seventeen as far. seek chooses its delay
        // by this.
        cdrom.far_seek = abs(cdrom.setloc_lba - reference) > 16;
        cdrom_note_setloc(cdrom.setloc_lba);
    }
    acknowledge();
}

// The table of contents gives a track's start in whole seconds: a game that goes by it arrives exactly there,
// up to 74 sectors early, which on a pressed disc is still the track's own pause.
static bool has_begun_at(u32 track, i32 lba) {
    // With 75 sectors a second, a start of 1000 is told as 1000 / 75 * 75 = 975. Sector 975 then
    // counts as the track's even if its pause begins at 990, while 976 doesn't.
    const u32 told = disc_track_start(cdrom_settings.disc, track) / SECTORS_PER_SECOND * SECTORS_PER_SECOND;
    return (i32)disc_track_pregap_start(cdrom_settings.disc, track) <= lba || (i32)told == lba;
}

// Tracks are looked up by their numbers, from 1 on.
static u32 track_at(i32 lba) {
    // The loop doesn't stop at the first match, so the last track that has begun wins. 0 is the
    // answer when none has.
    u32 track = 0;
    for (u32 number = 1; number <= disc_track_count(cdrom_settings.disc); number++)
        if (has_begun_at(number, lba)) track = number;
    return track;
}

static void play() {
    if (!cdrom_disc_present()) return refuse(STATUS_ERROR);
    const u32 wanted = cdrom.parameter_count ? from_bcd(cdrom.parameters[0]) : 0;
    // Without a track number or a new SetLoc, play resumes at play_lba. That works after a pause
    // because pause_reading puts play_track back.
    const bool goes_on = !wanted && cdrom.play_track && !cdrom.setloc_pending;
    const i32 lba = wanted    ? (i32)disc_track_start(cdrom_settings.disc, wanted)
                    : goes_on ? cdrom.play_lba
                              : std::max(cdrom_setloc_target(), 0);
    const u32 track = wanted ? wanted : goes_on ? (u32)cdrom.play_track : track_at(lba);
    const bool audio = disc_track_is_audio(cdrom_settings.disc, track);
    // Only a track asked for by its number is refused for holding data; a start by position isn't.
    if (wanted && !audio) return refuse(STATUS_ERROR, ERROR_PARAMETER);
    // Track and position are already worked out, so stopping the old playback can't disturb a
    // resume from it.
    cdrom_stop_read();
    cdrom_stop_play();
    // Never with the end of the track before, which may be data.
    if (audio)
        cdrom_start_play(track, std::max(lba, (i32)disc_track_pregap_start(cdrom_settings.disc, track)));
    // 0x1D keeps bits 0 and 2 to 4, so a read or seek that was reported before is gone from the
    // answer.
    cdrom.drive_status = (cdrom.drive_status & 0x1D) | STATUS_PLAYING | STATUS_MOTOR;
    acknowledge();
}

static void read(u8 command) {
    if (!cdrom_disc_present()) return refuse(STATUS_ERROR);
    // A read repeated while one runs just goes on, if there is no new target or the head is
    // already there: at sector 500 a SetLoc to 500 changes nothing, one to 501 starts afresh.
    // Restarting needlessly would empty the slots and lose sectors the guest hasn't fetched.
    if (cdrom.reading && (!cdrom.setloc_pending || cdrom.read_lba == cdrom_setloc_target()))
        cdrom.setloc_pending = 0;
    else
        cdrom_start_read(command);
    acknowledge();
}
static void read_n() { read(0x06); }
static void read_s() { read(0x1B); }

static void motor_on() {
    // The motor bit is set by motor_is_on, with the second answer; the first answer still shows
    // the motor off.
    if (cdrom.drive_status & STATUS_MOTOR) return refuse(STATUS_ERROR, ERROR_WRONG_STATE);
    acknowledge();
    const i32 delay = motor_delay();
    cdrom_count_command(CDROM_MOTOR_ONS, delay);
    answer_again_after(0x07, delay);
}
static void motor_is_on() {
    cdrom.drive_status |= STATUS_MOTOR;
    complete();
}

static void stop() {
    // Taken before stop_everything resets the XA state that motor_delay looks at.
    const i32 delay = motor_delay();
    stop_everything();
    // 0x1F clears bits 5 to 7 for the first answer. Bit 1 goes in stopped, with the second.
    cdrom.drive_status &= 0x1F;
    acknowledge();
    cdrom_count_command(CDROM_STOPS, delay);
    answer_again_after(0x08, delay);
}
static void stopped() {
    cdrom.drive_status &= 0x1D;
    complete();
}

// The further out the head is, the longer it takes to settle.
static i32 pause_delay() {
    // The status bits are tested as well as cdrom.reading because a finished seek leaves
    // STATUS_READING set without a read running.
    if (!cdrom.reading && !(cdrom.drive_status & (STATUS_PLAYING | STATUS_READING)))
        return PAUSE_AT_REST_DELAY;
    // last_lba is -1 before the first sector, hence the lower bound of 0. The product needs 64
    // bits, as it passes the 32-bit range from sector 50416 on.
    const i64 lba = std::max(cdrom.reading ? cdrom.read_lba : cdrom.last_lba, 0);
    // At sector 4500 this is 42596 + 1124584 = 1167180 cycles at double speed, and twice that,
    // 2334360, at single speed.
    const i32 delay = (i32)(lba * 42596 / 4500 + 1124584);
    return cdrom.mode & MODE_DOUBLE_SPEED ? delay : delay * 2;
}
static void pause_reading() {
    // pause_delay must see cdrom.reading before stop_everything clears it, or it would measure
    // from last_lba and not from read_lba.
    const i32 delay = pause_delay(), track = cdrom.play_track;
    stop_everything();
    cdrom.play_track = track; // the music can go on
    cdrom.drive_status &= 0x5F;
    acknowledge();
    cdrom_count_command(CDROM_PAUSES, delay);
    answer_again_after(0x09, delay);
}
static void paused() {
    cdrom.drive_status &= 0xDF;
    complete();
}

static void init() {
    stop_everything();
    // The status is built anew from the shell, so error, read, seek and play bits don't outlive
    // the command.
    cdrom.drive_status = status_of_shell();
    acknowledge();
    answer_again_after(0x0A, INIT_DELAY);
}

static void mute() {
    // While this is set deliver_sector decodes no XA sound. Without a filter such a sector then
    // reaches the guest as data.
    cdrom.muted = 1;
    acknowledge();
}
static void demute() {
    cdrom.muted = 0;
    acknowledge();
}

static void set_filter() {
    if (cdrom.parameter_count >= 2) {
        cdrom.filter_file = cdrom.parameters[0];
        cdrom.filter_channel = cdrom.parameters[1];
        cdrom_reset_xa();
    }
    acknowledge();
}

static void set_mode() {
    if (cdrom.parameter_count >= 1) {
        cdrom.mode = cdrom.parameters[0];
        // A running read isn't restarted. store_data_sector looks at the mode for the next sector,
        // and next_period uses the new speed from then on. Without the XA bit, sound already
        // buffered is dropped too.
        if (!(cdrom.mode & MODE_XA)) {
            cdrom_reset_xa();
            cdrom_audio_ring_clear();
        }
    }
    acknowledge();
}

static void get_param() {
    cdrom_respond(INT_ACKNOWLEDGE,
                  {cdrom.drive_status, cdrom.mode, 0, cdrom.filter_file, cdrom.filter_channel});
}

static void get_loc_l() {
    u8 response[8];
    const CdromSectorHeader& header = cdrom.last_header;
    // Before any sector has been delivered, the position the drive would read next stands in.
    put_bcd_time(response, (cdrom.last_lba >= 0 ? cdrom.last_lba : cdrom.read_lba) + LEAD_IN);
    // A sector that couldn't be read raw has an all-zero header; its mode is answered as 2.
    response[3] = header.mode ? header.mode : 2;
    response[4] = header.file;
    response[5] = header.channel;
    response[6] = header.submode;
    response[7] = header.coding;
    cdrom_respond(INT_ACKNOWLEDGE, response, sizeof response);
}

static void get_loc_p() {
    u32 track = 1;
    // The position comes from playback first, then from a running read, then from the last sector,
    // then from the SetLoc target. Without playback, track 1 and a start of 0 are answered. With a
    // track that starts at 925, sector 1000 is 75 into it, one second.
    i32 start = 0, lba = cdrom.last_lba >= 0 ? cdrom.last_lba : cdrom_setloc_target();
    if (cdrom.play_track) {
        track = (u32)cdrom.play_track;
        start = (i32)disc_track_start(cdrom_settings.disc, track);
        lba = cdrom.play_lba;
    } else if (cdrom.reading) {
        lba = cdrom.read_lba;
    }
    u8 response[8] = {to_bcd(track), 1};
    put_bcd_time(response + 2, lba - start);
    put_bcd_time(response + 5, lba + LEAD_IN);
    cdrom_respond(INT_ACKNOWLEDGE, response, sizeof response);
}

static void get_tn() {
    // An empty drive has a count of 0 but answers 1 for the last track.
    const u32 last = std::max(cdrom_disc_track_count(), 1u);
    cdrom_respond(INT_ACKNOWLEDGE, {cdrom.drive_status, 1, to_bcd(last)});
}

static void get_td() {
    if (!cdrom_disc_present()) return refuse(STATUS_ERROR, ERROR_NOT_READY);
    const u8 track = cdrom.parameter_count ? cdrom.parameters[0] : 0;
    // 0 and 0xAA both ask for the disc's end. 0xAA must be caught before from_bcd, which would
    // make track 110 of it.
    const u32 lba = track == 0 || track == 0xAA ? disc_sector_count(cdrom_settings.disc)
                                                : disc_track_start(cdrom_settings.disc, from_bcd(track));
    u8 time[3];
    put_bcd_time(time, (i32)lba + LEAD_IN);
    // The frames in time[2] are left out, so the guest learns whole seconds only; has_begun_at
    // allows for that.
    cdrom_respond(INT_ACKNOWLEDGE, {cdrom.drive_status, time[0], time[1]});
}

static void seek(u8 command) {
    if (!cdrom_disc_present()) return refuse(STATUS_ERROR | STATUS_SEEK_ERROR);
    stop_everything();
    cdrom.read_lba = cdrom_setloc_target();
    cdrom.drive_status = (cdrom.drive_status & 0x3F) | STATUS_SEEKING;
    acknowledge();
    // far_seek comes from the last SetLoc. sought clears it, so seeking again to the same place
    // takes the short delay.
    const i32 delay = cdrom_scaled_delay(cdrom.far_seek ? FAR_SEEK_DELAY : NEAR_SEEK_DELAY);
    cdrom_count_command(CDROM_SEEKS, delay);
    answer_again_after(command, delay);
}
static void seek_l() { seek(0x15); }
static void seek_p() { seek(0x16); }
static void sought() {
    cdrom.drive_status = (cdrom.drive_status & 0x9F) | STATUS_READING;
    cdrom.far_seek = 0;
    cdrom.setloc_pending = 0;
    complete();
}

static void test() {
    // The count is tested first because parameters keeps the bytes of earlier commands after the
    // count is cleared.
    if (cdrom.parameter_count && cdrom.parameters[0] == 0x20)
        cdrom_respond(INT_ACKNOWLEDGE,
                      {0x94, 0x09, 0x19, 0xC0}); // date and version of the controller's program
    else
        acknowledge();
}

static void get_id() {
    acknowledge();
    answer_again_after(0x1A, GET_ID_DELAY);
}
static void identified() {
    // The disc is looked for only now, so a lid opened since the first answer still turns this one
    // into an error.
    if (!cdrom_disc_present()) return refuse(STATUS_ID_ERROR, ERROR_NOT_READY);
    const char* region = cdrom_settings.region;
    cdrom_respond(INT_COMPLETE, {cdrom.drive_status, 0, 0x20, 0, (u8)region[0], (u8)region[1], (u8)region[2],
                                 (u8)region[3]});
}

static void read_toc() {
    acknowledge();
    answer_again_after(0x1E, READ_TOC_DELAY);
}

static void unknown() { refuse(STATUS_ERROR); }

struct CommandSteps {
    void (*run)();
    void (*finish)(); // its second answer, if it has one
};

// The place in the table is the command byte, four to a row: the third row begins at 0x08. The
// numbers given to answer_again_after must match these places, or the wrong finishing step runs.
static const CommandSteps commands[0x20] = {
    {unknown, nullptr},   {get_stat, nullptr},     {set_loc, nullptr},   {play, nullptr},
    {unknown, nullptr},   {unknown, nullptr},      {read_n, nullptr},    {motor_on, motor_is_on},
    {stop, stopped},      {pause_reading, paused}, {init, complete},     {mute, nullptr},
    {demute, nullptr},    {set_filter, nullptr},   {set_mode, nullptr},  {get_param, nullptr},
    {get_loc_l, nullptr}, {get_loc_p, nullptr},    {unknown, nullptr},   {get_tn, nullptr},
    {get_td, nullptr},    {seek_l, sought},        {seek_p, sought},     {unknown, nullptr},
    {unknown, nullptr},   {test, nullptr},         {get_id, identified}, {read_s, nullptr},
    {unknown, nullptr},   {unknown, nullptr},      {read_toc, complete}, {unknown, nullptr},
};

void cdrom_execute_command(u8 command) {
    cdrom_trace(CDROM_TRACE_COMMAND, 0, command, 0);
    event_ring_append(EVENT_ENQ, EVENT_SOURCE_CD_COMMAND, command);
    // Cancelling has to come before the step, which may ask for a second answer of its own.
    if (cdrom.second_pending) {
        cdrom.second_pending = 0;
        cdrom_trace(CDROM_TRACE_CANCELLED_OR_XA_UNKNOWN, 0, cdrom.second_command, 0);
    }
    // The log is written after the step has run and the count has been cleared, so both are kept
    // here.
    u8 parameters[16];
    memcpy(parameters, cdrom.parameters, sizeof parameters);
    const i32 parameter_count = cdrom.parameter_count;
    (command < 0x20 ? commands[command].run : unknown)();
    cdrom.parameter_count = 0;
    cdrom_log_command(CDROM_TRACE_COMMAND, command, parameters, parameter_count);
}

void cdrom_deliver_second_response() {
    // An answer that is due but finds flags still set stays pending; the next tick or acknowledge
    // tries again.
    if (!cdrom.second_pending || cdrom.second_deadline > cycle_counter || cdrom.irq_flags) return;
    cdrom.second_pending = 0;
    cdrom.second_deadline = 0;
    cdrom.response_length = cdrom.response_position = 0;
    const u8 command = cdrom.second_command;
    if (command < 0x20 && commands[command].finish) commands[command].finish();
}

// Exactly four bytes are copied and no terminator is looked for; identified sends the same four.
void cdrom_set_region_string(const char region[4]) { memcpy(cdrom_settings.region, region, 4); }
