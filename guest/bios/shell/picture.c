/* The start-up picture: a chequered flag that rolls out over the project's name. The BIOS copies this program
   to 0x80030000 and calls it; with two lines of text it shows these instead for a while. */
#include "hardware.h"

enum {
    WIDTH = 320,
    HEIGHT = 240,
    SQUARE = 16,
    FLAG_TOP = 56,
    FLAG_ROWS = 4,
    LETTER_WIDTH = 16,
    LETTER_HEIGHT = 15
};
enum { FLAG_FRAMES = WIDTH / SQUARE, HOLD_FRAMES = 60, MESSAGE_FRAMES = 120 };

static void show(const char* text);

/* The first function of the image. */
__attribute__((section(".start"))) void shell(const char* text) { show(text); }

static void wait_frames(int frames) {
    while (frames--) {
        acknowledge_interrupt(IRQ_VBLANK);
        while (!(I_STAT & 1u << IRQ_VBLANK)) {
        }
    }
    acknowledge_interrupt(IRQ_VBLANK);
}

static void fill(u32 color, int x, int y, int width, int height) {
    const u32 command[] = {0x02000000 | color, y << 16 | x, height << 16 | width};
    GPU_cwp(command, 3);
}

static void set_up_screen(void) {
    static const u32 drawing[] = {0xE1000400, 0xE3000000, 0xE4000000 | (HEIGHT - 1) << 10 | (WIDTH - 1),
                                  0xE5000000};
    SendGP1Command(0x00000000); /* reset */
    SendGP1Command(0x05000000); /* shown from the corner of video memory */
    SendGP1Command(0x06C60260);
    SendGP1Command(0x07040010);
    SendGP1Command(0x08000001); /* 320 x 240 */
    GPU_cwp(drawing, 4);
    fill(0x201008, 0, 0, WIDTH, HEIGHT);
    SendGP1Command(0x03000000); /* picture on */
}

static void draw_letter(char letter, int x, int y) {
    static u16 pixels[LETTER_HEIGHT][LETTER_WIDTH];
    int digit = letter >= '0' && letter <= '9';
    if (!digit && (letter < 'A' || letter > 'Z')) return;
    const u8* glyph = Krom2RawAdd(digit ? 0x824F + letter - '0' : 0x8260 + letter - 'A');
    for (int row = 0; row < LETTER_HEIGHT; row++) {
        int bits = glyph[2 * row] << 8 | glyph[2 * row + 1];
        for (int column = 0; column < LETTER_WIDTH; column++)
            pixels[row][column] = bits << column & 0x8000 ? 0x7FFF : 0x1041;
    }
    GPU_dw(x, y, LETTER_WIDTH, LETTER_HEIGHT, pixels);
}

/* In the middle; returns what follows the line's end. */
static const char* write_line(const char* text, int y) {
    int x = (WIDTH - strcspn(text, "\n") * LETTER_WIDTH) / 2;
    for (; *text && *text != '\n'; text++, x += LETTER_WIDTH) draw_letter(*text, x, y);
    return *text ? text + 1 : text;
}

static void roll_out_flag(void) {
    for (int column = 0; column < FLAG_FRAMES; column++) {
        for (int row = 0; row < FLAG_ROWS; row++)
            fill((column + row) & 1 ? 0xE0E0E0 : 0x101010, column * SQUARE, FLAG_TOP + row * SQUARE, SQUARE,
                 SQUARE);
        wait_frames(1);
    }
}

static void show(const char* text) {
    set_up_screen();
    if (text) {
        text = write_line(text, HEIGHT / 2 - LETTER_HEIGHT - 4);
        write_line(text, HEIGHT / 2 + 4);
        wait_frames(MESSAGE_FRAMES);
        return;
    }
    write_line("PINDLE DASHMIRE", 152);
    roll_out_flag();
    wait_frames(HOLD_FRAMES);
}
