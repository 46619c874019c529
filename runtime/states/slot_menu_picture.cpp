#include "states/slot_menu_picture.h"

#include "base/osd.h"
#include "states/menu_canvas.h"
#include "states/save_states.h"

#include <algorithm>
#include <cstdio>

enum { WIDTH = 640, HEIGHT = 480, COLUMNS = 4, CELL_WIDTH = 152, CELL_HEIGHT = 128, LEFT = 16, TOP = 52 };
enum : u32 {
    BACKGROUND = 0xF0101218,
    YELLOW = 0xFFFFD24D,
    WHITE = 0xFFE8E8E8,
    GREY = 0xFF888888,
    DARK = 0xFF3A3A3A
};

static bool menu_open, drawn;
static i32 selected;
static u32 picture[WIDTH * HEIGHT];
static struct {
    bool saved, has_picture;
    char time[24];
    u32 pixels[SLOT_PICTURE_WIDTH * SLOT_PICTURE_HEIGHT];
} slots[SAVE_SLOTS];

static void look_at_slots() {
    for (i32 slot = 0; slot < SAVE_SLOTS; slot++) {
        time_t time;
        tm local;
        slots[slot].saved = savestate_slot_mtime(slot, &time);
        slots[slot].has_picture = slots[slot].saved && savestate_slot_picture(slot, slots[slot].pixels);
        if (slots[slot].saved && localtime_r(&time, &local))
            strftime(slots[slot].time, sizeof slots[slot].time, "%m-%d %H:%M", &local);
    }
}

void savestate_menu_set(bool open, i32 slot) {
    if (open && !menu_open) look_at_slots();
    menu_open = open;
    selected = std::clamp(slot, 0, SAVE_SLOTS - 1);
    drawn = false;
}

static void draw_slot(MenuCanvas& canvas, i32 slot) {
    const i32 x = LEFT + slot % COLUMNS * CELL_WIDTH + 12, y = TOP + slot / COLUMNS * CELL_HEIGHT;
    const bool chosen = slot == selected;
    const i32 frame = chosen ? 3 : 1;
    canvas.fill(x - frame, y - frame, SLOT_PICTURE_WIDTH + 2 * frame, SLOT_PICTURE_HEIGHT + 2 * frame,
                chosen ? YELLOW : DARK);
    canvas.fill(x, y, SLOT_PICTURE_WIDTH, SLOT_PICTURE_HEIGHT, 0xFF000000);
    if (slots[slot].has_picture)
        canvas.picture(x, y, SLOT_PICTURE_WIDTH, SLOT_PICTURE_HEIGHT, slots[slot].pixels, SLOT_PICTURE_WIDTH,
                       SLOT_PICTURE_HEIGHT);
    char text[32];
    snprintf(text, sizeof text, "%d %s", slot + 1, slots[slot].saved ? slots[slot].time : "empty");
    canvas.text(x, y + SLOT_PICTURE_HEIGHT + 8, text, chosen ? YELLOW : slots[slot].saved ? WHITE : GREY);
}

float savestate_menu_render(const u32** pixels, i32* width, i32* height) {
    if (!menu_open) return 0;
    if (!drawn) {
        MenuCanvas canvas = {picture, WIDTH, HEIGHT};
        canvas.fill(0, 0, WIDTH, HEIGHT, BACKGROUND);
        canvas.text(LEFT + 12, 18, "Save states", YELLOW, 2);
        for (i32 slot = 0; slot < SAVE_SLOTS; slot++) draw_slot(canvas, slot);
        char help[96];
        snprintf(help, sizeof help, "Enter / A: load    S / X: save    %s / B: close",
                 *osd_savestate_key ? osd_savestate_key : "Esc");
        canvas.text(LEFT + 12, HEIGHT - 28, help, WHITE);
        drawn = true;
    }
    *pixels = picture, *width = WIDTH, *height = HEIGHT;
    return 1;
}
