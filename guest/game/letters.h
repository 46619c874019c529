/* Text: small letters for everything, large ones for titles, and Japanese from the BIOS's own characters. */
#ifndef LETTERS_H
#define LETTERS_H

#include "drawing.h"

void letters_load(void);

/* Letters of 8 x 8, right in front. Knows %d, %02d, %s, %c and %X (eight digits). */
void draw_text(int x, int y, u32 colour, const char* format, ...);

/* The same letters, so many times as large, with a shadow. */
void draw_title(int x, int y, int size, u32 colour, const char* text);

/* Shift_JIS letters of 16 x 16. The text ends with 00 or with FF FF; FE FF begins a new line. Answers where
 * the next line would stand. */
int draw_message(const u8* text, int x, int y, u32 colour);

/* A label of fixed width: `count` codes, each a half-word. */
void draw_label(const u16* codes, int count, int x, int y, u32 colour);

#endif
