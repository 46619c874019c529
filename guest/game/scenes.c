/* Runs a scene and shows what came out. */
#include "scenes.h"

#include "drawing.h"

struct scene_status scene_status;

static const struct {
    const char* name;
    u32 (*run)(void);
} scenes[] = {
    {"compute", scene_compute}, {"picture", scene_picture}, {"disc", scene_disc},
    {"cards", scene_cards},     {"sound", scene_sound},     {"movie", scene_movie},
};

int scene_count(void) { return sizeof scenes / sizeof *scenes; }

static void show(const char* name, const char* result, u32 checksum) {
    for (int i = 0; i < 2; i++) {
        draw_rectangle(DEPTHS - 1, 0, 0, SCREEN_WIDTH, SCREEN_HEIGHT, RGB(20, 30, 60));
        draw_text(80, 100, RGB(128, 128, 128), "SCENE %s", name);
        draw_text(80, 116, RGB(128, 120, 20), result, checksum);
        drawing_show();
    }
}

void scene_run(int number) {
    if (number < 0 || number >= scene_count()) return;
    show(scenes[number].name, "-", 0);
    const u32 checksum = scenes[number].run();
    scene_status.scene = (u32)number;
    scene_status.checksum = checksum;
    scene_status.finished++;
    printf("scene %s %08x\n", scenes[number].name, checksum);
    show(scenes[number].name, "%X", checksum);
    wait_frames(60);
}
