/* Draws one of everything outside the screens and reads the picture back from VRAM. */
#include "drawing.h"
#include "hardware.h"
#include "scenes.h"

#define AREA_X 320
#define AREA_Y 0
#define AREA_SIZE 256

static u32 random = 5;
static u32 next(void) { return random = random * 1103515245 + 12345; }
static u32 corner(void) { return PAIR(next() >> 24, next() >> 24); }

static void draw_polygon(u32 command) {
    const int corners = command & 8 ? 4 : 3;
    for (int i = 0; i < corners; i++) {
        if (i == 0 || command & 0x10) GP0 = (i == 0 ? command << 24 : 0) | next() >> 8;
        GP0 = corner();
        if (command & 4) GP0 = (next() >> 16) | (i == 0 ? 0x7D28u << 16 : i == 1 ? 0x000Au << 16 : 0);
    }
}

static void draw_rest(void) {
    for (int i = 0; i < 24; i++) {
        GP0 = 0x40000000 | (next() >> 31) << 25 | next() >> 8;
        GP0 = corner();
        GP0 = corner();
        GP0 = 0x60000000 | (next() >> 31) << 25 | next() >> 8;
        GP0 = corner();
        GP0 = PAIR(next() >> 27, next() >> 27);
    }
    GP0 = 0x80000000;
    GP0 = PAIR(AREA_X, AREA_Y);
    GP0 = PAIR(AREA_X + 100, AREA_Y + 90);
    GP0 = PAIR(60, 50);
}

static u32 read_back(void) {
    u32 sum = CHECKSUM_START;
    GP0 = 0xC0000000;
    GP0 = PAIR(AREA_X, AREA_Y);
    GP0 = PAIR(AREA_SIZE, AREA_SIZE);
    for (int i = 0; i < AREA_SIZE * AREA_SIZE / 2; i++) sum = checksum_add(sum, GP0);
    return sum;
}

u32 scene_picture(void) {
    gpu_sync();
    random = 5;
    GP0 = 0x02000000;
    GP0 = PAIR(AREA_X, AREA_Y);
    GP0 = PAIR(AREA_SIZE, AREA_SIZE);
    GP0 = 0xE3000000 | AREA_Y << 10 | AREA_X;
    GP0 = 0xE4000000 | (AREA_Y + AREA_SIZE - 1) << 10 | (AREA_X + AREA_SIZE - 1);
    GP0 = 0xE5000000 | AREA_Y << 11 | AREA_X;
    for (u32 command = 0x20; command < 0x40; command++) draw_polygon(command);
    draw_rest();
    return read_back();
}
