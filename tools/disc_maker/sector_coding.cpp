#include "sector_coding.h"

#include <array>
#include <cstring>

enum {
    SUBMODE = 18,
    FORM2 = 0x20,
    EDC_FORM1 = 0x818,
    EDC_FORM2 = 0x92C,
    ECC_FIRST = 12,
    ECC_P = 0x81C,
    ECC_Q = 0x8C8
};

static void put_edc(u8* sector, u32 position) {
    u32 edc = 0;
    for (u32 i = 16; i < position; i++) {
        edc ^= sector[i];
        for (int bit = 0; bit < 8; bit++) edc = edc >> 1 ^ (edc & 1 ? 0xD8018001 : 0);
    }
    for (int i = 0; i < 4; i++) sector[position + i] = (u8)(edc >> 8 * i);
}

// GF(2^8) with x^8 + x^4 + x^3 + x^2 + 1; alpha = 2.
static constexpr u8 times_alpha(u8 value) { return (u8)(value << 1 ^ (value & 0x80 ? 0x1D : 0)); }

static constexpr std::array<u8, 256> make_division_by_3() {
    std::array<u8, 256> quotient{};
    for (int value = 0; value < 256; value++) quotient[times_alpha((u8)value) ^ value] = (u8)value;
    return quotient;
}

// Both the plain sum of a codeword and the sum weighted with alpha^(places to its end) are 0. That gives the
// last two bytes; `index` names the place of each byte from ECC_FIRST on.
template <typename Index> static void put_parity(u8* sector, int length, Index&& index) {
    static constexpr std::array<u8, 256> third = make_division_by_3();
    u8* bytes = sector + ECC_FIRST;
    u8 sum = 0, weighted = 0;
    for (int i = 0; i < length - 2; i++) {
        sum ^= bytes[index(i)];
        weighted = times_alpha(weighted) ^ bytes[index(i)];
    }
    weighted = times_alpha(times_alpha(weighted));
    const u8 parity = third[sum ^ weighted];
    bytes[index(length - 2)] = parity;
    bytes[index(length - 1)] = sum ^ parity;
}

static void put_ecc(u8* sector) {
    for (int column = 0; column < 86; column++)
        put_parity(sector, 26, [&](int i) { return column + 86 * i; });
    for (int diagonal = 0; diagonal < 26; diagonal++)
        for (int side = 0; side < 2; side++)
            put_parity(sector, 45, [&](int i) {
                if (i >= 43) return ECC_Q - ECC_FIRST + 52 * (i - 43) + 2 * diagonal + side;
                return (43 * diagonal + 44 * i) % 1118 * 2 + side;
            });
}

static u8 to_bcd(u32 value) { return (u8)(value / 10 * 16 + value % 10); }

void complete_mode2_sector(u8* sector, u32 lba) {
    if (sector[SUBMODE] & FORM2) {
        put_edc(sector, EDC_FORM2);
    } else {
        put_edc(sector, EDC_FORM1);
        memset(sector + ECC_FIRST, 0, 4); // the address counts as zero
        put_ecc(sector);
    }
    const u32 time = lba + 150;
    const u8 start[16] = {0,
                          0xFF,
                          0xFF,
                          0xFF,
                          0xFF,
                          0xFF,
                          0xFF,
                          0xFF,
                          0xFF,
                          0xFF,
                          0xFF,
                          0,
                          to_bcd(time / 4500),
                          to_bcd(time / 75 % 60),
                          to_bcd(time % 75),
                          2};
    memcpy(sector, start, sizeof start);
}
