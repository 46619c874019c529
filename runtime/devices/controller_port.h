// The serial port behind which pads and memory cards sit.
#pragma once

#include "core/types.h"

C_LINKAGE_BEGIN

extern i32 sio_event_pending; // an exchange, a queued byte or an acknowledge is outstanding

u32 sio_read(u32 address);
void sio_write(u32 address, u32 value);
void sio_sync(i32 cycles);
void sio_advance_cycles(i32 cycles);
u32 sio_cycles_to_next_event(u32 i_mask); // 0xFFFFFFFF when nothing is due
u32 sio_exchange_count(void);             // bytes exchanged since the start
int sio_transfer_busy(void);              // an exchange with a pad or card is under way

typedef struct SioStatus { // what the freeze dump shows
    u16 stat, ctrl;
    i32 card_active;
    i32 card_max_state; // furthest state that a card exchange has reached
    i32 tx_writes;
} SioStatus;
SioStatus sio_status(void);

C_LINKAGE_END
