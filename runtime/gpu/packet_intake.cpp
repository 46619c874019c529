// GP0 word by word: collects packets and hands them to the executor, writes the pixels of CPU-to-VRAM
// transfers into VRAM, and draws polylines vertex by vertex.
#include "base/host_services.h"
#include "board/forgiven.h"
#include "gpu/diagnostics.h"
#include "gpu/display.h"
#include "gpu/gpu_state.h"
#include "gpu/hud_analysis.h"
#include "gpu/renderer_backend.h"
#include "gpu/shown_scene.h"
#include "gpu/widescreen.h"
#include "gpu/widescreen_hooks.h"

#include <algorithm>
#include <array>
#include <cstdlib>
#include <memory>

static u64 gp0_words;
static u32 per_command_packets[256];
static u64 packets_nop, packets_fill, packets_draw, packets_env, packets_other;

enum { POLYLINE = -1, UNKNOWN_COMMAND = 0 };

static constexpr i32 packet_length(u32 command) {
    const bool shaded = command & 0x10, textured = command & 0x04, quad = command & 0x08;
    switch (command >> 5) {
    case 0: return command == 0x02 ? 3 : 1;
    case 1: { // polygons
        const int vertices = quad ? 4 : 3;
        return 1 + vertices * (1 + textured) + (shaded ? vertices - 1 : 0);
    }
    case 2: return quad ? POLYLINE : shaded ? 4 : 3; // lines
    case 3: return 2 + textured + ((command & 0x18) == 0);
    case 4: return 4; // VRAM to VRAM
    case 5:
    case 6: return 3; // CPU to VRAM, VRAM to CPU
    default: return command < 0xF0 || command == 0xFF ? 1 : UNKNOWN_COMMAND;
    }
}

static constexpr auto packet_lengths = [] {
    std::array<i8, 256> lengths{};
    for (u32 command = 0; command < 256; command++) lengths[command] = (i8)packet_length(command);
    return lengths;
}();

i32 gp0_command_length(u32 command) { return packet_lengths[command & 0xFF]; }
void gp0_set_word_source(i32 address) { gp0_word_source = address; }

// Hands pixels that already stand in VRAM to the back-end, which keeps pictures of its own.
static void hand_over(int x, int y, int w, int h) {
    if (!w || !h) return;
    // Of its own: the back-end may ask for the pixels of an open upload while it takes them.
    const auto staging = std::make_unique_for_overwrite<u16[]>((size_t)(w * h));
    const int before_edge = std::min(w, VRAM_WIDTH - x);
    for (int row = 0; row < h; row++) {
        const u16* source = gpu_vram + vram_index(0, y + row);
        u16* target = std::copy_n(source + x, before_edge, staging.get() + row * w);
        std::copy_n(source, w - before_edge, target);
    }
    active_backend->upload_rect(x, y, w, h, staging.get());
}

void gpu_finish_vram_upload() {
    hand_over(gpu.upload_x, gpu.upload_y, gpu.upload_w, gpu.upload_h);
    if (gpu.colour24 && gpu.upload_w >= 256 && gpu.colour24_edge_hold <= 0)
        gpu.colour24_edge =
            std::max(gpu.colour24_edge, std::min<u32>(gpu.upload_x + gpu.upload_w, VRAM_WIDTH));
    gpu.gp0_state = GP0_IDLE;
    gpu.upload_words_left = 0;
    note_flat_pixels(gpu.upload_x, gpu.upload_y, gpu.upload_w, gpu.upload_h);
    if (vram_uploaded) vram_uploaded(gpu.upload_x, gpu.upload_y, gpu.upload_w, gpu.upload_h);
}

void gpu_hand_over_upload() {
    if (gpu.gp0_state != GP0_UPLOAD) return;
    hand_over(gpu.upload_x, gpu.upload_y, gpu.upload_w, gpu.upload_cur_y);
    hand_over(gpu.upload_x, gpu.upload_y + gpu.upload_cur_y, gpu.upload_cur_x, 1);
}

void gpu_abandon_packet() {
    gpu_hand_over_upload();
    gpu.gp0_state = GP0_IDLE;
    gpu.gp0_count = gpu.gp0_capacity = 0;
    gpu.upload_words_left = 0;
}

// Answers whether the rectangle wants more.
static bool upload_pixel(u16 pixel) {
    const u32 index = vram_index(gpu.upload_x + gpu.upload_cur_x, gpu.upload_y + gpu.upload_cur_y);
    const bool kept = gpu.check_mask_bit &&
                      active_backend->read_pixel((int)index % VRAM_WIDTH, (int)index / VRAM_WIDTH) & 0x8000;
    if (!kept) gpu_vram[index] = gpu.set_mask_bit ? pixel | 0x8000 : pixel;
    if (++gpu.upload_cur_x < gpu.upload_w) return true;
    gpu.upload_cur_x = 0;
    return ++gpu.upload_cur_y < gpu.upload_h;
}

static void take_upload_word(u32 word) {
    log_upload_word(word);
    if (!upload_pixel((u16)word) || !upload_pixel((u16)(word >> 16)) || --gpu.upload_words_left == 0)
        gpu_finish_vram_upload();
}

// Polylines end with 5555xxxx-like words, which are recognised only where a vertex or colour may be missing.
static bool is_terminator(u32 word) { return (word & 0xF000F000) == 0x50005000; }

struct Point {
    i32 x, y;
};

// The widescreen shift is settled by the polyline's first vertex.
static i32 polyline_shift(i32 first_x) {
    int shift;
    if (gpu_packet_shift(&shift)) return shift;
    return widescreen_sprite_anchor_addr ? gpu_hud_edge_shift(first_x, 0) : 0;
}

static Point polyline_vertex(u32 word) {
    const i32 x = signed_11(word), y = signed_11(word >> 16);
    if (gpu_bookkeeping.poly_shift_pending) {
        gpu_bookkeeping.poly_x_shift = polyline_shift(x);
        gpu_bookkeeping.poly_shift_pending = false;
    }
    return {x + gpu_bookkeeping.poly_x_shift + gpu.draw_offset_x, y + gpu.draw_offset_y};
}

static bool segment_is_drawn(Point to) {
    const i32 width = std::abs(to.x - gpu.poly_prev_x), height = std::abs(to.y - gpu.poly_prev_y);
    if (width > 1023 || height > 511) return false;
    gpu_count_line(width, height);
    return true;
}

static void end_segment_at(Point point) {
    gpu.poly_prev_x = point.x;
    gpu.poly_prev_y = point.y;
    gpu.poly_prev_colour = gpu.poly_colour;
}

// Phases: 0 first vertex, 1 second vertex, 2 further vertex or terminator.
static void take_polyline_word(u32 word) {
    if (gpu.poly_phase == 2 && is_terminator(word)) {
        gpu.gp0_state = GP0_IDLE;
        return;
    }
    const Point point = polyline_vertex(word);
    if (gpu.poly_phase > 0 && segment_is_drawn(point))
        active_backend->draw_flat_line(gpu.poly_prev_x, gpu.poly_prev_y, point.x, point.y, gpu.poly_colour);
    gpu.poly_phase = gpu.poly_phase > 0 ? 2 : 1;
    end_segment_at(point);
}

// Phases: 0 first vertex, 1 its colour's successor, 2 vertex, 3 colour or terminator.
static void take_shaded_polyline_word(u32 word) {
    if (gpu.poly_phase == 3 && is_terminator(word)) {
        gpu.gp0_state = GP0_IDLE;
        return;
    }
    if (gpu.poly_phase == 1 || gpu.poly_phase == 3) {
        gpu.poly_colour = colour15(word);
        gpu.poly_phase = 2;
        return;
    }
    const Point point = polyline_vertex(word);
    if (gpu.poly_phase == 2 && segment_is_drawn(point))
        active_backend->draw_shaded_line(gpu.poly_prev_x, gpu.poly_prev_y, gpu.poly_prev_colour, point.x,
                                         point.y, gpu.poly_colour);
    gpu.poly_phase = gpu.poly_phase == 2 ? 3 : 1;
    end_segment_at(point);
}

static void start_polyline(u32 word) {
    gpu.poly_semi = word >> 25 & 1;
    gpu.poly_colour = gpu.poly_prev_colour = colour15(word);
    gpu.poly_phase = 0;
    gpu_packet_source = gp0_word_source;
    gpu_bookkeeping.poly_x_shift = 0;
    gpu_bookkeeping.poly_shift_pending = true;
    active_backend->set_semi_transparency(gpu.poly_semi, (int)gpu.semi_transparency_mode);
    gpu.gp0_state = word >> 28 & 1 ? GP0_SHADED_POLYLINE : GP0_POLYLINE;
    packets_draw++;
    per_command_packets[word >> 24]++;
}

static void take_command_word(u32 word) {
    const u32 command = word >> 24;
    const i32 length = gp0_command_length(command);
    if (length == UNKNOWN_COMMAND) return forgive(FORGIVEN_GP0, word);
    if (length == POLYLINE) return start_polyline(word);
    gpu.gp0_fifo[0] = word;
    gpu_packet_source = gp0_word_source;
    gpu.gp0_count = 1;
    gpu.gp0_capacity = length;
    if (length == 1)
        gpu_execute_packet();
    else
        gpu.gp0_state = GP0_PARAMETERS;
}

static void take_parameter_word(u32 word) {
    gpu.gp0_fifo[gpu.gp0_count++] = word;
    if (gpu.gp0_count < gpu.gp0_capacity) return;
    gpu.gp0_state = GP0_IDLE;
    gpu_execute_packet();
}

void gpu_write_gp0(u32 word) {
    static void (*const take_word[])(u32) = {take_command_word, take_parameter_word, take_upload_word,
                                             take_polyline_word, take_shaded_polyline_word};
    gp0_words++;
    take_word[gpu.gp0_state](word);
}

static void count_packet(u32 command) {
    per_command_packets[command]++;
    if (command <= 0x01)
        packets_nop++;
    else if (command == 0x02)
        packets_fill++;
    else if (command >= 0x20 && command <= 0x7F)
        packets_draw++;
    else if (command >= 0xE1 && command <= 0xE6)
        packets_env++;
    else if (command <= 0xDF)
        packets_other++;
}

// Four polygons of a picture far beyond the screen's sides, two pictures running, are a sign of a 3D scene.
enum { SLOWEST_GAME = 4 }; // frames from one picture to the next
static void note_offscreen_polygon(u32 command) {
    int lowest = 1024, highest = -1024;
    for (int i = 0; i < vertex_count(command); i++) {
        const int x = signed_11(gpu.gp0_fifo[1 + i * vertex_stride(command)]);
        lowest = std::min(lowest, x);
        highest = std::max(highest, x);
    }
    if ((lowest >= -24 && highest <= 24) || nw_packet_tagged()) return;
    if (lowest >= -24 && highest <= gpu_display_width() + 24) return;

    SceneMarkers& scene = gpu_bookkeeping.scene;
    const u32 frame = (u32)frame_number;
    if (scene.offscreen_count_frame != frame) {
        scene.previous_offscreen_count = frame - scene.offscreen_count_frame == 1 ? scene.offscreen_count : 0;
        scene.offscreen_count_frame = frame;
        scene.offscreen_count = 0;
    }
    if (++scene.offscreen_count != 4) return;
    note_scene();
    if (frame - scene.offscreen_marked_frame <= SLOWEST_GAME) scene.offscreen_frame = frame;
    scene.offscreen_marked_frame = frame;
}

// In a split screen drawn wide, HUD pieces of both halves may come from one packet.
static bool is_drawn_twice(u32 command) {
    const bool two_dimensional = command >= 0x60 || (command & 0x28) == 0x28; // rectangles and quads
    if (!widescreen_native_wide || widescreen_mode == 2 || !two_dimensional || command > 0x7F) return false;
    if (gpu_packet_source == -1 || !gpu_in_gameplay_state()) return false;
    const HudItem* item = widescreen_hud_item(gpu_packet_address());
    return item && item->both_sides && gpu_is_hud_piece();
}

void gpu_execute_packet() {
    const u32 command = gpu.gp0_fifo[0] >> 24;
    count_packet(command);
    if (command >= 0x20 && command <= 0x7F) trace_sprite_packet(command);
    if (command >> 4 == 3) gpu_bookkeeping.scene.shaded_polygon_frame = (u32)frame_number;
    if (widescreen_mode && command >= 0x20 && command <= 0x7F) note_drawing();
    if (widescreen_mode && command >> 5 == 1) note_offscreen_polygon(command);

    if (!is_drawn_twice(command)) return gpu_execute_command(command);
    for (hud_copy_pass = 0; hud_copy_pass < 2; hud_copy_pass++) gpu_execute_command(command);
    hud_copy_pass = -1;
}

u64 gpu_gp0_word_count() { return gp0_words; }
u32 gpu_command_count(u32 command) { return per_command_packets[command & 0xFF]; }

void gpu_packet_counts(u64* nop, u64* fill, u64* draw, u64* env, u64* other) {
    *nop = packets_nop, *fill = packets_fill, *draw = packets_draw, *env = packets_env,
    *other = packets_other;
}
