/* Saves to the first memory card, reads it back and counts on from what the last run left there. */
#include "scenes.h"

#include "memory_card.h"

#define SAVE_NAME "bu00:BEPDM-00001RACE"

struct save { /* one frame of icon and title, then the game's own */
    char mark[2];
    u8 icon, blocks;
    char title[124];
    u32 runs, checksum;
    u8 unused[120];
};

static u32 checksum_of(const struct save* save) { return checksum_add(CHECKSUM_START, save->runs); }

u32 scene_cards(void) {
    static struct save save;
    greet_card();
    int file = open(SAVE_NAME, OPEN_READ);
    const int known = file >= 0 && read(file, &save, sizeof save) == sizeof save;
    if (file >= 0) close(file);
    if (known && save.checksum != checksum_of(&save)) return 0xBAD;
    if (!known) {
        memset(&save, 0, sizeof save);
        memcpy(save.mark, "SC\x11\x01", 4);
        close(open(SAVE_NAME, OPEN_CREATE | OPEN_BLOCKS(1)));
    }
    save.runs++;
    save.checksum = checksum_of(&save);
    file = open(SAVE_NAME, OPEN_WRITE);
    const int written = file >= 0 && write(file, &save, sizeof save) == sizeof save;
    if (file >= 0) close(file);
    return written ? save.runs : 0xBAD;
}
