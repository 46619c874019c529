// The DMA controller: seven channels that move words between guest memory and the devices. A write to a
// channel's CHCR starts it; what takes guest time is moved on by dma_advance as the clock goes on.
#pragma once

#include "base/types.h"

C_LINKAGE_BEGIN

enum DmaChannel { DMA_MDEC_IN, DMA_MDEC_OUT, DMA_GPU, DMA_CDROM, DMA_SPU, DMA_PIO, DMA_OTC, DMA_CHANNELS };

typedef struct DmaChannelRegs {
    u32 madr; // guest address
    u32 bcr;  // bits 0-15 block size in words, 16-31 blocks
    u32 chcr; // bit 0 from RAM, 1 backwards, 9-10 sync mode, 24 busy, 28 trigger
} DmaChannelRegs;

// What the controller is doing on the bus right now; the bus tells its accesses from the CPU's by the depth.
extern i32 dma_active_depth;    // above 0 while the controller makes bus accesses
extern i32 dma_current_channel; // -1 when idle
extern u32 dma_current_address;
extern u32 dma_current_bcr;
extern u32 dma_current_start_pc; // store_pc of the CHCR write that started the transfer

// Registers 0x1F801080 to 0x1F8010FF. Every access width reads through dma_read with the address of the whole
// word; writes pass the value and the mask in their byte lanes.
u32 dma_read(u32 address);
void dma_write(u32 address, u32 value, u32 byte_mask);
void dma_reset(void);

void dma_advance(u32 cycles);
// Each answers 0xFFFFFFFF when nothing is due.
u32 dma_cycles_to_next_step(void);        // until dma_advance must run again
u32 dma_cycles_to_next_event(u32 i_mask); // until some channel could finish
u32 dma_cycles_to_next_irq(u32 i_mask);   // the same, of channels that may interrupt

u32 dma_state_size(void);
void dma_save_state(u8* block);
int dma_load_state(const u8* block, u32 length);

// What the diagnostics show.
u32 dma_read_dicr(void);
int dma_gpu_list_active(void);
int dma_cdrom_pending(void); // a transfer out of the drive is running

typedef struct DmaStatusSnapshot {
    u32 dpcr;
    u32 dicr;
    struct {
        DmaChannelRegs regs;
        u32 busy;
        u32 words_left;
        u32 progress; // cycle credit of a paced transfer, else cycles until its next step or completion
    } channels[DMA_CHANNELS];
} DmaStatusSnapshot;

void dma_get_status(DmaStatusSnapshot* status);

C_LINKAGE_END
