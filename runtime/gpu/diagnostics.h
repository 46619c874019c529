// Records of what the guest sends to the GPU: who started the first transfers, where sprites stood while the
// camera moved, and the corners of shaded quads on request.
#pragma once

#include "base/types.h"

// The first GP0(A0) and GP0(C0) transfers of the run, with the guest registers at their start.
struct UploadLogEntry {
    u16 x, y, w, h;
    u32 words[4]; // the first data words
    i32 words_seen;
    u32 function_pc;
    u32 sp, ra, s1, s2, a0, a1;
    u32 frame;
    u32 stack[10]; // guest words from sp on
};
struct DownloadLogEntry {
    u16 x, y, w, h;
    u32 function_pc;
    u32 s1, sp;
    u32 words[4];
    i32 words_seen;
};
u32 gpu_upload_log_count();
int gpu_upload_log_entry(u32 index, UploadLogEntry* out); // 0 = no such record
u32 gpu_download_log_count();
int gpu_download_log_entry(u32 index, DownloadLogEntry* out);

// Every primitive packet with the game's camera position, as a table.
int gpu_sprite_trace_enable(int on);
u64 gpu_sprite_trace_count();
// Lines written; 0 without a trace, -1 when the file can't be written.
int gpu_sprite_trace_write(u32 first_frame, u32 last_frame, const char* path);

struct ShadedQuadRecord {
    i32 x[4], y[4];
    u32 colour[4];
};
void gpu_capture_begin();
u32 gpu_capture_end(const ShadedQuadRecord** records); // the first 32 since the begin

// Called by the intake and the executor.
void log_upload_start();
void log_upload_word(u32 word);
void log_download_start();
void log_download_word(u32 word);
void trace_sprite_packet(u32 command);
void capture_shaded_quad(const int xs[4], const int ys[4], const u32 colours[4]);
