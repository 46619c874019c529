/* Text output and input. What is printed goes to the ring that text_ring.h describes; there is no keyboard.
 */
#include "kernel.h"
#include "text_ring.h"

enum { RING_BYTES = 0x2000, GETS_BYTES = 128, TAB = 8 };

extern volatile struct text_ring text_ring; /* at TEXT_RING_RECORD */

static char ring[RING_BYTES];
static int column;

void init_console(void) {
    text_ring.address = (u32)ring;
    text_ring.size = RING_BYTES;
    text_ring.written = 0;
}

static void put_raw(int character) {
    ring[text_ring.written % RING_BYTES] = character;
    text_ring.written++;
}

int putchar(int character) {
    if (character == '\t') {
        do putchar(' ');
        while (column % TAB);
        return character;
    }
    put_raw(character);
    column = character == '\n' || character == '\r' ? 0 : column + 1;
    return character;
}

int puts(const char* text) {
    if (!text) text = "<NULL>";
    while (*text) putchar(*text++);
    return 1;
}

/* With nobody at a keyboard every line is empty. */
int getchar(void) { return '\n'; }

char* gets(char* buffer) {
    int length = 0;
    for (;;) {
        int character = getchar() & 0x7F;
        putchar(character);
        if (character == '\n' || character == '\r') break;
        if (character == '\b')
            length -= length > 0;
        else if (length < GETS_BYTES - 1)
            buffer[length++] = character;
    }
    buffer[length] = 0;
    return buffer;
}

static int move_text(struct file* file, int command) {
    char* text = file->transfer_address;
    for (u32 i = 0; i < file->transfer_bytes; i++)
        if (command == 1)
            text[i] = getchar();
        else
            putchar(text[i]);
    return file->transfer_bytes;
}

static int accept(struct file* file, int command, int argument) { return 0; }

const struct device console_device = {
    .name = "tty",
    .flags = DEVICE_CONSOLE | DEVICE_TTY,
    .sector_bytes = 1,
    .long_name = "CONSOLE",
    .in_out = move_text,
    .ioctl = accept,
};
