// Transfer logs, the sprite trace and the shaded-quad capture of the GPU.
#include "gpu/diagnostics.h"

#include "base/host_services.h"
#include "base/trace_ring.h"
#include "board/cpu_context.h"
#include "board/execution.h"
#include "board/game_addresses.h"
#include "board/guest_memory.h"
#include "board/report_text.h"
#include "gpu/gpu_state.h"
#include "gpu/widescreen_hooks.h"

#include <algorithm>
#include <cstdio>
#include <new>

// Keeps the first transfers of the run; `open` is the one whose data words are still coming.
template <typename Entry, u32 Capacity> struct TransferLog {
    Entry entries[Capacity];
    u32 count;
    Entry* open;

    Entry* start() { return open = count < Capacity ? &entries[count++] : nullptr; }
    void take_word(u32 word) {
        if (!open) return;
        if (open->words_seen < 4) open->words[open->words_seen] = word;
        open->words_seen++;
    }
    int read(u32 index, Entry* out) const {
        if (index < count) *out = entries[index];
        return index < count;
    }
};
static TransferLog<UploadLogEntry, 128> uploads;
static TransferLog<DownloadLogEntry, 32> downloads;

enum { A0 = 4, A1 = 5, S1 = 17, S2 = 18, SP = 29, RA = 31 };
static u32 guest_register(int number) { return current_ctx ? current_ctx->gpr[number] : 0; }

void log_upload_start() {
    UploadLogEntry* entry = uploads.start();
    if (!entry) return;
    *entry = {gpu.upload_x,
              gpu.upload_y,
              gpu.upload_w,
              gpu.upload_h,
              {},
              0,
              current_function_pc,
              guest_register(SP),
              guest_register(RA),
              guest_register(S1),
              guest_register(S2),
              guest_register(A0),
              guest_register(A1),
              (u32)frame_number,
              {}};
    for (u32 i = 0; i < 10; i++) {
        if ((entry->sp & guest_ram_mask & 0x7FFFFF) + 4 * (i + 1) > guest_ram_size) break;
        entry->stack[i] = report_word_at(entry->sp + 4 * i);
    }
}

void log_upload_word(u32 word) { uploads.take_word(word); }

void log_download_start() {
    if (DownloadLogEntry* entry = downloads.start())
        *entry = {gpu.download_x,
                  gpu.download_y,
                  gpu.download_w,
                  gpu.download_h,
                  current_function_pc,
                  guest_register(S1),
                  guest_register(SP),
                  {},
                  0};
}

void log_download_word(u32 word) {
    downloads.take_word(word);
    if (!gpu.vram_to_cpu_active) downloads.open = nullptr;
}

u32 gpu_upload_log_count() { return uploads.count; }
int gpu_upload_log_entry(u32 index, UploadLogEntry* out) { return uploads.read(index, out); }
u32 gpu_download_log_count() { return downloads.count; }
int gpu_download_log_entry(u32 index, DownloadLogEntry* out) { return downloads.read(index, out); }

struct SpriteTraceRecord {
    u32 frame, source;
    i16 camera_x, camera_y;
    i16 x, y; // first vertex
    i16 left, right;
    i16 base_x; // of the drawing area
    u8 command, tagged;
};
typedef TraceRing<SpriteTraceRecord, 1 << 21> SpriteTrace;
static SpriteTrace* sprite_trace;
static bool sprite_trace_on;

int gpu_sprite_trace_enable(int on) { return sprite_trace_on = on != 0; }
u64 gpu_sprite_trace_count() { return sprite_trace ? sprite_trace->sequence : 0; }

void trace_sprite_packet(u32 command) {
    if (!sprite_trace_on) return;
    if (!sprite_trace) sprite_trace = new (std::nothrow) SpriteTrace{};
    if (!sprite_trace) {
        sprite_trace_on = false;
        return;
    }
    const u32* w = gpu.gp0_fifo;
    const int x = signed_11(w[1]), y = signed_11(w[1] >> 16);
    int left = x, right = x;
    if (command >> 5 == 1)
        for (int i = 1; i < vertex_count(command); i++) {
            const int other = signed_11(w[1 + i * vertex_stride(command)]);
            left = std::min(left, other);
            right = std::max(right, other);
        }
    sprite_trace->next() = {(u32)frame_number,
                            (u32)gpu_packet_source,
                            (i16)report_word_at(GAME_CAMERA_X),
                            (i16)report_word_at(GAME_CAMERA_Y),
                            (i16)x,
                            (i16)y,
                            (i16)left,
                            (i16)right,
                            (i16)gpu.draw_area_x1,
                            (u8)command,
                            (u8)nw_packet_tagged()};
}

int gpu_sprite_trace_write(u32 first_frame, u32 last_frame, const char* path) {
    if (!sprite_trace) return 0;
    FILE* file = std::fopen(path, "w");
    if (!file) return -1;
    std::fputs("frame,src_addr,cam_x,cam_y,x,y,xmin,xmax,base_x,opcode,tagged\n", file);
    int lines = 0;
    for (u32 age = sprite_trace->held(); age-- > 0;) {
        const SpriteTraceRecord& r = sprite_trace->newest(age);
        if (r.frame < first_frame || r.frame > last_frame) continue;
        std::fprintf(file, "%u,0x%08X,%d,%d,%d,%d,%d,%d,%d,0x%02X,%u\n", r.frame, r.source, r.camera_x,
                     r.camera_y, r.x, r.y, r.left, r.right, r.base_x, r.command, r.tagged);
        lines++;
    }
    const bool failed = std::ferror(file);
    return std::fclose(file) || failed ? -1 : lines;
}

static ShadedQuadRecord shaded_quads[32];
static u32 shaded_quad_count;
static bool capturing;

void gpu_capture_begin() {
    shaded_quad_count = 0;
    capturing = true;
}

u32 gpu_capture_end(const ShadedQuadRecord** records) {
    capturing = false;
    *records = shaded_quads;
    return shaded_quad_count;
}

void capture_shaded_quad(const int xs[4], const int ys[4], const u32 colours[4]) {
    if (!capturing || shaded_quad_count == std::size(shaded_quads)) return;
    ShadedQuadRecord& record = shaded_quads[shaded_quad_count++];
    std::copy_n(xs, 4, record.x);
    std::copy_n(ys, 4, record.y);
    std::copy_n(colours, 4, record.colour);
}
