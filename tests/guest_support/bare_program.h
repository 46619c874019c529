// A program that only computes and prints: built once for the host and once for the console, where its text
// stays in memory for the test to fetch.
#pragma once

void print_character(char c);

static inline void print(const char* text) {
    while (*text) print_character(*text++);
}

static inline void print_number(unsigned value) {
    char digits[11], *at = digits + 10;
    *at = 0;
    do *--at = (char)('0' + value % 10);
    while (value /= 10);
    print(at);
}
