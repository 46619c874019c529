/* Drawn texel by texel with a few rules each. */
#include "textures.h"

#include "course.h"

#define SEE_THROUGH 0x8000 /* bit 15 of a texel: takes part in half-transparent drawing */

struct texture asphalt, tree, sign, window;

static u8 texels[64][64];
static u32 random_number = 99;
static u32 next_random(void) { return random_number = random_number * 1103515245 + 12345; }

static void make_asphalt(void) {
    static const u16 greys[16] = {0x294A, 0x294A, 0x2D6B, 0x318C, 0x6739};
    for (int v = 0; v < 64; v++)
        for (int u = 0; u < 64; u++)
            texels[v][u] = (u8)(u >= 31 && u < 33 && v < 32 ? 4 : next_random() >> 30);
    asphalt = texture_load(0, texels[0], 64, greys);
}

/* Three cones of needles, each row a little ragged, darker toward the right. */
static void make_tree(void) {
    static const u16 colours[16] = {0, 0x0D43, 0x1184, 0x15E6, 0x1A48, 0x0CA7, 0x1109};
    memset(texels, 0, sizeof texels);
    for (int v = 0; v < 64; v++) {
        const int tier = v < 22   ? v
                         : v < 38 ? v - 10
                                  : v - 20,
                  half = 3 + tier * 2 / 3 + (int)(next_random() >> 30);
        for (int u = 0; u < 64; u++) {
            const int x = u - 32;
            if (v >= 56 && x >= -3 && x < 3)
                texels[v][u] = x < 0 ? 6 : 5;
            else if (v < 56 && x >= -half && x < half)
                texels[v][u] =
                    (u8)(x > half / 3 ? 1 + (next_random() >> 31) : 2 + (next_random() >> 30) * 2 / 3);
        }
    }
    tree = texture_load(1, texels[0], 64, colours);
}

static void write_letter(int left, int top, u32 code, u8 colour) {
    const u8* glyph = Krom2RawAdd(code);
    for (int row = 0; row < 15; row++)
        for (int dot = 0; dot < 16; dot++)
            if (glyph[2 * row + dot / 8] << dot % 8 & 0x80) texels[top + row][left + dot] = colour;
}

/* Hangs over the line: GOAL, chequers, and "start" in Japanese. */
static void make_sign(void) {
    static const u16 colours[16] = {0, 0x5101, 0x7FFF, 0x0421, 0x03DF};
    static const u16 japanese[4] = {0x8358, 0x835E, 0x815B, 0x8367};
    for (int v = 0; v < 64; v++)
        for (int u = 0; u < 64; u++) texels[v][u] = v >= 24 && v < 40 ? (u / 8 + v / 8) % 2 ? 2 : 3 : 1;
    for (int i = 0; i < 4; i++) {
        write_letter(16 * i, 45, japanese[i], 2);
        write_letter(16 * i, 5, 0x8260 + "GOAL"[i] - 'A', 4);
    }
    sign = texture_load(2, texels[0], 64, colours);
}

static void make_window(void) {
    static const u16 colours[16] = {
        0, 0x1948, 0x2A2F, SEE_THROUGH | 0x6A08, SEE_THROUGH | 0x7F10, SEE_THROUGH | 0x299F};
    for (int v = 0; v < 64; v++)
        for (int u = 0; u < 64; u++) {
            const int frame = u % 30 < 4 || v % 30 < 4;
            texels[v][u] = (u8)(frame ? 1 + (u % 30 == 0 || v % 30 == 0) : 3 + (u + v) / 9 % 3);
        }
    window = texture_load(3, texels[0], 64, colours);
}

void textures_make(void) {
    make_asphalt();
    make_tree();
    make_sign();
    make_window();
}
