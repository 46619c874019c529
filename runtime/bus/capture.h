// Who records what running code does with the bus and what comes from the disc learns of it here.
#pragma once

#include "base/types.h"

C_LINKAGE_BEGIN

typedef struct BusListener {
    void (*read)(u32 address); // these two only while datashard_recording is set
    void (*write)(u32 address, u32 size);
    void (*overwritten)(u32 address, u32 length); // before the first word comes from the disc or a save state
    void (*loaded_from_disc)(u32 address, u32 length, const u8* bytes);
} BusListener;
extern const BusListener* bus_listener; // null = nobody

extern i32 datashard_recording;
extern struct DatashardPoison {
    u8 armed, poisoned;
    u64 count;
    u64 key, capture_key;
    u32 by_thread_switch, by_dma;
} datashard_poison;

C_LINKAGE_END
