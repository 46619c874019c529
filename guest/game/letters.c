/* The BIOS has letters of 16 x 15 dots. Every second dot of them gives the small ones, which lie in VRAM from
 * the start; the large ones are put below them when a text first needs them. */
#include "letters.h"

#include "hardware.h"

#define PAGE_X 960
#define PALETTE_Y 500
#define LARGE_CELLS 208 /* 16 in a row, below four rows of small letters */
#define LINE_HEIGHT 18

static const struct texture letters = {PAGE_X / 64, PALETTE_Y << 6 | 640 / 16};

/* What stands for the characters below the space: the pad's signs and arrows. */
static const u16 signs[] = {0x817E, 0x819B, 0x81A0, 0x81A2, 0x81AA, 0x81AB, 0x81A9, 0x81A8};

static u32 shift_jis(int letter) {
    if (letter >= '0' && letter <= '9') return 0x824F + letter - '0';
    if (letter >= 'A' && letter <= 'Z') return 0x8260 + letter - 'A';
    if (letter >= 'a' && letter <= 'z') return 0x8281 + letter - 'a';
    if (letter > 0 && letter <= 8) return signs[letter - 1];
    switch (letter) {
    case '.': return 0x8144;
    case ',': return 0x8143;
    case ':': return 0x8146;
    case '!': return 0x8149;
    case '?': return 0x8148;
    case '/': return 0x815E;
    case '-': return 0x817C;
    case '+': return 0x817B;
    case '%': return 0x8193;
    case '(': return 0x8169;
    case ')': return 0x816A;
    default: return 0x8140;
    }
}

/* Rows of dots, the leftmost highest; none for a character that the BIOS lacks. */
static const u8* dots_of(u32 code) {
    const u8* glyph = Krom2RawAdd(code);
    return glyph == (const u8*)-1 ? Krom2RawAdd(0x8140) : glyph;
}

/* A row of dots as texels: 1 for the letter, 2 for the shadow of the row above it. */
static u32 texels_of(u32 dots, u32 above, int width) {
    u32 texels = 0;
    for (int x = 0; x < width; x++) {
        const u32 here = dots >> (15 - x) & 1, shadow = x && above >> (16 - x) & 1;
        texels |= (here ? 1u : shadow ? 2u : 0u) << 4 * x;
    }
    return texels;
}

/* These would fill up when their strokes are widened. */
static const struct {
    char letter;
    u8 rows[8];
} broad_letters[] = {{'M', {0x63, 0x77, 0x7F, 0x6B, 0x63, 0x63, 0x63, 0x00}},
                     {'W', {0x63, 0x63, 0x63, 0x6B, 0x7F, 0x77, 0x63, 0x00}},
                     {'m', {0x00, 0x00, 0x7E, 0x6B, 0x6B, 0x6B, 0x6B, 0x00}},
                     {'w', {0x00, 0x00, 0x6B, 0x6B, 0x6B, 0x6B, 0x7E, 0x00}}};

/* A dot where at least half of four are set. Strokes become two dots wide, or they would hardly be seen. */
static u32 halved(int letter, const u8* glyph, int row) {
    for (int i = 0; i < 4; i++)
        if (broad_letters[i].letter == letter) return (u32)broad_letters[i].rows[row] << 8;
    const u8* line = glyph + 4 * row;
    const u32 upper = (u32)line[0] << 8 | line[1], lower = row < 7 ? (u32)line[2] << 8 | line[3] : upper;
    u32 half = 0;
    for (int dot = 0; dot < 8; dot++) {
        const int shift = 14 - 2 * dot;
        const u32 dots = (upper >> shift & 3) + 4 * (lower >> shift & 3);
        half |= (u32)(dots != 0 && (dots & (dots - 1)) != 0) << (15 - dot);
    }
    return letter == '%' ? half : half | half >> 1;
}

void letters_load(void) {
    static const u16 colours[16] = {0, 0x7FFF, 0x8000};
    static u32 texels[8];
    for (int letter = 1; letter < 127; letter++) {
        const u8* glyph = dots_of(shift_jis(letter));
        for (int row = 0; row < 8; row++)
            texels[row] = texels_of(halved(letter, glyph, row), row ? halved(letter, glyph, row - 1) : 0, 8);
        GPU_dw(PAGE_X + letter % 32 * 2, letter / 32 * 8, 2, 8, texels);
    }
    GPU_dw(640, PALETTE_Y, 16, 1, colours);
}

/* Sprites take the texture page that was set last: this is drawn just before those that are there already. */
static void set_page(void) { draw_packet(0, 1)[0] = 0xE1000400 | letters.page; }

static void draw_letter(int x, int y, u32 colour, int letter) {
    u32* packet = draw_packet(0, 3);
    packet[0] = 0x74000000 | colour;
    packet[1] = PAIR(x, y);
    packet[2] = UV(letter % 32 * 8, letter / 32 * 8) | (u32)letters.palette << 16;
}

static char* number_text(char* end, u32 value, u32 base, int digits) {
    do {
        *--end = "0123456789ABCDEF"[value % base];
        value /= base;
    } while (--digits > 0 || value);
    return end;
}

void draw_text(int x, int y, u32 colour, const char* format, ...) {
    char digits[16];
    __builtin_va_list arguments;
    __builtin_va_start(arguments, format);
    for (; *format; format++) {
        const char* text = digits + 14;
        digits[14] = *format, digits[15] = 0;
        if (*format == '%') {
            const int two = format[1] == '0';
            digits[14] = 0;
            switch (*(format += two ? 3 : 1)) {
            case 'd': text = number_text(digits + 14, __builtin_va_arg(arguments, u32), 10, 1 + two); break;
            case 'X': text = number_text(digits + 14, __builtin_va_arg(arguments, u32), 16, 8); break;
            case 'c': digits[14] = (char)__builtin_va_arg(arguments, int); break;
            case 's': text = __builtin_va_arg(arguments, const char*); break;
            }
        }
        for (; *text; text++, x += 8)
            if (*text != ' ') draw_letter(x, y, colour, *text);
    }
    __builtin_va_end(arguments);
    set_page();
}

void draw_title(int x, int y, int size, u32 colour, const char* text) {
    for (; *text; text++, x += 8 * size) {
        const u32 u = (u32)*text % 32 * 8, v = (u32)*text / 32 * 8;
        u32* packet = draw_packet(0, 9);
        packet[0] = 0x2C000000 | colour;
        packet[1] = PAIR(x, y);
        packet[2] = UV(u, v) | (u32)letters.palette << 16;
        packet[3] = PAIR(x + 8 * size, y);
        packet[4] = UV(u + 8, v) | (u32)letters.page << 16;
        packet[5] = PAIR(x, y + 8 * size);
        packet[6] = UV(u, v + 8);
        packet[7] = PAIR(x + 8 * size, y + 8 * size);
        packet[8] = UV(u + 8, v + 8);
    }
}

/* Japanese */

/* The cell of a large letter, which is uploaded first when no text has used it yet. */
static int large_letter(u32 code) {
    static u16 known[LARGE_CELLS];
    static int next;
    for (int cell = 0; cell < LARGE_CELLS && known[cell]; cell++)
        if (known[cell] == code) return cell;
    static u32 texels[16][2];
    const u8* glyph = dots_of(code);
    u32 above = 0;
    for (int row = 0; row < 16; row++) {
        const u32 dots = row < 15 ? (u32)glyph[2 * row] << 8 | glyph[2 * row + 1] : 0;
        texels[row][0] = texels_of(dots, above, 8);
        texels[row][1] = texels_of(dots << 8, above << 8, 8) | (above & 0x100 && !(dots & 0x80) ? 2 : 0);
        above = dots;
    }
    const int cell = next;
    next = (next + 1) % LARGE_CELLS;
    known[cell] = (u16)code;
    GPU_dw(PAGE_X + cell % 16 * 4, 32 + cell / 16 * 16, 4, 16, texels);
    return cell;
}

static void draw_large(int x, int y, u32 colour, u32 code) {
    if (code == 0x8140) return;
    const int cell = large_letter(code);
    u32* packet = draw_packet(0, 3);
    packet[0] = 0x7C000000 | colour;
    packet[1] = PAIR(x, y);
    packet[2] = UV(cell % 16 * 16, 32 + cell / 16 * 16) | (u32)letters.palette << 16;
}

__attribute__((noinline)) int draw_message(const u8* text, int x, int y, u32 colour) {
    int column = x;
    while (*text && !(text[0] == 0xFF && text[1] == 0xFF)) {
        if (text[0] == 0xFE && text[1] == 0xFF) {
            column = x, y += LINE_HEIGHT, text += 2;
            continue;
        }
        const int two = *text >= 0x81 && (*text <= 0x9F || *text >= 0xE0) && text[1];
        draw_large(column, y, colour, two ? (u32)text[0] << 8 | text[1] : shift_jis(*text));
        column += 16;
        text += 1 + two;
    }
    set_page();
    return y + LINE_HEIGHT;
}

__attribute__((noinline)) void draw_label(const u16* codes, int count, int x, int y, u32 colour) {
    for (int i = 0; i < count; i++) draw_large(x + 16 * i, y, colour, codes[i]);
    set_page();
}
