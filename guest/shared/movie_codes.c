/* Reads the variable-length codes by two tables. One knows those of up to ten bits, sign included, by their
 * bits: nearly all that occur. In the other a code is found by its leading zeros and the five bits after its
 * first 1. */
#include "movie_codes.h"

#include "movie_format.h"

#define END_OF_BLOCK 0xFE00
#define ZEROS 12
#define ESCAPE 0xFF

struct entry {
    unsigned char run, level, bits; /* with the sign's; level 0 ends the block */
};

static struct entry table[ZEROS][32];

#define SHORT_BITS 10
static struct {
    unsigned short code; /* as the movie decoder wants it */
    unsigned short bits; /* 0 = a longer one */
} short_codes[1 << SHORT_BITS];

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

static unsigned decoded(const struct entry* entry, unsigned negative) {
    const unsigned level = negative ? 0x400u - entry->level : entry->level;
    return (unsigned)entry->run << 10 | (level & 0x3FF);
}

static void build_short_codes(void) {
    for (unsigned bits = 1; bits < 1 << SHORT_BITS; bits++) {
        int zeros = 0;
        while (!(bits >> (SHORT_BITS - 1 - zeros))) zeros++;
        const struct entry* entry = &table[zeros][bits << (32 - SHORT_BITS) << (zeros + 1) >> 27];
        if (!entry->bits || entry->bits > SHORT_BITS || entry->level == ESCAPE) continue;
        short_codes[bits].bits = entry->bits;
        short_codes[bits].code =
            (unsigned short)(entry->level ? decoded(entry, bits >> (SHORT_BITS - entry->bits) & 1)
                                          : END_OF_BLOCK);
    }
}

static void build_tables(void) {
    static const struct movie_code codes[] = {MOVIE_CODES};
    for (unsigned i = 0; i < sizeof codes / sizeof *codes; i++)
        fill(codes[i].code, codes[i].bits, codes[i].run, codes[i].level);
    const int end[] = {MOVIE_END_CODE}, escape[] = {MOVIE_ESCAPE_CODE};
    fill((unsigned)end[0], end[1], 0, 0);
    fill((unsigned)escape[0], escape[1], 0, ESCAPE);
    build_short_codes();
}

struct bits {
    const unsigned short *next, *end;
    unsigned window; /* the next bits, the first one highest */
    int held;        /* more than 16 of them */
};

static inline void skip(struct bits* bits, int count) {
    bits->window <<= count;
    bits->held -= count;
    while (bits->held <= 16) {
        const unsigned half = bits->next < bits->end ? *bits->next : 0;
        bits->next++;
        bits->window |= half << (16 - bits->held);
        bits->held += 16;
    }
}

static inline unsigned take(struct bits* bits, int count) {
    const unsigned value = bits->window >> (32 - count);
    skip(bits, count);
    return value;
}

static unsigned long_code(struct bits* bits) {
    int zeros = 0;
    while (zeros < ZEROS - 1 && !(bits->window << zeros >> 31)) zeros++;
    const struct entry* entry = &table[zeros][bits->window << (zeros + 1) >> 27];
    if (!entry->bits) return END_OF_BLOCK;
    const unsigned word = take(bits, entry->bits);
    if (entry->level == ESCAPE) return take(bits, 16);
    return entry->level ? decoded(entry, word & 1) : END_OF_BLOCK;
}

int movie_unpack(const unsigned short* frame, int frame_halves, int blocks, unsigned short* codes, int room) {
    if (frame_halves < 6 || frame[1] != 0x3800 || frame[3] != 2) return 0;
    if (!table[0][0].bits) build_tables();
    struct bits bits = {frame + 6, frame + frame_halves, (unsigned)frame[4] << 16 | frame[5], 32};
    const unsigned scale = frame[2] << 10;
    unsigned short *code = codes, *const end = codes + room;
    for (; blocks > 0; blocks--) {
        if (end - code < 66) return 0;
        *code++ = (unsigned short)(scale | take(&bits, 10));
        for (int values = 0; values < 64; values++) {
            const unsigned first = bits.window >> (32 - SHORT_BITS);
            if (short_codes[first].bits) {
                *code = short_codes[first].code;
                skip(&bits, short_codes[first].bits);
            } else {
                *code = (unsigned short)long_code(&bits);
            }
            if (*code++ == END_OF_BLOCK) break;
        }
    }
    for (; (code - codes) % 64; code++) {
        if (code == end) return 0;
        *code = END_OF_BLOCK;
    }
    return (int)(code - codes);
}
