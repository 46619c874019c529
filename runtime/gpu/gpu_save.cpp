// The GPU's block in a save state: 288 bytes. What a file holds is checked whole before any of it is used,
// and the back-end is told what it keeps of its own.
#include "base/state_fields.h"
#include "gpu/gpu_state.h"

#include "board/video_standard.h"
#include "gpu/renderer_backend.h"
#include "gpu/widescreen.h"

struct GpuBlock {
    GpuState gpu;
    i32 word_source, packet_source;
};

#define FIELD(member, ...) STATE_FIELD(GpuBlock, gpu.member __VA_OPT__(, ) __VA_ARGS__)

static constexpr StateField fields[] = {
    FIELD(texpage_x_base, 0, 15),
    FIELD(texpage_y_base, 0, 1),
    FIELD(semi_transparency_mode, 0, 3),
    FIELD(texture_depth, 0, 3),
    FIELD(dither, 0, 1),
    FIELD(draw_to_display, 0, 1),
    FIELD(texture_disable, 0, 7),
    FIELD(texture_window, 0, 0xFFFFF),
    FIELD(set_mask_bit, 0, 1),
    FIELD(check_mask_bit, 0, 1),
    FIELD(interlace_field, 0, 1),
    FIELD(reverse_flag, 0, 1),
    FIELD(draw_area_x1, 0, 1023),
    FIELD(draw_area_y1, 0, 1023),
    FIELD(draw_area_x2, 0, 1023),
    FIELD(draw_area_y2, 0, 1023),
    FIELD(draw_offset_x, -1024, 1023),
    FIELD(draw_offset_y, -1024, 1023),
    FIELD(hres1, 0, 3),
    FIELD(hres2, 0, 1),
    FIELD(vres, 0, 1),
    FIELD(is_pal, 0, 1),
    FIELD(colour24, 0, 1),
    FIELD(interlaced, 0, 1),
    FIELD(display_disabled, 0, 1),
    FIELD(irq_pending, 0, 1),
    FIELD(dma_direction, 0, 3),
    FIELD(odd_field, 0, 1),
    FIELD(display_start_x, 0, 1023),
    FIELD(display_start_y, 0, 511),
    FIELD(hrange_x1, 0, 4095),
    FIELD(hrange_x2, 0, 4095),
    FIELD(vrange_y1, 0, 1023),
    FIELD(vrange_y2, 0, 1023),
    FIELD(gpuread_latch),
    FIELD(gp0_state, GP0_IDLE, GP0_SHADED_POLYLINE),
    FIELD(gp0_fifo),
    FIELD(gp0_count, 0, 12),
    FIELD(gp0_capacity, 0, 12),
    STATE_FIELD(GpuBlock, word_source),
    STATE_FIELD(GpuBlock, packet_source),
    FIELD(poly_colour, 0, 0x7FFF),
    FIELD(poly_prev_x, -0x2000, 0x2000),
    FIELD(poly_prev_y, -0x2000, 0x2000),
    FIELD(poly_prev_colour, 0, 0x7FFF),
    FIELD(poly_semi, 0, 1),
    FIELD(poly_phase, 0, 3),
    FIELD(upload_x, 0, 1023),
    FIELD(upload_y, 0, 511),
    FIELD(upload_w, 0, VRAM_WIDTH),
    FIELD(upload_h, 0, VRAM_HEIGHT),
    FIELD(upload_cur_x, 0, VRAM_WIDTH),
    FIELD(upload_cur_y, 0, VRAM_HEIGHT),
    FIELD(upload_words_left, 0, VRAM_WIDTH* VRAM_HEIGHT / 2),
    FIELD(vram_to_cpu_active, 0, 1),
    FIELD(download_x, 0, 1023),
    FIELD(download_y, 0, 511),
    FIELD(download_w, 0, VRAM_WIDTH),
    FIELD(download_h, 0, VRAM_HEIGHT),
    FIELD(download_cur_x, 0, VRAM_WIDTH),
    FIELD(download_cur_y, 0, VRAM_HEIGHT),
    FIELD(colour24_edge, 0, VRAM_WIDTH),
    FIELD(colour24_edge_hold, 0, 3),
    FIELD(last_vrange_height, 0, 1023),
};

int gpu_serialize(ByteWriter* writer) {
    const GpuBlock block{gpu, gp0_word_source, gpu_packet_source};
    return state_fields_put(writer, &block, fields);
}

int gpu_state_size() {
    ByteWriter count{};
    gpu_serialize(&count);
    return (int)count.size;
}

void gpu_save_state(void* buffer) {
    ByteWriter writer{(u8*)buffer, (u8*)buffer + gpu_state_size(), 0};
    if (buffer) gpu_serialize(&writer);
}

// Can the packet and the transfers go on from here without leaving their buffers?
static bool can_continue(const GpuState& s) {
    const bool packet_open = s.gp0_count >= 1 && s.gp0_count < s.gp0_capacity &&
                             s.gp0_capacity == gp0_command_length(s.gp0_fifo[0] >> 24);
    const bool upload_open =
        s.upload_cur_x < s.upload_w && s.upload_cur_y < s.upload_h && s.upload_words_left;
    const bool download_open = s.download_cur_x < s.download_w && s.download_cur_y < s.download_h;
    return (s.gp0_state != GP0_PARAMETERS || packet_open) && (s.gp0_state != GP0_UPLOAD || upload_open) &&
           (!s.vram_to_cpu_active || download_open);
}

// The back-end keeps a copy of the drawing environment.
static void send_drawing_environment() {
    active_backend->set_texture_window(gpu.texture_window);
    active_backend->set_mask_bits((int)gpu.set_mask_bit, (int)gpu.check_mask_bit);
    active_backend->set_drawing_area((int)gpu.draw_area_x1, (int)gpu.draw_area_y1, (int)gpu.draw_area_x2,
                                     (int)gpu.draw_area_y2);
    active_backend->set_drawing_offset(gpu.draw_offset_x, gpu.draw_offset_y);
    if (gpu.gp0_state == GP0_POLYLINE || gpu.gp0_state == GP0_SHADED_POLYLINE)
        active_backend->set_semi_transparency(gpu.poly_semi, (int)gpu.semi_transparency_mode);
}

int gpu_load_state(const void* buffer, u32 length) {
    if (!buffer || length != (u32)gpu_state_size()) return 0;
    GpuBlock block;
    ByteWriter reader{(u8*)buffer, (u8*)buffer + length, 0};
    if (!state_fields_get(&reader, &block, fields) || !can_continue(block.gpu)) return 0;
    gpu = block.gpu;
    gp0_word_source = block.word_source;
    gpu_packet_source = block.packet_source;
    gpu_bookkeeping.poly_x_shift = 0;
    gpu_bookkeeping.poly_shift_pending = gpu.poly_phase == 0;
    set_video_standard((int)gpu.is_pal);
    send_drawing_environment();
    widescreen_state_loaded();
    return 1;
}
