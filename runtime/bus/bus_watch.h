// What the bus remembers of single stores, for whoever hunts a wrong value.
#pragma once

#include "base/types.h"
#include "board/game_addresses.h"

C_LINKAGE_BEGIN

enum { WATCHED_WORD = GAME_WATCHED_WORD & 0x1FFFFFFF };

typedef struct WordWatchEntry {
    u64 sequence;
    u32 new_value, old_value;
    u32 store_pc;
    u32 dma_depth, dma_channel, dma_address, dma_bcr;
    u32 frame;
} WordWatchEntry;
extern WordWatchEntry word_watch_ring[32];
void word_watch_note(u32 new_value, u32 old_value);

// The next store of one byte value, caught once.
typedef struct StoreValueHit {
    u64 sequence, cycle;
    u32 address, store_pc, dispatch_key, value;
    u16 tag;
    u8 tag_a, width, tag_b;
} StoreValueHit;
extern u8 store_value_armed;
void store_value_watch_arm(u8 value, u16 tag, u8 tag_a, u8 tag_b);
void store_value_watch_check(u32 physical, u32 value, u32 width);
u32 store_value_watch_get(const StoreValueHit** ring, u64* total, u32* next_index); // entries held
void store_value_watch_clear(void);

// Up to 32 notes of callers that write through the bus.
typedef struct BusWriteNote {
    u64 sequence, cycle;
    u32 dispatch_key, store_pc;
    u16 tag;
    u8 tags[4];
    u32 zero;
    u8 data[16];
} BusWriteNote;
void bus_write_watch_note(u16 tag, const u8 tags[4], const u8 data[16]);
u32 bus_write_watch_get(const BusWriteNote** list);
void bus_write_watch_clear(void);

C_LINKAGE_END
