// Sound from the disc: audio tracks and XA sectors become 44.1 kHz stereo frames in the ring that the
// sound hardware empties.
#include "drive/cdrom_state.h"
#include "drive/cdrom_trace.h"

#include "disc/disc_image.h"
#include "sound/cd_audio_ring.h"

#include <algorithm>
#include <cstdlib>
#include <cstring>

// 2352 bytes are 588 stereo frames of 16-bit samples, 1/75 s at 44.1 kHz.
enum { SECTOR_FRAMES = SECTOR_BYTES / 4, XA_GROUPS = 18, XA_GROUP_BYTES = 128, XA_UNIT_SAMPLES = 28 };
// The largest cases: a mono sector decodes to 18 * 8 * 28 = 4032 frames, which at 18900 Hz become
// 4032 * 44100 / 18900 = 9408.
enum { XA_FRAMES_MAX = XA_GROUPS * 8 * XA_UNIT_SAMPLES, RESAMPLED_FRAMES_MAX = 9408, OUTPUT_RATE = 44100 };

static i16 clamp_sample(i32 value) { return (i16)std::clamp(value, -32768, 32767); }

static void apply_volumes(SpuFrame* frames, u32 count) {
    // 0x80 is full volume because products are shifted right by 7: a sample of 1000 at 0x40 gives
    // 500. Full volume without crossing needs no work.
    const CdromVolumes& volumes = cdrom_settings.applied_volumes;
    if (volumes.left_left == 0x80 && volumes.right_right == 0x80 && !volumes.left_right &&
        !volumes.right_left)
        return;
    for (SpuFrame* frame = frames; frame < frames + count; frame++) {
        // Both inputs are taken before either is overwritten, since each output mixes the two. The
        // sum can exceed 16 bits and is clamped.
        const i32 left = frame->left, right = frame->right;
        frame->left = clamp_sample((left * volumes.left_left >> 7) + (right * volumes.right_left >> 7));
        frame->right = clamp_sample((left * volumes.left_right >> 7) + (right * volumes.right_right >> 7));
    }
}

// XA sound.

void cdrom_reset_xa() {
    cdrom.adpcm_left = cdrom.adpcm_right = {};
    cdrom.xa_file = cdrom.xa_channel = cdrom.xa_coding = 0xFF;
    // With this at 0 the next sector starts with a cleared history, whatever its file, channel and
    // coding are.
    cdrom.xa_streaming = 0;
}

static i16 decode_sample(u8 unit_header, u8 nibble, AdpcmHistory* history) {
    static const i32 newest_weight[4] = {0, 60, 115, 98}, older_weight[4] = {0, 0, -52, -55};
    const i32 filter = unit_header >> 4 & 3;
    // The XOR and subtraction extend the nibble's sign: 7 stays 7, 15 becomes -1. With a header of
    // 0 the shift is 12, so 15 gives -4096; shift values above 12 count as 12.
    const i32 delta = (i32)((nibble ^ 8) - 8) * (1 << std::max(0, 12 - (unit_header & 15)));
    // Weights are in 64ths, and 32 rounds to the nearest.
    const i32 predicted =
        (history->newest * newest_weight[filter] + history->older * older_weight[filter] + 32) >> 6;
    // The order matters: the newest sample must move to `older` before it is replaced. The clamped
    // value is what later predictions build on.
    history->older = history->newest;
    history->newest = clamp_sample(delta + predicted);
    return (i16)history->newest;
}

// A group holds eight units of 28 samples: unit 2i in the low and 2i + 1 in the high nibbles of
// every fourth byte.
static u32 decode_groups(const u8* groups, bool stereo, SpuFrame* out) {
    const SpuFrame* start = out;
    for (int group = 0; group < XA_GROUPS; group++, groups += XA_GROUP_BYTES) {
        for (int unit = 0; unit < 8; unit++) {
            // In stereo, even units are left and odd ones right, each with its own history. Mono
            // runs all units through the left history.
            const bool right = stereo && unit % 2;
            AdpcmHistory* history = right ? &cdrom.adpcm_right : &cdrom.adpcm_left;
            for (int k = 0; k < XA_UNIT_SAMPLES; k++) {
                // For unit 5 and k = 2 this is byte 16 + 8 + 2 = 26, high nibble. The unit's
                // header is byte 4 + 5 = 9.
                const u8 nibble = groups[16 + 4 * k + unit / 2] >> unit % 2 * 4 & 15;
                const i16 sample = decode_sample(groups[4 + unit], nibble, history);
                if (!right) out[k].left = sample;
                if (right || !stereo) out[k].right = sample;
            }
            // A stereo pair fills the same 28 frames, so the output moves on only after the right
            // unit; in mono it moves on after each. A sector thus gives 2016 frames in stereo,
            // 4032 in mono.
            if (right || !stereo) out += XA_UNIT_SAMPLES;
        }
    }
    if (!stereo) cdrom.adpcm_right = cdrom.adpcm_left;
    return (u32)(out - start);
}

static u32 resample(const SpuFrame* in, u32 count, i32 rate, SpuFrame* out) {
    u32 written = 0;
    i32 phase = 0;
    for (u32 i = 0; i < count && written < RESAMPLED_FRAMES_MAX; written++) {
        // Interpolates linearly between neighbours. The last frame has none in this sector and is
        // held.
        const SpuFrame &here = in[i], &next = in[std::min(i + 1, count - 1)];
        // The difference times the phase can reach about 65535 * 44099, too much for 32 bits.
        out[written].left = (i16)(here.left + (next.left - here.left) * (i64)phase / OUTPUT_RATE);
        out[written].right = (i16)(here.right + (next.right - here.right) * (i64)phase / OUTPUT_RATE);
        phase += rate;
        // One subtraction is enough because both input rates are below 44100. From 37800 Hz, 6
        // frames become 7, so 2016 give 2352 and the phase is back at 0 when the sector ends.
        if (phase >= OUTPUT_RATE) {
            phase -= OUTPUT_RATE;
            i++;
        }
    }
    return written;
}

int cdrom_decode_xa(const u8* sector, const CdromSectorHeader& header) {
    enum { STEREO = 0x01, HALF_RATE = 0x04, UNKNOWN_RATE = 0x08, EIGHT_BITS = 0x30 };
    // Such a sector is refused before any state changes, and nothing reaches the ring.
    if (header.coding & (EIGHT_BITS | UNKNOWN_RATE)) {
        cdrom_trace(CDROM_TRACE_CANCELLED_OR_XA_UNKNOWN, 0, header.coding, 0);
        return 0;
    }
    // The history belongs to one stream: carried into another file, channel or coding, it would
    // predict from unrelated samples.
    if (!cdrom.xa_streaming || header.file != cdrom.xa_file || header.channel != cdrom.xa_channel ||
        header.coding != cdrom.xa_coding) {
        cdrom.adpcm_left = cdrom.adpcm_right = {};
        cdrom.xa_file = header.file;
        cdrom.xa_channel = header.channel;
        cdrom.xa_coding = header.coding;
    }
    cdrom.xa_streaming = 1;
    SpuFrame decoded[XA_FRAMES_MAX], output[RESAMPLED_FRAMES_MAX];
    // Skips 12 bytes of sync, 4 of header and 8 of subheader in the raw sector.
    const u32 count = decode_groups(sector + 24, header.coding & STEREO, decoded);
    const u32 frames = resample(decoded, count, header.coding & HALF_RATE ? 18900 : 37800, output);
    apply_volumes(output, frames);
    cdrom_audio_ring_push(output, frames);
    cdrom_trace(
        CDROM_TRACE_XA_DECODED, 0,
        (i32)((u32)header.file << 24 | header.channel << 16 | header.coding << 8 | (frames / 32 & 0xFF)), 0);
    return 1;
}

// Audio tracks. They always play at single speed.

void cdrom_start_play(u32 track, i32 lba) {
    // Drops sound still queued from before, so that it isn't heard ahead of the new track.
    cdrom_audio_ring_clear();
    cdrom.setloc_pending = 0;
    cdrom.playing = 1;
    cdrom.play_track = (i32)track;
    cdrom.play_lba = lba;
    cdrom.play_countdown = SECTOR_SINGLE_SPEED;
}

void cdrom_stop_play() {
    cdrom.playing = 0;
    cdrom.play_track = 0;
    cdrom.play_countdown = 0;
    // Also drops an end report not yet delivered, so go_on_after_track_end sets its flag after
    // this call.
    cdrom.play_end_int4 = 0;
}

void cdrom_post_play_end() {
    // While an interrupt is unacknowledged the flag stays set and a later call delivers it. One
    // call posts one report, that of the audio track first.
    if (cdrom.irq_flags || (!cdrom.play_end_int4 && !cdrom.xa_end_int4)) return;
    (cdrom.play_end_int4 ? cdrom.play_end_int4 : cdrom.xa_end_int4) = 0;
    cdrom_respond(INT_DATA_END, {cdrom.drive_status});
}

// Every tenth sector, by turns the time on the disc and, marked in its second, the time in the track.
static void report_position(const SpuFrame* frames) {
    const i32 time = cdrom.play_lba + LEAD_IN;
    const i32 frame = time % 75;
    // A report that finds an interrupt pending is dropped, not queued.
    if (!(cdrom.mode & MODE_REPORT) || cdrom.irq_flags || frame % 10) return;
    i32 peak = 0;
    for (int i = 0; i < SECTOR_FRAMES; i++) peak = std::max(peak, abs(frames[i].left));
    // abs(-32768) is 32768, one more than 15 bits hold.
    peak = std::min(peak, 0x7FFF);
    const i32 start = (i32)disc_track_start(cdrom_settings.disc, (u32)cdrom.play_track);
    // Frames 10, 30, 50 and 70 give the time in the track; 0, 20, 40 and 60 the time on the disc.
    const bool in_track = frame / 10 % 2;
    u8 response[8] = {cdrom.drive_status, to_bcd((u32)cdrom.play_track), cdrom.play_lba >= start};
    // Before the track's start abs() makes the time count down to zero, while the index byte above
    // is 0.
    put_bcd_time(response + 3, in_track ? abs(cdrom.play_lba - start) : time);
    // Seconds in BCD end at 0x59, which leaves the top bit free as the mark.
    if (in_track) response[4] |= 0x80;
    response[6] = (u8)peak;
    response[7] = (u8)(peak >> 8);
    cdrom_respond(INT_DATA_READY, response, sizeof response);
}

static void play_sector() {
    SpuFrame frames[SECTOR_FRAMES];
    // An unreadable sector plays as silence, keeping time; it is logged only if it lies on the
    // disc.
    if (!disc_read_sector_raw(cdrom_settings.disc, (u32)cdrom.play_lba, (u8*)frames, sizeof frames)) {
        memset(frames, 0, sizeof frames);
        if ((u32)cdrom.play_lba < cdrom_disc_sector_count()) cdrom_log_read_error(cdrom.play_lba);
    }
    report_position(frames);
    // Muting comes after the report, whose peak therefore still shows the disc's sound.
    if (cdrom.muted) memset(frames, 0, sizeof frames);
    apply_volumes(frames, SECTOR_FRAMES);
    cdrom_audio_ring_push(frames, SECTOR_FRAMES);
    cdrom.audio_sectors_played++;
    cdrom_trace(CDROM_TRACE_XA_FILTERED_OR_AUDIO, 0, cdrom.play_lba, (u8)cdrom.play_track);
    cdrom.play_lba++;
    // Added, not assigned, so lateness carries over: at -100 the next sector comes 100 cycles
    // sooner.
    cdrom.play_countdown += SECTOR_SINGLE_SPEED;
}

static void go_on_after_track_end() {
    const u32 next = (u32)cdrom.play_track + 1;
    const bool last = next > cdrom_disc_track_count();
    // A track ends where the next one's pregap begins; the last ends with the disc.
    const u32 end = last ? cdrom_disc_sector_count() : disc_track_pregap_start(cdrom_settings.disc, next);
    if ((u32)cdrom.play_lba < end) return;
    if (!last && !(cdrom.mode & MODE_AUTO_PAUSE) && disc_track_is_audio(cdrom_settings.disc, next)) {
        cdrom.play_track = (i32)next;
        return;
    }
    cdrom_stop_play();
    // Cleared before the report is posted, because the response carries the drive status.
    cdrom.drive_status &= ~STATUS_PLAYING;
    cdrom.play_end_int4 = 1;
    cdrom_post_play_end();
}

void cdrom_play_tick(u32 cycles) {
    cdrom.play_countdown -= (i32)cycles;
    // At most 16 sectors a call; if the clock is still ahead after that, the rest of the delay is
    // forgotten below.
    for (int sectors = 0; cdrom.playing && cdrom.play_countdown <= 0 && sectors < 16; sectors++) {
        play_sector();
        go_on_after_track_end();
    }
    if (cdrom.playing && cdrom.play_countdown <= 0) cdrom.play_countdown = SECTOR_SINGLE_SPEED;
}
