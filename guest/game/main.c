/* The sample game: a race that plays itself until somebody takes the wheel. Select with a direction or a
 * button starts a test scene instead. */
#include "course.h"
#include "drawing.h"
#include "race.h"
#include "scenes.h"
#include "sound.h"

void race_view_start(void);

static u8 pads[2][34];

static u32 pressed_buttons(void) { return pads[0][0] ? 0 : ~(pads[0][2] | (u32)pads[0][3] << 8) & 0xFFFF; }

static void start_pads(void) {
    InitPAD2(pads[0], sizeof pads[0], pads[1], sizeof pads[1]);
    pads[0][0] = pads[1][0] = 0xFF;
    StartPAD2();
    ChangeClearPAD(0);
}

/* The pad's other buttons, in the order of their bits, name the scenes. */
static int wanted_scene(u32 buttons) {
    static const u16 names[] = {PAD_UP,       PAD_RIGHT,  PAD_DOWN,  PAD_LEFT,
                                PAD_TRIANGLE, PAD_CIRCLE, PAD_CROSS, PAD_SQUARE};
    if (scene_status.request) {
        const int number = (int)scene_status.request - 1;
        scene_status.request = 0;
        return number;
    }
    for (u32 i = 0; i < sizeof names / sizeof *names; i++)
        if (buttons & PAD_SELECT && buttons & names[i]) return (int)i;
    return -1;
}

int main(void) {
    printf("Pindle Dashmire sample game\n");
    start_pads();
    drawing_start();
    sound_start();
    course_build();
    race_view_start();
    race_start();
    for (;;) {
        const u32 buttons = pressed_buttons();
        const int scene = wanted_scene(buttons);
        if (scene >= 0) {
            scene_run(scene);
            continue;
        }
        race_step(buttons);
        race_draw();
        drawing_show();
        if (race.steps % 60 == 0) printf("step %d race %08x\n", (int)race.steps, race_checksum());
    }
}
