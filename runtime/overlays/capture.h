// When guest code that ran interpreted is written down: now and then while much of it runs, before the drive
// overwrites it, and at the end. Threads of their own write; the game goes on.
#pragma once

#include "base/types.h"

extern bool capture_store_armed;
extern bool autocompile_enabled;

// Around each block that the drive's DMA moves into RAM.
void overlay_capture_preserve_outgoing(u32 physical, u32 bytes);
void overlay_capture_note_dma_block(u32 physical, u32 bytes, const u8* content);
u32 overlay_capture_noted_blocks();

// At the end, in this order: waits for what is being written, writes what waits, and then what is left.
void overlay_capture_join_writer();
void overlay_capture_requeue_for_shutdown();
void overlay_capture_write_final_snapshot();

const char* overlay_capture_last_decision();
struct OverlayCaptureStats {
    u32 triggers = 0;                  // snapshots taken while the game ran
    u32 compilations = 0, repeats = 0; // the second: there was nothing new to compile
    u64 last_dispatch_delta = 0;       // interpreted runs between the last two looks
};
extern OverlayCaptureStats overlay_capture_stats;
