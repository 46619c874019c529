/* Numbers in text, and random numbers. */
#include "kernel.h"

/* Reads integers from text and makes pseudo-random numbers. strtol, atoi, atol and atob all end in
   strtoul, which skips blanks, takes a minus sign, lets read_prefix settle the base and adds up
   digits until todigit returns a value that isn't below the base. rand depends on random_state
   alone, so a seed repeats its sequence. */
enum { NO_DIGIT = 9999999 };

int todigit(int character) {
    character = toupper(character);
    if (character >= '0' && character <= '9') return character - '0';
    if (character >= 'A' && character <= 'Z') return character - 'A' + 10;
    return NO_DIGIT;
}

static int is_space(int character) { return character == ' ' || (character >= '\t' && character <= '\r'); }

/* A prefix in the text (0x, 0b, o) wins over the base that was asked for. */
static const char* read_prefix(const char* text, int* base) {
    /* The digit behind the prefix is checked too: "0xg" with base 0 is read as octal 0 and ends at
       the x. */
    if (text[0] == '0' && tolower(text[1]) == 'x' && todigit(text[2]) < 16) return *base = 16, text + 2;
    if (text[0] == '0' && tolower(text[1]) == 'b' && todigit(text[2]) < 2) return *base = 2, text + 2;
    if (tolower(text[0]) == 'o' && todigit(text[1]) < 8) return *base = 8, text + 1;
    if (!*base) *base = text[0] == '0' ? 8 : 10;
    return text;
}

u32 strtoul(const char* text, char** end, int base) {
    /* Text without digits leaves `end` at its very start, before any blanks or sign. */
    if (end) *end = (char*)text;
    if (!text) return 0;
    const char* at = text;
    while (is_space(*at)) at++;
    int negative = *at == '-';
    at = read_prefix(at + negative, &base);
    u32 value = 0;
    const char* digits = at;
    for (; todigit(*at) < base; at++) value = value * base + todigit(*at);
    if (end && at > digits) *end = (char*)at;
    return negative ? -value : value;
}

int strtol(const char* text, char** end, int base) { return strtoul(text, end, base); }

int atoi(const char* text) { return strtol(text, 0, 0); }
int atol(const char* text) { return atoi(text); }

char* atob(const char* text, int* value) {
    char* end;
    int number = strtol(text, &end, 0);
    if (value) *value = number;
    return end;
}

int abs(int value) { return value < 0 ? -value : value; }
int labs(int value) { return abs(value); }

static u32 random_state;

int rand(void) {
    /* Only bits 16 to 30 are returned: after seed 0 the state becomes 0x3039 and the first result
       is 0. */
    random_state = random_state * 0x41C64E6D + 0x3039;
    return random_state >> 16 & 0x7FFF;
}

void srand(u32 seed) { random_state = seed; }
