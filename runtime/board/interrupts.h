// I_STAT and I_MASK with their mirror in the Cause register.
#pragma once

#include "base/types.h"

C_LINKAGE_BEGIN

// clang-format off
enum InterruptLine {
    IRQ_VBLANK, IRQ_GPU, IRQ_CDROM, IRQ_DMA, IRQ_TIMER0, IRQ_TIMER1, IRQ_TIMER2, IRQ_SIO0, IRQ_SIO1, IRQ_SPU, IRQ_PIO
};
// clang-format on
enum { INTERRUPT_LINES = 0x7FF };

extern u32 i_stat;
extern u32 i_mask;
extern u32* cause_word_ptr;

void psx_raise_irq(u32 line, u32 argument);
void sync_cause_ip2(void);
void set_cause_word_ptr(u32* word);

C_LINKAGE_END
