#include "records.h"

#include "memory_card.h"

#define SAVE_NAME "bu00:BEPDM-00001RACE"
#define FRAME                                                                                                \
    128 /* bytes; the first one says what the card's manager shows, the second one is its picture            \
         */

struct save {
    char mark[2];
    u8 icon, blocks;
    char title[64]; /* Shift_JIS */
    u8 unused[28];
    u16 colours[16];
    u8 picture[FRAME];
    struct records records;
    u32 checksum;
    u8 rest[FRAME - sizeof(struct records) - 4];
};
_Static_assert(sizeof(struct save) == 3 * FRAME, "whole frames");

struct records records;

static u32 checksum_of(const struct records* kept) {
    u32 sum = 2166136261u;
    for (u32 i = 0; i < sizeof *kept; i++) sum = (sum ^ ((const u8*)kept)[i]) * 16777619u;
    return sum;
}

static int read_save(struct save* save) {
    const int file = open(SAVE_NAME, OPEN_READ);
    if (file < 0) return 0;
    const int whole = read(file, save, sizeof *save) == sizeof *save;
    close(file);
    return whole && save->checksum == checksum_of(&save->records);
}

enum card_state records_load(void) {
    static struct save save;
    if (!greet_card()) return CARD_MISSING;
    if (read_save(&save)) records = save.records;
    StopCARD2();
    return CARD_READY;
}

/* A small car, sixteen dots square. */
static void draw_icon(struct save* save) {
    static const u16 colours[16] = {0x3DEF, 0x1095, 0x7FFF, 0x2108, 0x6B10};
    static const char rows[16][17] = {
        "................", "................", "................", "................",
        ".....######.....", "....#44##44#....", "...#444##444#...", "..############..",
        ".##############.", ".#2##########2#.", ".##############.", "..333......333..",
        "..333......333..", "................", "................", "................"};
    memcpy(save->colours, colours, sizeof colours);
    for (int i = 0; i < 256; i++) {
        const char dot = rows[i / 16][i % 16];
        const int colour = dot == '.' ? 0 : dot == '#' ? 1 : dot - '0';
        save->picture[i / 2] |= (u8)(colour << i % 2 * 4);
    }
}

enum card_state records_save(void) {
    static struct save save;
    static const char title[] =
        "\x82\x6F\x82\x8E\x82\x84\x82\x8C\x82\x85\x81\x40\x82\x63\x82\x81\x82\x93\x82\x88"
        "\x82\x8D\x82\x89\x82\x92\x82\x85"; /* Pindle Dashmire, in wide letters */
    if (!greet_card()) return CARD_MISSING;
    memset(&save, 0, sizeof save);
    memcpy(save.mark, "SC\x11\x01", 4);
    memcpy(save.title, title, sizeof title);
    draw_icon(&save);
    records.saves++;
    save.records = records;
    save.checksum = checksum_of(&records);
    int file = open(SAVE_NAME, OPEN_WRITE);
    if (file < 0) {
        close(open(SAVE_NAME, OPEN_CREATE | OPEN_BLOCKS(1)));
        file = open(SAVE_NAME, OPEN_WRITE);
    }
    const int written = file >= 0 && write(file, &save, sizeof save) == sizeof save;
    if (file >= 0) close(file);
    StopCARD2();
    return written ? CARD_READY : CARD_REFUSED;
}
