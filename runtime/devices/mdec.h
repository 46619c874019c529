// The movie decoder's two registers.
#pragma once

#include "core/types.h"

C_LINKAGE_BEGIN

u32 mdec_read(u32 address);
void mdec_write(u32 address, u32 value);

// As DMA channels 0 and 1 feed and drain it.
int mdec_in_request(void);  // a word can go in: no output waits and the parameter buffer has room
int mdec_out_pending(void); // decoded bytes wait
u32 mdec_dma_write(const u32* words, u32 count); // the words taken
void mdec_write_command(u32 word);
u32 mdec_read_output_word(void);
void mdec_note_dma_words(u32 count); // statistics

C_LINKAGE_END
