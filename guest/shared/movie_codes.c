/* Reads the variable-length codes by a table: a code is known by its leading zeros and the five bits after
 * its first 1. */
#include "movie_codes.h"

#include "movie_format.h"

#define END_OF_BLOCK 0xFE00
#define ZEROS 12
#define ESCAPE 0xFF

struct entry {
    unsigned char run, level, bits; /* with the sign's; level 0 ends the block */
};

static struct entry table[ZEROS][32];

static void fill(unsigned code, int bits, int run, int level) {
    int after = bits - 1; /* bits behind the first 1 */
    while (!(code >> after & 1)) after--;
    const unsigned tail = code - (1u << after);
    for (unsigned rest = 0; rest < 1u << (5 - after); rest++) {
        struct entry* entry = &table[bits - 1 - after][tail << (5 - after) | rest];
        entry->run = (unsigned char)run;
        entry->level = (unsigned char)level;
        entry->bits = (unsigned char)(bits + (level && level != ESCAPE));
    }
}

static void build_table(void) {
    static const struct movie_code codes[] = {MOVIE_CODES};
    for (unsigned i = 0; i < sizeof codes / sizeof *codes; i++)
        fill(codes[i].code, codes[i].bits, codes[i].run, codes[i].level);
    const int end[] = {MOVIE_END_CODE}, escape[] = {MOVIE_ESCAPE_CODE};
    fill((unsigned)end[0], end[1], 0, 0);
    fill((unsigned)escape[0], escape[1], 0, ESCAPE);
}

struct bits {
    const unsigned short *next, *end;
    unsigned window; /* the next bits, the first one highest */
    int held;
};

static void refill(struct bits* bits) {
    while (bits->held <= 16) {
        const unsigned half = bits->next < bits->end ? *bits->next : 0;
        bits->next++;
        bits->window |= half << (16 - bits->held);
        bits->held += 16;
    }
}

static unsigned take(struct bits* bits, int count) {
    const unsigned value = bits->window >> (32 - count);
    bits->window <<= count;
    bits->held -= count;
    refill(bits);
    return value;
}

/* The next code of a block as the movie decoder wants it. */
static unsigned next_code(struct bits* bits) {
    int zeros = 0;
    while (zeros < ZEROS - 1 && !(bits->window << zeros >> 31)) zeros++;
    const struct entry* entry = &table[zeros][bits->window << (zeros + 1) >> 27];
    if (!entry->bits) return END_OF_BLOCK;
    const unsigned word = take(bits, entry->bits);
    if (entry->level == ESCAPE) return take(bits, 16);
    if (!entry->level) return END_OF_BLOCK;
    const unsigned level = word & 1 ? 0x400u - entry->level : entry->level;
    return (unsigned)entry->run << 10 | (level & 0x3FF);
}

int movie_unpack(const unsigned short* frame, int frame_halves, int blocks, unsigned short* codes, int room) {
    struct bits bits = {frame + 4, frame + frame_halves, 0, 0};
    const unsigned scale = frame[2];
    int count = 0;
    if (frame_halves < 4 || frame[1] != 0x3800 || frame[3] != 2) return 0;
    if (!table[0][0].bits) build_table();
    refill(&bits);
    while (blocks-- > 0) {
        if (count + 66 > room) return 0;
        codes[count++] = (unsigned short)(scale << 10 | take(&bits, 10));
        for (int values = 0; values < 64; values++)
            if ((codes[count++] = (unsigned short)next_code(&bits)) == END_OF_BLOCK) break;
    }
    while (count % 64) {
        if (count >= room) return 0;
        codes[count++] = END_OF_BLOCK;
    }
    return count;
}
