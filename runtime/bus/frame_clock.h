// The clock that ends each video frame, and the one that asks the sound hardware for a sample
// every 768 cycles.
#pragma once

#include "base/types.h"

C_LINKAGE_BEGIN

enum { CYCLES_PER_SAMPLE = 768 };

// Ends the frame when it is due: the only place that raises the VBlank interrupt.
void vblank_check(void);
void note_port_progress(void); // the controller port counts as having moved just now
u32 cycles_to_frame_end(void); // at least 1
extern u8 handler_overdue;     // frames no longer wait for the running interrupt handler
u32 frame_cycles_remaining(void);
u32 get_frame_cycles(void);
void set_frame_cycles(u32 cycles);

extern void (*spu_sample_callback)(void);
void set_spu_sample_callback(void (*callback)(void));
u32 spu_cycles_to_next_sample(void);
u64 spu_samples_due(void);      // since the last call, by guest time: whoever makes the sound makes them now
void spu_samples_restart(void); // guest time has jumped: what lies between is never heard
void spu_sample_tick(void);

C_LINKAGE_END
