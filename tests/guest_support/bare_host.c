#include "bare_program.h"
#include <stdio.h>

void print_character(char c) { putchar(c); }

void program(void);

int main(void) {
    program();
    return 0;
}
