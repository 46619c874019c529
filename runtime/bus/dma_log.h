// What the DMA controller did lately, for the diagnostics: every start, completion and DICR write, every
// transfer out of the drive with its first and last words, and how long the display lists were.
#pragma once

#include "bus/dma.h"

C_LINKAGE_BEGIN

typedef struct DmaLogRecord {
    u64 sequence;
    u32 frame;
    u32 kind; // 'S' start, 'C' completion, 'W' DICR write
    i32 channel;
    u32 words;
    u32 address, value, byte_mask; // of a write
    u32 madr, bcr, chcr, dpcr;
    u32 dicr_before, dicr_after;
    u32 i_stat_before, i_stat_after;
    u32 function, store_pc;
} DmaLogRecord;

enum { CD_DMA_LOGGED_WORDS = 16 };

typedef struct CdDmaLogRecord {
    u64 sequence;
    u32 frame_start, frame_end;
    u32 address_start, address_end;
    u32 words_planned, words_moved;
    u32 bcr, chcr, dpcr;
    u32 dicr_start, dicr_end, i_stat_start, i_stat_end;
    u32 function, store_pc;
    i32 sector_length, position_start, ready_start, position_end, ready_end;
    u8 mode, request, drive_status;
    u8 completed; // 0 = cancelled
    u32 first_count, last_count;
    u32 first_words[CD_DMA_LOGGED_WORDS], last_words[CD_DMA_LOGGED_WORDS]; // oldest first
} CdDmaLogRecord;

typedef struct DmaListCancel {
    u32 store_pc, chcr, nodes, steps, cycles, polls;
} DmaListCancel;

typedef struct DmaListStats {
    u64 starts, overlapping_starts, completions, cancels;
    u64 strides; // device steps that moved a list on
    u32 last_nodes, max_nodes, last_steps, max_steps;
    u64 last_cycles, max_cycles;
    u8 active;
    u64 chcr_polls, chcr_polls_in_list;
    u32 start_pc;
    u32 cancel_index;
    DmaListCancel cancel_records[8];
} DmaListStats;

// Each answers how many records were ever written and gives the ring.
u64 dma_get_log(const DmaLogRecord** ring);      // 16384 records
u64 cd_dma_get_log(const CdDmaLogRecord** ring); // 8192
void dma_log_clear(void);
void dma_get_list_stats(DmaListStats* stats);

// Where the sectors of the last 65536 transfers went; an index that is gone gives LBA -1.
u32 cd_dma_block_count(void);
void cd_dma_block_get(u32 index, i32* lba, u32* address, u32* length);

C_LINKAGE_END
