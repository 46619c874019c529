/* Small functions in assembler whose instructions stand at known places: the tests that a wider picture has to widen,
 * a function with several entries, and one that the game rewrites while it runs. */
#ifndef SCREEN_SITES_H
#define SCREEN_SITES_H

/* 1 when an x lies on the screen. */
int on_screen(int x);

/* Adds up 4, 2 or 1 words; the first two run on into the next. */
unsigned sum_of_four(const unsigned* words, unsigned start);
unsigned sum_of_two(const unsigned* words, unsigned start);
unsigned sum_of_one(const unsigned* words, unsigned start);

/* Adds a number that stands in the instruction itself. */
extern unsigned rewritten_instruction;
int add_rewritten(int value);

#endif
