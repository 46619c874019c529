// Digits in pairs, the high half first.
#include "mods/packages/hex_bytes.h"

static int digit_value(char letter) {
    if (letter >= '0' && letter <= '9') return letter - '0';
    letter |= 0x20; // lower case
    return letter >= 'a' && letter <= 'f' ? letter - 'a' + 10 : -1;
}

bool parse_hex_bytes(std::string_view text, std::vector<u8>& bytes) {
    bytes.clear();
    int high = -1;
    for (char letter : text) {
        if (letter == '_' || letter == ' ' || (letter >= '\t' && letter <= '\r')) continue;
        int digit = digit_value(letter);
        if (digit < 0) return false;
        if (high >= 0) bytes.push_back((u8)(high << 4 | digit));
        high = high < 0 ? digit : -1;
    }
    return high < 0;
}
