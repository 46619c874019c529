/* Japanese characters, 16 x 15 pixels in 30 bytes each, in Shift-JIS order without the codes that have none.
 */
#include "rom.h"

enum { GLYPH_BYTES = 30 };

extern const u8 glyphs[];

static const struct {
    u16 first, last;
} ranges[] = {
    {0x8140, 0x817E}, {0x8180, 0x81AC}, {0x81B8, 0x81BF}, {0x81C8, 0x81CE}, {0x81DA, 0x81E8},
    {0x81F0, 0x81F7}, {0x81FC, 0x81FC}, {0x824F, 0x8258}, {0x8260, 0x8279}, {0x8281, 0x829A},
    {0x829F, 0x82F1}, {0x8340, 0x837E}, {0x8380, 0x8396}, {0x839F, 0x83B6}, {0x83BF, 0x83D6},
    {0x8440, 0x8460}, {0x8470, 0x847E}, {0x8480, 0x8491}, {0x849F, 0x84BE}, {0x889F, 0x88FC},
};
enum { RANGES = sizeof ranges / sizeof *ranges, FIRST_FULL_ROW = 0x8940, LAST_KANJI = 0x9872 };

/* Where a character's glyph starts in the table, -1 when it has none. */
int Krom2Offset(u32 code) {
    int index = 0;
    for (int i = 0; i < RANGES; i++) {
        if (code >= ranges[i].first && code <= ranges[i].last)
            return (index + code - ranges[i].first) * GLYPH_BYTES;
        index += ranges[i].last - ranges[i].first + 1;
    }
    u32 row = (code >> 8) - (FIRST_FULL_ROW >> 8), column = (code & 0xFF) - 0x40;
    if (code < FIRST_FULL_ROW || code > LAST_KANJI || column == 0x3F || column > 0xBC) return -1;
    return (index + row * 188 + column - (column > 0x3F)) * GLYPH_BYTES;
}

const u8* Krom2RawAdd(u32 code) {
    int offset = Krom2Offset(code);
    return offset < 0 ? (const u8*)-1 : glyphs + offset;
}
