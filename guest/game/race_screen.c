#include "race_screen.h"

#include "course.h"
#include "letters.h"
#include "loading.h"
#include "menu.h"
#include "music.h"
#include "pads.h"
#include "race.h"
#include "records.h"
#include "scenes.h"
#include "sound.h"

#define DEMO_STEPS (25 * STEPS_A_SECOND)
#define MUSIC_TRACK 2

const char* const course_names[COURSES] = {"COAST", "HILLS"};

static const u32 white = RGB(128, 128, 128), yellow = RGB(128, 120, 20);

static void load(int course) {
    loading_show(course_names[course], 0, 1);
    race_load(course);
    loading_show(course_names[course], 1, 1);
}

static void step(u32 buttons) {
    race_step(buttons);
    if (race.steps % 60 == 0) printf("step %d race %08x\n", (int)race.steps, race_checksum());
}

static void show(void) {
    draw_on_panel(1);
    race_draw_panel();
    draw_on_panel(0);
    race_draw();
    drawing_show();
}

static void draw_centred(int y, int size, u32 colour, const char* text) {
    draw_title(SCREEN_WIDTH / 2 - 4 * size * strlen(text), y, size, colour, text);
}

static void draw_countdown(void) {
    static const char* const numbers[] = {"3", "2", "1", "GO!"};
    if (race.state == RACE_GRID) {
        draw_help("\1 GAS  \3 BRAKE  \7\10 STEER  START PAUSE");
        draw_centred(60, 5, yellow, numbers[(race.state_steps + STEPS_A_SECOND / 2) / STEPS_A_SECOND % 4]);
    } else if (race.state == RACE_DRIVING && race.state_steps < STEPS_A_SECOND) {
        draw_centred(60, 5, RGB(40, 128, 40), numbers[3]);
    }
}

/* What the player chooses while everything stands still. */
enum choice { GO_ON, AGAIN, LEAVE };

static enum choice pause(void) {
    static const char* const names[] = {"CONTINUE", "START AGAIN", "TITLE SCREEN"};
    int chosen = GO_ON;
    sound_engine_off();
    music_pause(1);
    player_rumble(0, 0);
    do {
        for (int i = 0; i < 3; i++) draw_text(112, 100 + 16 * i, i == chosen ? yellow : white, names[i]);
        draw_centred(70, 2, white, "PAUSE");
        draw_help("\5\6 CHOOSE   \1 TAKE");
        draw_glass(1, 88, 62, 144, 90, RGB(0, 0, 20));
        show();
        pads_read();
        if (player.pressed & BUTTON_UP) chosen = (chosen + 2) % 3;
        if (player.pressed & BUTTON_DOWN) chosen = (chosen + 1) % 3;
        if (player.pressed & (BUTTON_START | BUTTON_CIRCLE)) chosen = GO_ON;
    } while (!(player.pressed & (BUTTON_CROSS | BUTTON_START | BUTTON_CIRCLE)));
    music_pause(0);
    return (enum choice)chosen;
}

/* Result */

struct result {
    int new_lap, new_race;
    const char* card;
};

static int beats(u32* best, int steps) {
    if (*best && *best <= (u32)steps) return 0;
    *best = (u32)steps;
    return 1;
}

static void keep_records(struct result* result) {
    static const char* const states[] = {"RECORDS SAVED", "NO MEMORY CARD", "CARD IS FULL"};
    result->new_lap = beats(&records.best_lap[race.course], race.best_lap);
    result->new_race = beats(&records.best_race[race.course], race.time);
    if (result->new_lap || result->new_race) result->card = states[records_save()];
    printf("result place %d time %d best lap %d\n", race.position, race.time, race.best_lap);
}

static void draw_result(const struct result* result) {
    static const char* const places[CARS] = {"1ST - YOU WIN!", "2ND PLACE", "3RD PLACE", "4TH PLACE"};
    draw_centred(50, 2, yellow, places[race.position - 1]);
    draw_text(64, 84, white, "TIME");
    race_draw_time(128, 84, white, race.time);
    if (result->new_race) draw_text(192, 84, white, "RECORD");
    draw_text(64, 98, white, "LAP");
    race_draw_time(128, 98, white, race.best_lap);
    if (result->new_lap) draw_text(192, 98, white, "RECORD");
    draw_text(64, 116, yellow, "BEST");
    race_draw_time(128, 116, yellow, (int)records.best_race[race.course]);
    if (result->card) draw_text(64, 132, RGB(80, 90, 100), result->card);
    draw_help("\1 RACE AGAIN   \2 TITLE SCREEN");
    draw_glass(1, 40, 40, 240, 108, RGB(0, 0, 20));
}

/* The cars roll on while the result stands in front of them. */
static enum choice show_result(void) {
    struct result result = {0, 0, 0};
    music_stop();
    sound_engine_off();
    player_rumble(0, 0);
    keep_records(&result);
    do {
        step(0);
        sound_engine_off();
        draw_result(&result);
        race_draw();
        drawing_show();
        pads_read();
    } while (!(player.pressed & (BUTTON_CROSS | BUTTON_START | BUTTON_CIRCLE)));
    return player.pressed & BUTTON_CIRCLE ? LEAVE : AGAIN;
}

/* Until the line is crossed for the last time, or the player has had enough. */
static enum choice drive(void) {
    race_start(RACE_GRID);
    music_start(MUSIC_TRACK, MUSIC_BEHIND);
    while (race.state != RACE_FINISHED) {
        pads_read();
        if (player.pressed & BUTTON_START || player.unplugged) {
            const enum choice choice = pause();
            if (choice != GO_ON) return choice;
        }
        step(player.buttons);
        draw_countdown();
        show();
        music_keep();
    }
    return show_result();
}

void race_play(int course) {
    load(course);
    game_screen = SCREEN_RACE;
    while (drive() != LEAVE) music_stop();
    music_stop();
    sound_engine_off();
    game_screen = SCREEN_MENU;
}

void race_demo(void) {
    for (int course = 0;; course = (course + 1) % COURSES) {
        load(course);
        game_screen = SCREEN_RACE;
        race_start(RACE_DEMO);
        while (race.steps < DEMO_STEPS) {
            pads_read();
            if (scenes_serve_request() || player.pressed) {
                sound_engine_off();
                game_screen = SCREEN_MENU;
                return;
            }
            step(0);
            if (race.steps & 16) draw_text(116, 60, yellow, "PRESS START");
            show();
        }
    }
}
