// A picture in characters, from signed fixed-point numbers with 24 fraction bits.
#include "bare_program.h"

typedef int fixed;
static fixed multiply(fixed a, fixed b) { return (fixed)((long long)a * b >> 24); }

void program(void) {
    for (int row = 0; row < 36; row++) {
        for (int column = 0; column < 100; column++) {
            const fixed cx = (column - 70) * (1 << 24) / 32, cy = (row - 18) * (1 << 24) / 14;
            fixed x = 0, y = 0;
            int steps = 0;
            for (; steps < 90; steps++) {
                const fixed xx = multiply(x, x), yy = multiply(y, y);
                if (xx + yy > 4 << 24) break;
                y = 2 * multiply(x, y) + cy;
                x = xx - yy + cx;
            }
            print_character(steps == 90 ? '#' : " .:-=+*%@"[steps % 9]);
        }
        print("\n");
    }
}
