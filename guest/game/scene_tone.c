/* A steady tone of 1000 Hz, by which the way to the loudspeaker can be measured. */
#include "course.h"
#include "letters.h"
#include "scenes.h"
#include "sound.h"

static void draw_wave(u32 time) {
    for (int x = 8; x < 312; x += 4) {
        const int y = 120 + sine(x * 40 + (int)time * 64) * 60 / 4096;
        draw_rectangle(10, x, y, 4, 4, RGB(90, 240, 140));
    }
    for (int line = 40; line <= 200; line += 20)
        draw_rectangle(20, 0, line, SCREEN_WIDTH, 1, RGB(26, 60, 44));
    draw_rectangle(DEPTHS - 1, 0, 0, SCREEN_WIDTH, SCREEN_HEIGHT, RGB(6, 22, 16));
    draw_text(112, 204, RGB(128, 128, 128), "1000 HERTZ");
}

u32 scene_tone(void) {
    u32 time = 0;
    sound_engine_off();
    sound_tone(1);
    do {
        draw_wave(time++);
    } while (scene_show(HELP_LEAVE));
    sound_tone(0);
    return 1000;
}
