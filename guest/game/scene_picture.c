/* One of everything that the GPU draws, on a sheet beside the screens, whose picture is then read back. */
#include "course.h"
#include "drawing.h"
#include "hardware.h"
#include "scenes.h"
#include "textures.h"

#define AREA_X 320
#define AREA_Y 0
#define AREA_SIZE 256
#define CELL_WIDTH 32
#define CELL_HEIGHT 40

/* Around the colour wheel. */
static u32 colour_of(int angle) {
    return RGB(128 + sine(angle) / 36, 128 + sine(angle + 1365) / 36, 128 + sine(angle + 2730) / 36);
}

/* Stripes, so that half-transparent drawing shows. */
static void draw_ground(void) {
    for (int i = 0; i < AREA_SIZE / 8; i++) {
        GP0 = 0x02000000 | (i % 2 ? RGB(36, 40, 64) : RGB(70, 76, 110));
        GP0 = PAIR(AREA_X, AREA_Y + 8 * i);
        GP0 = PAIR(AREA_SIZE, 8);
    }
}

/* Bits of the command: 1 texels as they are, 2 half transparent, 4 textured, 8 four corners, 16 shaded. */
static void draw_polygon(int command) {
    const int left = command % 8 * CELL_WIDTH + 3, top = (command / 8 - 4) * CELL_HEIGHT + 3;
    const int wide = CELL_WIDTH - 6, high = CELL_HEIGHT - 6;
    for (int i = 0; i < (command & 8 ? 4 : 3); i++) {
        if (i == 0 || command & 16)
            GP0 = (i == 0 ? (u32)command << 24 : 0) | colour_of(command * 200 + i * 1100);
        GP0 = PAIR(left + (i & 1) * wide + i % 3 * 2, top + i / 2 * high + (i & 1) * 5);
        if (command & 4)
            GP0 = UV((i & 1) * 63, i / 2 * 63) | (i == 0   ? (u32)sign.palette << 16
                                                  : i == 1 ? (u32)sign.page << 16
                                                           : 0);
    }
}

static void draw_lines_and_rectangles(void) {
    const int top = 4 * CELL_HEIGHT;
    for (int i = 0; i < 24; i++) {
        GP0 = 0x50000000 | (u32)(i & 1) << 25 | colour_of(i * 170);
        GP0 = PAIR(4 + i * 5, top + 6);
        GP0 = colour_of(i * 170 + 2048);
        GP0 = PAIR(124 - i * 5, top + 60);
        GP0 = 0x60000000 | (u32)(i & 1) << 25 | colour_of(i * 300);
        GP0 = PAIR(136 + i % 8 * 14, top + 6 + i / 8 * 19);
        GP0 = PAIR(5 + i % 8, 17 - i % 8);
    }
    GP0 = 0x80000000; /* a copy */
    GP0 = PAIR(AREA_X, AREA_Y);
    GP0 = PAIR(AREA_X, AREA_Y + top + 68);
    GP0 = PAIR(AREA_SIZE, 24);
}

static u32 read_back(void) {
    u32 sum = CHECKSUM_START;
    GP0 = 0xC0000000;
    GP0 = PAIR(AREA_X, AREA_Y);
    GP0 = PAIR(AREA_SIZE, AREA_SIZE);
    for (int i = 0; i < AREA_SIZE * AREA_SIZE / 2; i++) sum = checksum_add(sum, GP0);
    return sum;
}

/* The sheet itself serves as a texture of 15 bits a texel. */
static void show_sheet(void) {
    static const struct texture sheet = {0x100 | AREA_X / 64, 0};
    draw_picture(10, 16, 22, 288, 190, &sheet, (struct piece){0, 0, 255, 250});
    draw_rectangle(DEPTHS - 1, 0, 0, SCREEN_WIDTH, SCREEN_HEIGHT, RGB(20, 22, 40));
}

u32 scene_picture(void) {
    gpu_sync();
    draw_ground();
    GP0 = 0xE3000000 | AREA_Y << 10 | AREA_X;
    GP0 = 0xE4000000 | (AREA_Y + AREA_SIZE - 1) << 10 | (AREA_X + AREA_SIZE - 1);
    GP0 = 0xE5000000 | AREA_Y << 11 | AREA_X;
    for (int command = 0x20; command < 0x40; command++) draw_polygon(command);
    draw_lines_and_rectangles();
    const u32 sum = read_back();
    scene_hold(75, show_sheet);
    return sum;
}
