// Reads the displayed picture out of VRAM and works out which part of VRAM that is.
#include "gpu/display.h"

#include "gpu/crt_colours.h"
#include "gpu/gpu_state.h"
#include "gpu/widescreen.h"

#include <algorithm>
#include <cstdlib>
#include <cstring>

static i32 displayed_width() {
    static const int divisors[] = {10, 8, 5, 4},
                     nominal_widths[] = {256, 320, 512, 640}; // video clocks a pixel
    const int divisor = gpu.hres2 ? 7 : divisors[gpu.hres1],
              nominal = gpu.hres2 ? 368 : nominal_widths[gpu.hres1];
    if (gpu.hrange_x2 <= gpu.hrange_x1) return nominal;
    const int width = ((int)(gpu.hrange_x2 - gpu.hrange_x1) / divisor + 2) & ~3;
    return std::clamp(width, 4, 640);
}

void get_display_geometry(DisplayGeometry* out) {
    *out = {};
    out->x = (i32)gpu.display_start_x;
    out->y = (i32)gpu.display_start_y;
    out->width = displayed_width();
    out->colour24 = (i32)gpu.colour24;
    out->display_off = (i32)gpu.display_disabled;

    const int first = gpu.is_pal ? 20 : 16, last = gpu.is_pal ? 308 : 256; // visible scan lines
    const int y1 = (int)gpu.vrange_y1, y2 = (int)gpu.vrange_y2;
    int visible = 240, frame = 240, top = 0, cut = 0, centre = 0;
    if (y2 > y1) {
        const int top_line = std::max(y1, first), bottom = std::min(std::max(y2, first), last);
        frame = last - first;
        visible = std::max(bottom - top_line, 0);
        if (visible) {
            top = top_line - first;
            cut = std::max(first - y1, 0);
            centre = (top_line + bottom - (gpu.is_pal ? 326 : 272)) / 2;
        }
    }
    const int lines = gpu.vres ? 2 : 1;
    visible *= lines, frame *= lines, top *= lines, cut *= lines;
    out->centre_offset = centre * lines;
    if (!gpu.colour24) {
        out->height = out->frame_height = std::min<i32>(visible, VRAM_HEIGHT);
        return;
    }
    out->frame_height = frame;
    out->top = std::min(top, frame);
    out->height = std::min(visible, frame - out->top);
    out->cut_top = cut;
}

int displayed_height() {
    DisplayGeometry display;
    get_display_geometry(&display);
    return display.height ? display.height : 240;
}

bool drawing_area_meets_display(int first_column, int width) {
    DisplayGeometry display;
    get_display_geometry(&display);
    return (int)gpu.draw_area_x2 >= first_column && (int)gpu.draw_area_x1 < first_column + width &&
           (int)gpu.draw_area_y2 >= display.y && (int)gpu.draw_area_y1 < display.y + display.height;
}

int gpu_display_width() {
    int wide;
    if (widescreen_native_wide_span(nullptr, nullptr, &wide, nullptr)) return wide;
    return displayed_width();
}

static i32 screen_filter, shown_model = -1; // the second one with PSX_SCREEN; -1 = not looked yet

int gpu_set_screen_filter(u32 mode) {
    shown_model = screen_filter = mode > CRT_TRINITRON ? CRT_RAW : (i32)mode;
    crt_mode_from_name(std::getenv("PSX_SCREEN"), &shown_model);
    return screen_filter;
}

const CrtColorTable* display_colour_table() {
    static CrtColorTable* tables[CRT_TRINITRON + 1]; // built when first asked for
    if (shown_model < 0) gpu_set_screen_filter((u32)screen_filter);
    if (shown_model == CRT_RAW) return nullptr;
    CrtColorTable*& table = tables[shown_model];
    const CrtColorParams params{shown_model, -1.0, 0};
    if (!table) table = crt_color_table_build(&params);
    return table;
}

static const u8* vram_row_bytes(u32 y) { return (const u8*)(gpu_vram + (y & 511) * VRAM_WIDTH); }
enum { ROW_BYTES = VRAM_WIDTH * 2 };

// Components of five bits, in the upper ones of eight, repeat them below: the brightest is 255.
static u32 full_white(u32 argb) { return argb | (argb >> 5 & 0x070707); }

void DisplayGeometry::read_rgb(u32 px, u32 py, u8* r, u8* g, u8* b) const {
    if (colour24) {
        static const u8 black[3] = {};
        const u32 at = 3 * px + 2 * (x & 1023);
        const u8* pixel = at + 2 < ROW_BYTES ? vram_row_bytes(y + py) + at : black;
        *r = pixel[0], *g = pixel[1], *b = pixel[2];
        return;
    }
    const u16 pixel = gpu_vram[vram_index(x + px, y + py)];
    if (const CrtColorTable* table = display_colour_table())
        return crt_color_table_lookup(table, pixel, r, g, b);
    const u32 colour = full_white((pixel & 0x1F) << 19 | (pixel & 0x3E0) << 6 | (pixel & 0x7C00) >> 7);
    *r = (u8)(colour >> 16), *g = (u8)(colour >> 8), *b = (u8)colour;
}

void display_colour_pixels(u32* pixels, size_t count) {
    const CrtColorTable* table = display_colour_table();
    if (!table) {
        for (size_t i = 0; i < count; i++) pixels[i] = full_white(pixels[i]);
        return;
    }
    for (u32* pixel = pixels; pixel < pixels + count; pixel++) {
        const u8* colour =
            table->entries[(*pixel >> 19 & 31) | (*pixel >> 6 & 0x3E0) | (*pixel << 7 & 0x7C00)];
        *pixel = 0xFF000000 | (u32)colour[0] << 16 | (u32)colour[1] << 8 | colour[2];
    }
}

u32 DisplayGeometry::read_argb(int px, int py) const {
    u8 r, g, b;
    read_rgb((u32)px, (u32)py, &r, &g, &b);
    return 0xFF000000 | (u32)r << 16 | (u32)g << 8 | b;
}

// Both loops run over pixels side by side, so that the compiler can take several at once.
static void colour_pixels(const u16* pixels, u32* out, u32 count) {
    if (const CrtColorTable* table = display_colour_table()) {
        for (u32 i = 0; i < count; i++) {
            const u8* colour = table->entries[pixels[i] & 0x7FFF];
            out[i] = 0xFF000000 | (u32)colour[0] << 16 | (u32)colour[1] << 8 | colour[2];
        }
        return;
    }
    for (u32 i = 0; i < count; i++) {
        const u32 pixel = pixels[i];
        out[i] = full_white(0xFF000000 | (pixel & 0x1F) << 19 | (pixel & 0x3E0) << 6 | (pixel & 0x7C00) >> 7);
    }
}

void gpu_read_15bit_row_argb(const u32 start[2], u32 row, u32* out, u32 count) {
    const u16* const line = (const u16*)vram_row_bytes(start[1] + row);
    for (u32 column = start[0] % VRAM_WIDTH; count; column = 0) {
        const u32 piece = std::min(count, VRAM_WIDTH - column);
        colour_pixels(line + column, out, piece);
        out += piece;
        count -= piece;
    }
}

void gpu_read_24bit_row_argb(const u32 start[2], u32 row, u32* out, u32 count) {
    const u32 first = 2 * start[0] & 2046;
    const u8* pixel = vram_row_bytes(start[1] + row) + first;
    const u32 whole = std::min((ROW_BYTES - first) / 3, count);
    for (u32 i = 0; i < whole; i++, pixel += 3)
        out[i] = 0xFF000000 | (u32)pixel[0] << 16 | (u32)pixel[1] << 8 | pixel[2];
    std::fill(out + whole, out + count, 0xFF000000);
}

u32 gpu_24bit_visible_width(u32 x, u32 width) {
    if (!width || !gpu.colour24) return width;
    const i32 bytes = 2 * ((i32)gpu.colour24_edge - (i32)(x & 1023));
    return gpu.colour24_edge && bytes > 3 ? std::min((u32)bytes / 3, width) : 0;
}

int gpu_colour24_hold_tick() {
    if (gpu.colour24_edge_hold <= 0) return 0;
    gpu.colour24_edge_hold--;
    return 1;
}
