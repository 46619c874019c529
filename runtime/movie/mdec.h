// The movie decoder: compressed macroblocks go in through one register or DMA channel 0, pixels come out
// through the same register or channel 1.
#pragma once

#include "base/types.h"

C_LINKAGE_BEGIN

void mdec_init(void); // ends the program when its two forms of arithmetic differ

u32 mdec_read(u32 address);
void mdec_write(u32 address, u32 value);

// As DMA channels 0 and 1 feed and drain it.
int mdec_in_request(void);  // a word can go in: no output waits and the parameter buffer has room
int mdec_out_pending(void); // decoded bytes wait
u32 mdec_dma_write(const u32* words, u32 count); // the words taken
void mdec_write_command(u32 word);
u32 mdec_read_output_word(void);
void mdec_note_dma_words(u32 count); // statistics
u32 mdec_get_status(void);

extern u64 mdec_last_decode_cycle; // of a colour picture
#define MDEC_NEVER ((u64)-1000)
int mdec_decoded_recently(u32 tens_of_ms);

u32 mdec_state_size(void);
void mdec_save_state(u8* block);
int mdec_load_state(const u8* block, u32 size); // 0 and nothing changed when the block is broken

C_LINKAGE_END
