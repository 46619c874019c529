/* Saves the same file over and over through the BIOS, each time with the next number in every word; before
 * that, says what it found from the last run. */
#include "memory_card.h"

#define NAME "bu00:GENERATION"
#define FRAMES 64 /* of 128 bytes */
#define FRAME_WORDS 32
#define TORN 0x7FFFFFFFu

static u32 file[FRAMES * FRAME_WORDS];

/* A frame that was never written is all ones. The last save may have come to any frame: that one and those
 * behind it hold the number before. */
static u32 last_generation(void) {
    const int fd = open(NAME, OPEN_READ);
    if (fd < 0) return 0;
    const int bytes = read(fd, file, sizeof file);
    close(fd);
    for (int i = 0; i < FRAMES * FRAME_WORDS; i++) {
        if (file[i] != file[i & ~(FRAME_WORDS - 1)]) return TORN;
        if (file[0] + 1 - (file[i] + 1) > 1) return TORN;
    }
    return bytes == sizeof file ? file[0] + 1 : TORN;
}

int main(void) {
    greet_card();
    const u32 found = last_generation();
    printf("found %d\n", (int)found);
    if (!found) close(open(NAME, OPEN_CREATE | OPEN_BLOCKS(1)));
    printf("saving\n");
    /* The save that was cut off is done again first, so that a file never holds three of them. */
    for (u32 generation = found ? found - 1 : 0;; generation++) {
        for (int i = 0; i < FRAMES * FRAME_WORDS; i++) file[i] = generation;
        const int fd = open(NAME, OPEN_WRITE);
        if (write(fd, file, sizeof file) != sizeof file) printf("failed\n");
        close(fd);
        printf("saved %d\n", (int)generation);
    }
}
