// About a hundred million instructions of what games do: sorting, copying, multiplying,
// dividing, table look-ups.
#include "bare_program.h"

enum { COUNT = 2000, SIZE = 24 };
static unsigned keys[COUNT], table[256];
static int a[SIZE][SIZE], b[SIZE][SIZE], c[SIZE][SIZE];

// Fills the keys from the seed and shell-sorts them with gaps of 1000, 500, 250 and so on down to
// 1. The last pass, with a gap of 1, is what guarantees the order.
static unsigned sort_keys(unsigned seed) {
    for (unsigned i = 0; i < COUNT; i++) keys[i] = seed = seed * 1664525 + 1013904223;
    for (unsigned gap = COUNT / 2; gap; gap /= 2)
        for (unsigned i = gap; i < COUNT; i++) {
            const unsigned key = keys[i];
            unsigned at = i;
            for (; at >= gap && keys[at - gap] > key; at -= gap) keys[at] = keys[at - gap];
            keys[at] = key;
        }
    return keys[seed % COUNT];
}

// A CRC-32 over the bytes of the sorted keys, without the usual inversions. It needs the table
// that program fills first.
static unsigned checksum(unsigned sum) {
    const unsigned char* bytes = (const unsigned char*)keys;
    for (unsigned i = 0; i < sizeof keys; i++) sum = sum >> 8 ^ table[(sum ^ bytes[i]) & 255];
    return sum;
}

static unsigned multiply(unsigned seed) {
    for (int i = 0; i < SIZE; i++)
        for (int j = 0; j < SIZE; j++)
            a[i][j] = (int)(seed >> 20) - i * j, b[i][j] = i - (int)(seed & 1023) / (j + 1);
    for (int i = 0; i < SIZE; i++)
        for (int j = 0; j < SIZE; j++) {
            int sum = 0;
            // The shift keeps the sum small: 24 products of at most about 4095 * 1023 / 16 come to
            // some 6.3 million, well within an int.
            for (int k = 0; k < SIZE; k++) sum += a[i][k] * b[k][j] >> 4;
            c[i][j] = sum;
        }
    return (unsigned)c[seed % SIZE][3];
}

void program(void) {
    for (unsigned i = 0; i < 256; i++) {
        table[i] = i;
        for (int bit = 0; bit < 8; bit++) table[i] = table[i] >> 1 ^ (table[i] & 1 ? 0xEDB88320 : 0);
    }
    unsigned sum = 1;
    // Each round's sum seeds the next, so no round can be left out.
    for (int round = 0; round < 100; round++) sum = checksum(sum ^ sort_keys(sum) ^ multiply(sum));
    print_number(sum);
}
