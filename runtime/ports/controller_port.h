// The serial port behind which pads and memory cards sit. The guest sends a byte and gets one back 1088
// cycles later; a device that wants another byte acknowledges, which can raise interrupt line 7.
#pragma once

#include "base/types.h"

C_LINKAGE_BEGIN

u32 sio_read(u32 address);
void sio_write(u32 address, u32 value);
void sio_sync(i32 cycles);
void sio_advance_cycles(i32 cycles);
u32 sio_cycles_to_next_event(u32 i_mask); // 0xFFFFFFFF when nothing is due
void sio_reset(void);

extern i32 sio_event_pending; // an exchange, a queued byte or an acknowledge is outstanding

int sio_reads_steady(void);   // no register counts how often it is read
u32 sio_exchange_count(void); // bytes exchanged since the start
int sio_transfer_busy(void);  // an exchange with a pad or card is under way

typedef struct SioStatus { // what the freeze dump shows
    u16 stat, ctrl;
    i32 card_active;
    i32 card_max_state; // furthest state that a card exchange has reached
    i32 tx_writes;
} SioStatus;
SioStatus sio_status(void);

// The save-state block: 557 bytes, or 541 from before the rumble values were kept.
u32 sio_state_size(void);
void sio_save_state(u8* buffer);
int sio_state_size_ok(const u8* data, u32 length);
int sio_load_state(const u8* data, u32 length); // 0 and nothing changed when the block is broken
void sio_state_group_offsets(u32 ends[5]);

C_LINKAGE_END

#ifdef __cplusplus
struct ByteWriter;
int sio_serialize(ByteWriter* writer);
#endif
