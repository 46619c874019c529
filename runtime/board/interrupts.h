// I_STAT and I_MASK with their mirror in the Cause register, the clock that ends each video frame, and the
// clock that asks the sound hardware for a sample every 768 cycles.
#pragma once

#include "base/types.h"

C_LINKAGE_BEGIN

// clang-format off
enum InterruptLine {
    IRQ_VBLANK, IRQ_GPU, IRQ_CDROM, IRQ_DMA, IRQ_TIMER0, IRQ_TIMER1, IRQ_TIMER2, IRQ_SIO0, IRQ_SIO1, IRQ_SPU, IRQ_PIO
};
// clang-format on
enum { INTERRUPT_LINES = 0x7FF, CYCLES_PER_SAMPLE = 768 };

extern u32 i_stat;
extern u32 i_mask;
extern u32* cause_word_ptr;
extern u32 cycles_per_frame;
extern u32 video_cycles_per_line;
extern i32 video_lines_per_frame;
extern u32 video_is_pal;
extern u32 frame_cycles;
extern void (*spu_sample_callback)(void);

void psx_raise_irq(u32 line, u32 argument);
void sync_cause_ip2(void);
void set_cause_word_ptr(u32* word);

// Ends the frame when it is due: the only place that raises the VBlank interrupt.
void vblank_check(void);
void note_port_progress(void); // the controller port counts as having moved just now
u32 cycles_to_frame_end(void); // at least 1
extern u8 handler_overdue;     // frames no longer wait for the running interrupt handler
u32 frame_cycles_remaining(void);
u32 get_frame_cycles(void);
void set_frame_cycles(u32 cycles);
void add_frame_cycles(u32 cycles);

int set_video_standard(int pal);
int get_video_standard(void);
u32 get_video_standard_changes(void);

void set_spu_sample_callback(void (*callback)(void));
u32 spu_cycles_to_next_sample(void);
void spu_sample_tick(void);

C_LINKAGE_END
