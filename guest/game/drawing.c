/* Builds the display lists and owns VRAM: two screens at the left, textures from x = 640, the letters at x =
 * 960. */
#include "drawing.h"

#include "hardware.h"

#define LIST_WORDS 12000
#define END_OF_LIST 0x00FFFFFFu

static struct frame {
    u32 table[DEPTHS];
    u32 words[LIST_WORDS];
} frames[2];

static struct frame* frame;
static int used;
static volatile u32 vblanks;
static struct texture letters;

static void count_vblank(void) { vblanks++; }
u32 frames_since_start(void) { return vblanks; }

void wait_frames(int count) {
    const u32 until = vblanks + count;
    while ((s32)(until - vblanks) > 0) {
    }
}

static u32 guest_link(const void* packet) { return (u32)packet & 0xFFFFFF; }

/* DMA channel 6 links each entry to the one before it, so that the list starts at the far end. */
static void clear_table(void) {
    DPCR |= 0x08000000;
    DMA_ADDRESS(6) = guest_link(&frame->table[DEPTHS - 1]);
    DMA_BLOCKS(6) = DEPTHS;
    DMA_CONTROL(6) = 0x11000002;
    while (DMA_CONTROL(6) & DMA_BUSY) {
    }
}

static void begin_frame(void) {
    frame = frame == &frames[0] ? &frames[1] : &frames[0];
    used = 0;
    clear_table();
}

u32* draw_packet(int depth, int words) {
    static u32 spare[16];
    if (used + words + 1 > LIST_WORDS) return spare;
    if (depth < 0) depth = 0;
    if (depth >= DEPTHS) depth = DEPTHS - 1;
    u32* packet = &frame->words[used];
    used += words + 1;
    packet[0] = (u32)words << 24 | frame->table[depth];
    frame->table[depth] = guest_link(packet);
    return packet + 1;
}

void draw_quad(int depth, const u32 corners[4], u32 colour) {
    u32* packet = draw_packet(depth, 5);
    packet[0] = 0x28000000 | colour;
    for (int i = 0; i < 4; i++) packet[1 + i] = corners[i];
}

void draw_shaded_quad(int depth, const u32 corners[4], const u32 colours[4]) {
    u32* packet = draw_packet(depth, 8);
    for (int i = 0; i < 4; i++) {
        packet[2 * i] = colours[i];
        packet[2 * i + 1] = corners[i];
    }
    packet[0] |= 0x38000000;
}

void draw_textured_quad(int depth, const u32 corners[4], const struct texture* texture, u32 left_top,
                        u32 size) {
    u32* packet = draw_packet(depth, 9);
    const u32 right = size & 0xFF, down = size & 0xFF00;
    packet[0] = 0x2D000000; /* texels as they are */
    packet[1] = corners[0];
    packet[2] = left_top | (u32)texture->palette << 16;
    packet[3] = corners[1];
    packet[4] = (left_top + right) | (u32)texture->page << 16;
    packet[5] = corners[2];
    packet[6] = left_top + down;
    packet[7] = corners[3];
    packet[8] = left_top + right + down;
}

void draw_rectangle(int depth, int x, int y, int width, int height, u32 colour) {
    u32* packet = draw_packet(depth, 3);
    packet[0] = 0x60000000 | colour;
    packet[1] = PAIR(x, y);
    packet[2] = PAIR(width, height);
}

/* VRAM places and the packed forms of them */

static struct texture texture_at(int x, int y, int palette_y) {
    struct texture texture = {(u16)(x / 64 | y / 256 << 4), (u16)(palette_y << 6 | 640 / 16)};
    return texture;
}

struct texture texture_load(int number, const u8 texels[64][64], const u16 colours[16]) {
    static u16 rows[64][16];
    const int x = 640 + number % 5 * 64, y = number / 5 * 256, palette_y = 480 + number;
    for (int v = 0; v < 64; v++)
        for (int u = 0; u < 16; u++)
            rows[v][u] = (u16)(texels[v][4 * u] | texels[v][4 * u + 1] << 4 | texels[v][4 * u + 2] << 8 |
                               texels[v][4 * u + 3] << 12);
    GPU_dw(x, y, 16, 64, rows);
    GPU_dw(640, palette_y, 16, 1, colours);
    return texture_at(x, y, palette_y);
}

/* The BIOS has letters of 16 x 15 dots; every second dot gives the game's small ones. */
static u32 shift_jis(int letter) {
    if (letter >= '0' && letter <= '9') return 0x824F + letter - '0';
    if (letter >= 'A' && letter <= 'Z') return 0x8260 + letter - 'A';
    switch (letter) {
    case '.': return 0x8144;
    case ':': return 0x8146;
    case '!': return 0x8149;
    case '/': return 0x815E;
    case '-': return 0x817C;
    default: return 0;
    }
}

static void load_letters(void) {
    static const u16 colours[16] = {0, 0x7FFF};
    static u16 dots[8][2];
    for (int letter = ' '; letter < 'a'; letter++) {
        const u32 code = shift_jis(letter);
        const u8* glyph = code ? Krom2RawAdd(code) : 0;
        if (!glyph || glyph == (const u8*)-1) continue;
        for (int row = 0; row < 8; row++) {
            const u8* line = glyph + (row < 7 ? 4 * row : 28);
            const u32 bits = (u32)line[0] << 8 | line[1];
            u32 texels = 0;
            for (int dot = 0; dot < 8; dot++) texels |= (bits >> (15 - 2 * dot) & 1) << 4 * dot;
            dots[row][0] = (u16)texels;
            dots[row][1] = (u16)(texels >> 16);
        }
        GPU_dw(960 + letter % 32 * 2, letter / 32 * 8, 2, 8, dots);
    }
    GPU_dw(640, 500, 16, 1, colours);
    letters = texture_at(960, 0, 500);
}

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

/* Knows %d, %s and %X (eight digits). */
void draw_text(int x, int y, u32 colour, const char* format, ...) {
    char digits[16];
    __builtin_va_list arguments;
    __builtin_va_start(arguments, format);
    for (; *format; format++) {
        const char* text = digits + 14;
        digits[14] = *format, digits[15] = 0;
        if (*format == '%') {
            digits[14] = 0;
            switch (*++format) {
            case 'd': text = number_text(digits + 14, __builtin_va_arg(arguments, int), 10, 1); break;
            case 'X': text = number_text(digits + 14, __builtin_va_arg(arguments, u32), 16, 8); break;
            case 's': text = __builtin_va_arg(arguments, const char*); break;
            }
        }
        for (; *text; text++, x += 8)
            if (*text != ' ') draw_letter(x, y, colour, toupper(*text));
    }
    __builtin_va_end(arguments);
    /* Sprites take the texture page that was set last: this one is drawn just before them. */
    draw_packet(0, 1)[0] = 0xE1000400 | letters.page;
}

/* The screen that is not shown is the one drawn on. */
static void show_and_swap(void) {
    const int shown = frame == &frames[0] ? 0 : SCREEN_HEIGHT;
    const int drawn = SCREEN_HEIGHT - shown;
    SendGP1Command(0x05000000 | (u32)shown << 10);
    GPU_cw(0xE3000000 | (u32)drawn << 10);
    GPU_cw(0xE4000000 | (u32)(drawn + SCREEN_HEIGHT - 1) << 10 | (SCREEN_WIDTH - 1));
    GPU_cw(0xE5000000 | (u32)drawn << 11);
}

void drawing_show(void) {
    static u32 last_shown;
    gpu_sync();
    while (vblanks - last_shown < 2) {
    }
    last_shown = vblanks;
    show_and_swap();
    send_gpu_linked_list(&frame->table[DEPTHS - 1]);
    begin_frame();
}

void drawing_start(void) {
    EnterCriticalSection();
    EnableEvent(OpenEvent(0xF2000003, 2, EVENT_CALL, count_vblank));
    enable_timer_irq(3);
    ExitCriticalSection();

    SendGP1Command(0x00000000);
    SendGP1Command(0x08000001); /* 320 x 240, 60 Hz */
    SendGP1Command(0x06C60260); /* 2560 clocks from 608 */
    SendGP1Command(0x07040010); /* lines 16 to 256 */
    GPU_cw(0x02000000);
    GPU_cw(0);
    GPU_cw(PAIR(640, 480));
    load_letters();
    begin_frame();
    show_and_swap();
    SendGP1Command(0x03000000);
}
