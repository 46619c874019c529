// Every guest access that takes no compiled fast path: translates the address and reaches memory or a device.
// CPU, DMA, exception delivery and host tools all go through these functions.
#pragma once

#include "base/types.h"
#include "board/execution.h"
#include "board/guest_memory.h"

C_LINKAGE_BEGIN

u32 psx_read32(u32 address);
u32 psx_read16(u32 address);
u32 psx_read8(u32 address);
void psx_write32(u32 address, u32 value);
void psx_write16(u32 address, u32 value);
void psx_write8(u32 address, u32 value);

// The plain writes with cache isolation ignored.
void psx_write32_direct(u32 address, u32 value);
void psx_write16_direct(u32 address, u32 value);
void psx_write8_direct(u32 address, u32 value);

// Device registers, physical address 0x1F801000 to 0x1F803FFF.
u32 io_read32(u32 address);
u32 io_read16(u32 address);
u32 io_read8(u32 address);
void io_write32(u32 address, u32 value);
void io_write16(u32 address, u32 value);
void io_write8(u32 address, u32 value);
void io_write_sized(u32 address, u32 value, u32 size);

u32 gp0_cpu_word_source(void); // guest address credited with a GP0 word that the CPU writes

extern u32 cache_control; // 0xFFFE0130
extern u32 memory_control[16];
extern u32 ram_size_register;
extern u32* sr_word_ptr;
extern i32 isolation_bypass_depth; // above 0: SR's isolate-cache bit is ignored
extern u8 bus_reentry_flag;
extern u64 guest_store_count;
extern u64 io_access_count;
extern u64 steady_read_count; // of them, reads that answer the same until the next device event
extern u64 kseg2_reads, kseg2_writes;
extern u64 unmapped_io_reads, unmapped_io_writes;

void sr_word_ptr_set(u32* word);
u32 sr_word_get(void);

// One byte per 512 bytes of RAM: 0 = nobody needs to hear of stores to the block, so the bus skips
// `guarded_store`. All start as 1; whoever begins to watch a block sets it, and the code guards clear it
// where nothing is watched. Variables often stand right behind code.
enum { GUARD_SHIFT = 9 };
extern u8 guarded_blocks[RAM_BYTES_MAX >> GUARD_SHIFT];
extern void (*guarded_store)(u32 physical, u32 bytes, u32 value); // before the bytes change
// A block came from the disc: whatever was found out about code there counts no more.
extern void (*block_loaded)(u32 physical, u32 bytes);

// Writes for host tools, past the code guards. -1: done; else who refused: 0 SPU, 1 CD-ROM, 2 root counters,
// 3 DMA, 4 GPU, 5 no such place.
typedef struct PokeContext {
    u8* ram;
    u32 ram_size;
    u8* scratchpad;
    u32 scratchpad_size;
    u32 isolated;
    void (*io_write)(u32 address, u32 value, u32 size);
} PokeContext;
int guest_poke_bytes(const PokeContext* poke, u32 address, u32 value, u32 count);
int guest_poke(u32 address, u32 value, u32 size); // 1 = written
extern u64 guest_poke_refusals[6];
// Pages of the enhancement memory as they were before the first poke into each; null past the end.
typedef struct PokedPage {
    u32 number; // the second arena's begin with 256
    u8 before[4096];
} PokedPage;
const PokedPage* guest_poke_journal(u32 index);

// The newest 4096 writes of I_MASK.
typedef struct IMaskLogEntry {
    u32 old_mask, new_mask;
    u32 dispatch_key, store_pc;
    u8 width; // 8, 16 or 32
    u8 irq7_enabled, irq7_disabled;
    u8 exception_state;
} IMaskLogEntry;
const IMaskLogEntry* i_mask_log_get(u32* next_index, u64* total);
u64 i_mask_irq7_enabled_count(void);
u64 i_mask_irq7_disabled_count(void);
u64 vblank_acknowledge_count(void);

C_LINKAGE_END
