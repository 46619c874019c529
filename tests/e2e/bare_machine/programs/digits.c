// 500 digits of pi: long rows of multiplications and divisions, and a result that anybody can look up.
#include "bare_program.h"

enum { DIGITS = 500, TERMS = DIGITS * 10 / 3 + 2 };
static unsigned terms[TERMS];

void program(void) {
    unsigned held = 0, nines = 0, printed = 0;
    for (int i = 0; i < TERMS; i++) terms[i] = 2;
    for (int n = 0; n <= DIGITS; n++) {
        unsigned carry = 0;
        for (unsigned i = TERMS - 1; i > 0; i--) {
            const unsigned x = terms[i] * 10 + carry * (i + 1);
            terms[i] = x % (2 * i + 1);
            carry = x / (2 * i + 1);
        }
        const unsigned x = terms[0] * 10 + carry;
        terms[0] = x % 10;
        const unsigned digit = x / 10;
        if (digit == 9) {
            nines++;
            continue;
        }
        if (n) print_number(held + (digit == 10));
        if (n && !printed++) print(".");
        for (; nines; nines--) print_number(digit == 10 ? 0 : 9);
        held = digit == 10 ? 0 : digit;
    }
    print("\n");
}
