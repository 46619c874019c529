/* How movies lie on the disc, for the tool that makes them and the games that show them: frames of 16 x 16
 * macroblocks, top to bottom and column by column, as run-level codes in the variable-length code of ISO/IEC
 * 11172-2. */
#ifndef MOVIE_FORMAT_H
#define MOVIE_FORMAT_H

/* Each sector begins with this; 2016 bytes of the frame follow. */
struct movie_sector {
    unsigned short mark, kind; /* 0x0160, 0x8001 */
    unsigned short sector, sectors;
    unsigned frame, bytes;
    unsigned short width, height;
    unsigned short words_of_codes, codes_mark, scale, version; /* the frame's own header again */
    unsigned unused;
};
#define MOVIE_SECTOR_BYTES 2016

/* The frame's own header: half of its codes' words, 0x3800, the quantiser's scale, 2. Then bits, high ones
 * first in each 16-bit word: 10 bits for a block's first value, a code and a sign for each other, 10 at the
 * end. */

struct movie_code {
    unsigned char run, level, bits;
    unsigned short code;
};
#define MOVIE_END_CODE 2, 2    /* value, bits */
#define MOVIE_ESCAPE_CODE 1, 6 /* then 6 bits of run and 10 of level */

/* Levels from 1 up for each run. */
#define MOVIE_CODES                                                                                          \
    {0, 1, 2, 3}, {0, 2, 4, 4}, {0, 3, 5, 5}, {0, 4, 7, 6}, {0, 5, 8, 0x26}, {0, 6, 8, 0x21},                \
        {0, 7, 10, 0xA}, {0, 8, 12, 0x1D}, {0, 9, 12, 0x18}, {0, 10, 12, 0x13}, {0, 11, 12, 0x10},           \
        {0, 12, 13, 0x1A}, {0, 13, 13, 0x19}, {0, 14, 13, 0x18}, {0, 15, 13, 0x17}, {0, 16, 14, 0x1F},       \
        {0, 17, 14, 0x1E}, {0, 18, 14, 0x1D}, {0, 19, 14, 0x1C}, {0, 20, 14, 0x1B}, {0, 21, 14, 0x1A},       \
        {0, 22, 14, 0x19}, {0, 23, 14, 0x18}, {0, 24, 14, 0x17}, {0, 25, 14, 0x16}, {0, 26, 14, 0x15},       \
        {0, 27, 14, 0x14}, {0, 28, 14, 0x13}, {0, 29, 14, 0x12}, {0, 30, 14, 0x11}, {0, 31, 14, 0x10},       \
        {0, 32, 15, 0x18}, {0, 33, 15, 0x17}, {0, 34, 15, 0x16}, {0, 35, 15, 0x15}, {0, 36, 15, 0x14},       \
        {0, 37, 15, 0x13}, {0, 38, 15, 0x12}, {0, 39, 15, 0x11}, {0, 40, 15, 0x10}, {1, 1, 3, 3},            \
        {1, 2, 6, 6}, {1, 3, 8, 0x25}, {1, 4, 10, 0xC}, {1, 5, 12, 0x1B}, {1, 6, 13, 0x16},                  \
        {1, 7, 13, 0x15}, {1, 8, 15, 0x1F}, {1, 9, 15, 0x1E}, {1, 10, 15, 0x1D}, {1, 11, 15, 0x1C},          \
        {1, 12, 15, 0x1B}, {1, 13, 15, 0x1A}, {1, 14, 15, 0x19}, {1, 15, 16, 0x13}, {1, 16, 16, 0x12},       \
        {1, 17, 16, 0x11}, {1, 18, 16, 0x10}, {2, 1, 4, 5}, {2, 2, 7, 4}, {2, 3, 10, 0xB}, {2, 4, 12, 0x14}, \
        {2, 5, 13, 0x14}, {3, 1, 5, 7}, {3, 2, 8, 0x24}, {3, 3, 12, 0x1C}, {3, 4, 13, 0x13}, {4, 1, 5, 6},   \
        {4, 2, 10, 0xF}, {4, 3, 12, 0x12}, {5, 1, 6, 7}, {5, 2, 10, 9}, {5, 3, 13, 0x12}, {6, 1, 6, 5},      \
        {6, 2, 12, 0x1E}, {6, 3, 16, 0x14}, {7, 1, 6, 4}, {7, 2, 12, 0x15}, {8, 1, 7, 7}, {8, 2, 12, 0x11},  \
        {9, 1, 7, 5}, {9, 2, 13, 0x11}, {10, 1, 8, 0x27}, {10, 2, 13, 0x10}, {11, 1, 8, 0x23},               \
        {11, 2, 16, 0x1A}, {12, 1, 8, 0x22}, {12, 2, 16, 0x19}, {13, 1, 8, 0x20}, {13, 2, 16, 0x18},         \
        {14, 1, 10, 0xE}, {14, 2, 16, 0x17}, {15, 1, 10, 0xD}, {15, 2, 16, 0x16}, {16, 1, 10, 8},            \
        {16, 2, 16, 0x15}, {17, 1, 12, 0x1F}, {18, 1, 12, 0x1A}, {19, 1, 12, 0x19}, {20, 1, 12, 0x17},       \
        {21, 1, 12, 0x16}, {22, 1, 13, 0x1F}, {23, 1, 13, 0x1E}, {24, 1, 13, 0x1D}, {25, 1, 13, 0x1C},       \
        {26, 1, 13, 0x1B}, {27, 1, 16, 0x1F}, {28, 1, 16, 0x1E}, {29, 1, 16, 0x1D}, {30, 1, 16, 0x1C}, {     \
        31, 1, 16, 0x1B                                                                                      \
    }

/* The quantisation table that goes with it, in the order of the codes. */
#define MOVIE_QUANTISATION                                                                                   \
    2, 16, 16, 19, 16, 19, 22, 22, 22, 22, 22, 22, 26, 24, 26, 27, 27, 27, 26, 26, 26, 26, 27, 27, 27, 29,   \
        29, 29, 34, 34, 34, 29, 29, 29, 27, 27, 29, 29, 32, 32, 34, 34, 37, 38, 37, 35, 35, 34, 35, 38, 38,  \
        40, 40, 40, 48, 48, 46, 46, 56, 56, 58, 69, 69, 83

/* The movie decoder's scale table: 65536 times the transform's cosines, a frequency a line. */
#define MOVIE_SCALE                                                                                          \
    23170, 23170, 23170, 23170, 23170, 23170, 23170, 23170, 32138, 27246, 18205, 6393, -6393, -18205,        \
        -27246, -32138, 30274, 12540, -12540, -30274, -30274, -12540, 12540, 30274, 27246, -6393, -32138,    \
        -18205, 18205, 32138, 6393, -27246, 23170, -23170, -23170, 23170, 23170, -23170, -23170, 23170,      \
        18205, -32138, 6393, 27246, -27246, -6393, 32138, -18205, 12540, -30274, 30274, -12540, -12540,      \
        30274, -30274, 12540, 6393, -18205, 27246, -32138, 32138, -27246, 18205, -6393

#endif
