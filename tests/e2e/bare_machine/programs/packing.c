// Compresses a text with back references and unpacks it again: bytes, halfwords at odd places, calls through
// pointers, and a sort.
#include "bare_program.h"

typedef struct __attribute__((packed)) {
    unsigned char literal;
    unsigned short distance;
    unsigned length; // neither field is aligned
} Token;

static const char text[] =
    "the quick brown fox jumps over the lazy dog; the lazy dog sleeps on, the quick fox runs. pack my box with five dozen liquor jugs, my five boxes, my dozen jugs of liquor, my dog.";
static Token tokens[sizeof text];
static char unpacked[sizeof text];

static unsigned pack(void) {
    unsigned count = 0;
    for (unsigned at = 0; at < sizeof text; count++) {
        Token best = {(unsigned char)text[at], 0, 1};
        for (unsigned from = 0; from < at; from++) {
            unsigned length = 0;
            while (at + length < sizeof text - 1 && text[from + length] == text[at + length]) length++;
            if (length > best.length && length > 2) best = (Token){0, (unsigned short)(at - from), length};
        }
        tokens[count] = best;
        at += best.length;
    }
    return count;
}

static void unpack(unsigned count) {
    char* to = unpacked;
    for (unsigned i = 0; i < count; i++) {
        if (!tokens[i].distance) *to++ = (char)tokens[i].literal;
        for (unsigned n = 0; tokens[i].distance && n < tokens[i].length; n++, to++)
            *to = to[-tokens[i].distance];
    }
}

static int by_length(const Token* a, const Token* b) { return (int)b->length - (int)a->length; }
static int by_distance(const Token* a, const Token* b) { return (short)(a->distance - b->distance); }

static void sort(unsigned count, int (*compare)(const Token*, const Token*)) {
    for (unsigned i = 1; i < count; i++) {
        const Token token = tokens[i];
        unsigned at = i;
        for (; at && compare(&tokens[at - 1], &token) > 0; at--) tokens[at] = tokens[at - 1];
        tokens[at] = token;
    }
}

static void list(unsigned count) {
    for (unsigned i = 0; i < count; i++) {
        print_number(tokens[i].length);
        print(":");
        print_number(tokens[i].distance);
        print(i % 16 == 15 ? "\n" : " ");
    }
    print("\n");
}

void program(void) {
    const unsigned count = pack();
    unpack(count);
    print(unpacked);
    print("\n");
    sort(count, by_length);
    list(count);
    sort(count, by_distance);
    list(count);
}
