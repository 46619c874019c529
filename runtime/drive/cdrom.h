// The CD-ROM controller: four byte-wide registers in front of the drive. A command runs when its byte
// is written; sectors, CD audio and late responses come with cdrom_tick as the clock goes on. It owns
// the mounted disc.
#pragma once

#include "base/types.h"

C_LINKAGE_BEGIN

struct DiscImage;

// A path mounts its disc; null keeps the mounted one.
void cdrom_init(const char* disc_path);

// Registers 0x1F801800 to 0x1F801803.
u8 cdrom_read(u32 address);
void cdrom_write(u32 address, u32 value);

void cdrom_tick(u32 cycles);
u32 cdrom_cycles_to_next_event(u32 i_mask); // 0xFFFFFFFF when nothing can raise its interrupt

// The data FIFO as DMA channel 3 takes it.
u32 cdrom_dma_word_ready(void);
extern int (*cdrom_dma_waits)(void); // set by the DMA: a transfer out of the drive is running
u32 cdrom_dma_read_word(void);
u32 cdrom_dma_sector_words(void);
i32 cdrom_data_lba(void); // of the newest sector; -1 = none

// Drive speed: 1 normal, 2 and 4 faster, 0 as many sectors a frame as the budget allows. The BIOS always runs
// at normal speed: what is set takes effect when the game's entry is reached.
void cdrom_set_speed_divisor(i32 divisor);
i32 cdrom_apply_speed_divisor(void);
void cdrom_set_instant_budget(i32 sectors_per_frame);
i32 cdrom_instant_budget(void);

// Known seek patterns of the game's loader, each with a speed of its own.
void cdrom_add_warm_route(i32 arm_lba, const u32* entries, u32 count, i32 sectors_per_frame);
void cdrom_enable_warm_routes(int enabled);

void cdrom_set_region_string(const char region[4]); // what GetID reports: "SCEA", "SCEE" or "SCEI"

// The lid and the player's disc set; indexes count from 1.
void cdrom_open_lid(void);
void cdrom_raise_lid_open_error(void);
void cdrom_set_disc_list(const char* const* paths, i32 count, i32 current_index);
u32 cdrom_swap_disc(i32 index);
i32 cdrom_disc_count(void);
i32 cdrom_current_disc_index(void);
const char* cdrom_disc_path(i32 index);
int cdrom_disc_present(void);
u32 cdrom_disc_sector_count(void);
u32 cdrom_disc_track_count(void);

u32 cdrom_data_read_recent(void); // a data read within the last 30 frames
u32 cdrom_data_read_active(void);
u32 cdrom_xa_streaming(void);
u32 cdrom_playing_audio(void);
u32 cdrom_stream_read_active(void);

struct ByteWriter;
u32 cdrom_serialize(struct ByteWriter* writer); // 0 = it doesn't fit
u32 cdrom_state_size(void);
void cdrom_save_state(u8* block);
u32 cdrom_load_state(const u8* block, u32 length);

// After a load the guest should not wait for what was far in the future.
void cdrom_arm_post_load_boost(void);
void cdrom_clamp_pending_delays(int verbose);
void cdrom_post_load_boost_tick(void); // once a VBlank
int cdrom_post_load_boost_active(void);
i32 cdrom_post_load_boost_left(void);

C_LINKAGE_END
