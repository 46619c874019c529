/* Textures with holes, half-transparent ones by each of the four rules, and drawing that respects the mask
 * bit of the pixels that are there. */
#include "course.h"
#include "letters.h"
#include "menu.h"
#include "scenes.h"
#include "textures.h"

enum {
    HALF_TRANSPARENT = 0x02000000,
    MASK_OFF = 0xE6000000,
    MASK_SET = 0xE6000001,
    MASK_RESPECT = 0xE6000002
};

/* The panes lie over the same backdrop; the rule decides how they mix with it. */
static void draw_windows(u32 time) {
    static const char* const rules[4] = {"HALF", "ADD", "SUBTRACT", "QUARTER"};
    for (int rule = 0; rule < 4; rule++) {
        const struct texture mixed = texture_mixed(window, rule);
        const int x = 12 + 76 * rule, y = 40 + (sine((int)time * 24 + rule * 700) >> 10);
        draw_text(x, 112, RGB(128, 128, 128), rules[rule]);
        draw_picture(20, x, y, 64, 64, &mixed, (struct piece){0, 0, 64, 64})[0] |= HALF_TRANSPARENT;
    }
}

/* Depths run from far to near: the tree marks its pixels, the bars then leave them alone. */
static void draw_masked(u32 time) {
    draw_packet(40, 1)[0] = MASK_SET;
    draw_picture(39, 40, 132, 80, 80, &tree, (struct piece){0, 0, 63, 63});
    draw_packet(38, 1)[0] = MASK_RESPECT;
    for (int bar = 0; bar < 7; bar++)
        draw_rectangle(37, 24, 134 + (int)(bar * 16 + time / 2) % 76, 112, 6, RGB(240, 200, 60));
    draw_packet(36, 1)[0] = MASK_OFF;
    draw_picture(30, 176, 132, 128, 80, &sign, (struct piece){0, 0, 64, 64});
}

u32 scene_textures(void) {
    u32 time = 0;
    do {
        draw_windows(time);
        draw_masked(time);
        draw_backdrop();
        time++;
    } while (scene_show(HELP_LEAVE));
    return time > 0;
}
