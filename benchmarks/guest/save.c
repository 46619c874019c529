/* Saves a block to the first memory card every two seconds and does nothing in between. */
#include "memory_card.h"

#define NAME "bu00:BENCHMARK"
#define BLOCK_BYTES 8192

static u32 block[BLOCK_BYTES / 4];

int main(void) {
    const int vblank = OpenEvent(0xF2000003, 2, EVENT_MARK, 0);
    EnableEvent(vblank);
    greet_card();
    close(open(NAME, OPEN_CREATE | OPEN_BLOCKS(1)));
    for (;;) {
        for (int frame = 0; frame < 120; frame++) WaitEvent(vblank);
        const int file = open(NAME, OPEN_WRITE);
        if (write(file, block, sizeof block) != sizeof block) printf("failed\n");
        close(file);
    }
}
