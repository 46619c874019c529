// Power-on, the mounted disc, the lid and the player's disc set.
#include "drive/cdrom_state.h"
#include "drive/cdrom_trace.h"

#include "board/clock.h"
#include "disc/disc_image.h"
#include "disc/disc_selection.h"
#include "sound/cd_audio_ring.h"

#include <cstdio>
#include <cstring>
#include <string>
#include <vector>

// Sets the drive up, owns the mounted image and keeps a list of up to eight paths to swap between,
// numbered from 1. Opening the lid stops the drive and sets the cycle at which it closes;
// cdrom_lid_tick then first gets the door error to the guest and only after that closes it.
// cdrom_swap_disc mounts the new image while the lid is open, so the guest sees a disc change as
// it would on the console.
enum { DISCS_MAX = 8, PATH_BYTES_MAX = 1024 };

static std::vector<std::string> disc_list;
static i32 current_disc; // from 1 on; 0 = unknown

// The old image is given up before the new one is opened. If that fails, no disc is left to fall
// back on.
static void mount(const char* path) {
    disc_image_free(cdrom_settings.disc);
    cdrom_settings.disc = disc_image_create(path);
}

int cdrom_disc_present() { return cdrom_settings.disc && !cdrom.lid_open; }
u32 cdrom_disc_sector_count() { return disc_sector_count(cdrom_settings.disc); }
u32 cdrom_disc_track_count() { return cdrom_settings.disc ? disc_track_count(cdrom_settings.disc) : 0; }

void cdrom_init(const char* disc_path) {
    cdrom = {};
    cdrom.irq_enable = 0x1F;
    // -1 means that there is no sector or target yet; readers test for 0 or more.
    cdrom.last_lba = cdrom.setloc_lba = -1;
    cdrom_reset_xa();
    cdrom_settings.speed_divisor = 1;
    cdrom_stats.held_record = cdrom_stats.announced_record = NO_RECORD;
    cdrom_audio_ring_clear();
    cdrom_remove_routes();
    cdrom_clear_sector_log();
    // Without a path the disc already mounted stays, since cdrom_settings isn't cleared here. The
    // status below depends on the result.
    if (disc_path) mount(disc_path);
    cdrom.drive_status = cdrom_disc_present() ? STATUS_MOTOR : STATUS_SHELL_OPEN;
    cdrom_clear_trace();
    cdrom_clear_command_log();
    cdrom_trace(CDROM_TRACE_RESET, 0, cdrom_disc_present(), 0);
}

void cdrom_empty_slots() {
    for (CdromSectorSlot& slot : cdrom.slots) slot.length = slot.position = 0;
    // The next sector goes into slot 1, as the drive moves on before it writes. Clearing bit 7 of
    // the request makes the guest ask for data again.
    cdrom.current_slot = cdrom.written_slot = 0;
    cdrom.request &= 0x7F;
}

void cdrom_open_lid() {
    cdrom_stop_read();
    cdrom_stop_play();
    cdrom_reset_xa();
    cdrom_audio_ring_clear();
    cdrom.drive_status = STATUS_SHELL_OPEN | STATUS_ERROR;
    cdrom.lid_close_cycle = cycle_counter + LID_OPEN_TIME;
    // lid_error_pending must be set before the call below, which otherwise does nothing. If an
    // answer is still unacknowledged, the error waits for it.
    cdrom.lid_open = cdrom.shell_open_latch = cdrom.lid_error_pending = 1;
    cdrom_raise_lid_open_error();
    cdrom_trace(CDROM_TRACE_LID_OR_UNREAD, 0, LID_OPEN_TIME, 0);
}

void cdrom_raise_lid_open_error() {
    if (!cdrom.lid_error_pending || cdrom.irq_flags) return;
    cdrom.lid_error_pending = 0;
    // Set again because commands run during the wait may have changed the status.
    cdrom.drive_status = STATUS_SHELL_OPEN | STATUS_ERROR;
    cdrom_respond(INT_ERROR, {cdrom.drive_status, ERROR_DOOR_OPENED});
}

void cdrom_lid_tick() {
    cdrom_raise_lid_open_error();
    if (cdrom.lid_error_pending || !cdrom.lid_open || cdrom.lid_close_cycle > cycle_counter) return;
    // Must come before cdrom_disc_present is asked, which is false while the lid is open. The
    // shell bit stays set until get_stat has reported it.
    cdrom.lid_open = 0;
    cdrom.lid_close_cycle = 0;
    cdrom.drive_status =
        (cdrom.drive_status & 0x1E) | STATUS_SHELL_OPEN | (cdrom_disc_present() ? STATUS_MOTOR : 0);
    cdrom_trace(CDROM_TRACE_LID_CLOSED, 0, cdrom_disc_present(), 0);
}

void cdrom_set_disc_list(const char* const* paths, i32 count, i32 current_index) {
    disc_list.clear();
    // Null paths and those of 1024 bytes or more are left out and take up no number.
    for (i32 i = 0; i < count && disc_list.size() < DISCS_MAX; i++)
        if (paths[i] && strlen(paths[i]) < PATH_BYTES_MAX) disc_list.push_back(paths[i]);
    current_disc = current_index >= 1 && current_index <= (i32)disc_list.size() ? current_index : 0;
}

i32 cdrom_disc_count() { return (i32)disc_list.size(); }
i32 cdrom_current_disc_index() { return current_disc; }
// The pointer belongs to disc_list and holds only until the list is set again.
const char* cdrom_disc_path(i32 index) {
    return index >= 1 && index <= (i32)disc_list.size() ? disc_list[(size_t)index - 1].c_str() : nullptr;
}

u32 cdrom_swap_disc(i32 index) {
    const char* path = cdrom_disc_path(index);
    if (!path || !*path) return 0;
    cdrom_open_lid();
    mount(path);
    // Stays 0, for unknown, if the mount fails; the lid is then open and the drive empty. A bad
    // index has returned earlier and left the old disc alone.
    current_disc = 0;
    if (!cdrom_settings.disc) return 0;
    // Nothing buffered from the old disc may be fetched as if it came from the new one, and its
    // positions mean nothing there.
    cdrom_empty_slots();
    cdrom.last_lba = cdrom.setloc_lba = -1;
    cdrom.last_length = 0;
    cdrom_reset_route();
    current_disc = index;
    savestate_disc_serial.clear();
    savestate_disc_token[0] = 0;
    // Only a set of several discs gets a token: disc 2 gives "_disc2", a single disc an empty
    // string.
    if (disc_list.size() > 1) snprintf(savestate_disc_token, sizeof savestate_disc_token, "_disc%d", index);
    cdrom_trace(CDROM_TRACE_DISC_SWAPPED, index, 1, 0);
    return 1;
}
