/* What both ports send, live, and their motors. A light gun's aim is marked where it points. */
#include "letters.h"
#include "pads.h"
#include "scenes.h"

#define PICTURES_TO_LEAVE 30 /* that START is held */

static const char* kind_name(int kind) {
    switch (kind) {
    case PAD_NONE: return "NOTHING";
    case PAD_DIGITAL: return "DIGITAL PAD";
    case PAD_ANALOG: return "ANALOG PAD";
    case PAD_GUN: return "LIGHT GUN";
    default: return "UNKNOWN";
    }
}

/* In the order of their bits. */
static const struct {
    const char* name;
    u8 x, y;
} buttons[16] = {{"SEL", 44, 24}, {"L3", 44, 36},  {"R3", 84, 36},  {"STA", 76, 24},
                 {"\5", 16, 16},  {"\10", 24, 24}, {"\6", 16, 32},  {"\7", 8, 24},
                 {"L2", 8, 0},    {"R2", 124, 0},  {"L1", 28, 0},   {"R1", 104, 0},
                 {"\4", 124, 16}, {"\2", 132, 24}, {"\1", 124, 32}, {"\3", 116, 24}};

static void draw_stick(int x, int y, int across, int down) {
    draw_rectangle(3, x + across / 8 - 2, y + down / 8 - 2, 5, 5, RGB(255, 220, 80));
    draw_rectangle(4, x, y, 33, 33, RGB(50, 60, 80));
}

static void draw_port(int port, int top) {
    const struct pad* pad = &pads[port];
    const u32 white = RGB(128, 128, 128), lit = RGB(128, 120, 20), dark = RGB(56, 60, 72);
    draw_text(16, top, white, "PORT %d: %s", port + 1, kind_name(pad->kind));
    draw_text(200, top, dark, "%X", pad->buttons);
    if (pad->kind == PAD_GUN) draw_text(168, top + 32, white, "AIM %d %d", pad->aim_x, pad->aim_y);
    for (int i = 0; i < 16 && pad->kind; i++)
        draw_text(16 + buttons[i].x, top + 18 + buttons[i].y, pad->buttons >> i & 1 ? lit : dark,
                  buttons[i].name);
    if (pad->kind == PAD_ANALOG) {
        draw_stick(176, top + 16, pad->left_x, pad->left_y);
        draw_stick(224, top + 16, pad->right_x, pad->right_y);
        draw_text(168, top + 54, dark, "L%d %d R%d %d", pad->left_x, pad->left_y, pad->right_x, pad->right_y);
    }
    draw_text(16, top + 64, dark, "MOTORS");
    draw_rectangle(3, 72, top + 64, 8 * pad->small_motor, 7, RGB(220, 90, 60));
    draw_rectangle(3, 88, top + 64, pad->large_motor / 2, 7, RGB(220, 140, 60));
    draw_rectangle(5, 8, top - 6, 304, 86, RGB(26, 32, 48));
}

/* The gun counts in clocks of 8 MHz from the line's start; the picture begins 608 clocks of 53.7 MHz after
 * it, at line 16. */
static void draw_aim(const struct pad* gun) {
    const int x = (gun->aim_x * 859 >> 10) - 76, y = gun->aim_y - 16;
    if (gun->aim_y < 16) return; /* off the screen */
    draw_rectangle(0, x - 8, y, 17, 1, RGB(255, 60, 60));
    draw_rectangle(0, x, y - 8, 1, 17, RGB(255, 60, 60));
}

u32 scene_input(void) {
    for (int held = 0; held < PICTURES_TO_LEAVE;) {
        for (int port = 0; port < 2; port++) {
            struct pad* pad = &pads[port];
            pad->small_motor = (pad->buttons & BUTTON_L2) != 0;
            pad->large_motor = pad->buttons & BUTTON_R2 ? 255
                               : pad->large_motor > 16  ? pad->large_motor - 16
                                                        : 0;
            draw_port(port, 34 + 94 * port);
            if (pad->kind == PAD_GUN) draw_aim(pad);
        }
        draw_rectangle(DEPTHS - 1, 0, 0, SCREEN_WIDTH, SCREEN_HEIGHT, RGB(12, 14, 24));
        scene_show("L2 R2 RUMBLE   HOLD START: BACK");
        held = (pads[0].buttons | pads[1].buttons) & BUTTON_START ? held + 1 : 0;
    }
    for (int port = 0; port < 2; port++) pads[port].small_motor = pads[port].large_motor = 0;
    return (u32)pads[0].kind << 8 | pads[1].kind;
}
