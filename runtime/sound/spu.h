// The sound processor: 24 voices read from 512 KB of sound RAM, mixed with reverb and CD audio into 44100
// stereo frames a second. The guest writes its registers; the host's audio pump asks for the frames.
#pragma once

#include "base/types.h"

C_LINKAGE_BEGIN

typedef struct SpuFrame { // 44100 a second
    i16 left, right;
} SpuFrame;

void spu_init(void);

u32 spu_control(void); // 0x1F801DAA as last written; bit 6 runs the sample clock
u32 spu_read(u32 address);
void spu_write(u32 address, u32 value);

// Sound RAM as DMA channel 4 moves it.
void spu_dma_write(u32 word);
u32 spu_dma_read(void);

// The next frames, at most 2048 a call. Answers the total of frames ever made.
u64 spu_render(SpuFrame* out, u32 count);

// An enhanced mix of the voices, as the player's settings ask for it.
void spu_set_shadow_setting(i32 on);

u32 spu_state_size(void);
void spu_save_state(u8* buffer);
i32 spu_load_state(const u8* buffer, i32 length);
u8* spu_ram_data(void);
u32 spu_ram_size(void);

C_LINKAGE_END
