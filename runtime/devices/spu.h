// The sound processor's register port.
#pragma once

#include "core/types.h"

C_LINKAGE_BEGIN

u32 spu_control(void); // 0x1F801DAA as last written; bit 6 runs the sample clock
u32 spu_read(u32 address);
void spu_write(u32 address, u32 value);

// Sound RAM as DMA channel 4 moves it.
void spu_dma_write(u32 word);
u32 spu_dma_read(void);

typedef struct SpuFrame { // 44100 a second
    i16 left, right;
} SpuFrame;

C_LINKAGE_END
