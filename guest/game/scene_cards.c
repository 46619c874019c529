/* Shows the first memory card: its files, and the best times, which are written back once and read again. */
#include "letters.h"
#include "race.h"
#include "race_screen.h"
#include "records.h"
#include "scenes.h"

#define FILES_SHOWN 6

static struct search_entry files[FILES_SHOWN];
static int file_count, free_blocks;
static enum card_state state;

static void list_files(void) {
    struct search_entry entry;
    file_count = 0, free_blocks = 15;
    StartCARD2();
    for (struct search_entry* found = firstfile2("bu00:*", &entry); found; found = nextfile(&entry)) {
        free_blocks -= (int)(entry.size + 8191) / 8192;
        if (file_count < FILES_SHOWN) files[file_count++] = entry;
    }
    StopCARD2();
}

static void draw_card(void) {
    const u32 white = RGB(128, 128, 128), yellow = RGB(128, 118, 60);
    draw_text(40, 36, yellow, "BEST TIMES    LAP      RACE");
    for (int course = 0; course < COURSES; course++) {
        draw_text(40, 52 + 14 * course, white, course_names[course]);
        race_draw_time(144, 52 + 14 * course, white, (int)records.best_lap[course]);
        race_draw_time(224, 52 + 14 * course, white, (int)records.best_race[course]);
    }
    if (state == CARD_READY) {
        draw_text(40, 100, yellow, "CARD 1: %d BLOCKS FREE", free_blocks);
        for (int i = 0; i < file_count; i++) draw_text(40, 116 + 14 * i, white, files[i].name);
    } else {
        draw_text(40, 100, yellow, state == CARD_MISSING ? "CARD 1 IS NOT THERE" : "CARD 1 IS FULL");
    }
    draw_rectangle(DEPTHS - 2, 24, 26, 272, 184, RGB(34, 44, 70));
    draw_rectangle(DEPTHS - 1, 0, 0, SCREEN_WIDTH, SCREEN_HEIGHT, RGB(18, 24, 42));
}

u32 scene_cards(void) {
    state = records_load();
    if (state == CARD_READY) state = records_save();
    const u32 saves = records.saves;
    if (state == CARD_READY) state = records_load();
    if (state == CARD_READY) list_files();
    scene_hold(30 * 60, draw_card);
    return state == CARD_READY && records.saves == saves ? saves : 0xBAD;
}
