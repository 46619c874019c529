// From run-level codes to pixels: each block's coefficients are rebuilt, transformed back in two passes with
// the guest's own scale table, and six blocks become a macroblock of 16 x 16 colours. The two costly steps
// exist in a plain and a vector form, which are compared at every start.
#include "movie/mdec.h"
#include "movie/mdec_state.h"

#include "board/clock.h"

#include <algorithm>
#include <cstdlib>
#include <cstring>

#include <emmintrin.h>

using Block = i16[8][8];

// Place of the n-th coefficient as row * 8 + column: the second goes to 8, which is block[1][0],
// the third to 1, block[0][1]. Rows and columns are swapped against the usual zigzag order.
static constexpr u8 zigzag[64] = {0,  8,  1,  2,  9,  16, 24, 17, 10, 3,  4,  11, 18, 25, 32, 40,
                                  33, 26, 19, 12, 5,  6,  13, 20, 27, 34, 41, 48, 56, 49, 42, 35,
                                  28, 21, 14, 7,  15, 22, 29, 36, 43, 50, 57, 58, 51, 44, 37, 30,
                                  23, 31, 38, 45, 52, 59, 60, 53, 46, 39, 47, 54, 61, 62, 55, 63};
// Also serves as padding between blocks. As an ordinary code it would mean a run of 63 and a level
// of -512.
static constexpr u16 END_OF_BLOCK = 0xFE00;

// Transform: T[k][r] = S[k] . X[r], then the same again over T.

static void idct_plain(Block block) {
    Block half;
    for (int r = 0; r < 8; r++)
        for (int k = 0; k < 8; k++) {
            // Half of 1 << 15, so that the shift rounds to the nearest value.
            i32 sum = 0x4000;
            for (int c = 0; c < 8; c++) sum += mdec.scale[k][c] * block[r][c];
            // Stored with the indices swapped, which lets the second pass run along rows again.
            // The cast wraps and does not clamp; first_pass has to do the same.
            half[k][r] = (i16)(sum >> 15);
        }
    for (int i = 0; i < 8; i++)
        for (int k = 0; k < 8; k++) {
            i32 sum = 0;
            for (int c = 0; c < 8; c++) sum += mdec.scale[k][c] * half[i][c];
            // The shift by 8 discards the sum's top byte, so the result wraps at nine bits before
            // it is clamped: a sum worth 300 becomes -212 and ends as -128, not 127.
            block[i][k] = (i16)std::clamp(((sum << 8) + 0x400000) >> 23, -128, 127);
        }
}

// The four sums of four vectors' elements.
static __m128i sums_of(__m128i a, __m128i b, __m128i c, __m128i d) {
    // Each addition folds the halves together: ab holds a0+a2, b0+b2, a1+a3, b1+b3. The last line
    // adds the remaining pairs, which leaves the totals in the order a, b, c, d.
    const __m128i ab = _mm_add_epi32(_mm_unpacklo_epi32(a, b), _mm_unpackhi_epi32(a, b));
    const __m128i cd = _mm_add_epi32(_mm_unpacklo_epi32(c, d), _mm_unpackhi_epi32(c, d));
    return _mm_add_epi32(_mm_unpacklo_epi64(ab, cd), _mm_unpackhi_epi64(ab, cd));
}

// Products of one row with four others.
static __m128i products(const __m128i* rows, __m128i row) {
    return sums_of(_mm_madd_epi16(rows[0], row), _mm_madd_epi16(rows[1], row), _mm_madd_epi16(rows[2], row),
                   _mm_madd_epi16(rows[3], row));
}

static __m128i first_pass(__m128i sum) {
    const __m128i shifted = _mm_srai_epi32(_mm_add_epi32(sum, _mm_set1_epi32(0x4000)), 15);
    // Keeps the low 16 bits with their sign, like the cast in idct_plain. Without it the packing
    // that follows would saturate: 40000 has to become -25536, not 32767.
    return _mm_srai_epi32(_mm_slli_epi32(shifted, 16), 16);
}

static __m128i second_pass(__m128i sum) {
    return _mm_srai_epi32(_mm_add_epi32(_mm_slli_epi32(sum, 8), _mm_set1_epi32(0x400000)), 23);
}

static void idct_vector(Block block) {
    __m128i scale[8], rows[8];
    // The whole block is loaded before the main loop, because that loop stores its results over
    // the same rows.
    for (int i = 0; i < 8; i++) {
        scale[i] = _mm_loadu_si128((const __m128i*)mdec.scale[i]);
        rows[i] = _mm_loadu_si128((const __m128i*)block[i]);
    }
    const __m128i lowest = _mm_set1_epi16(-128), highest = _mm_set1_epi16(127);
    for (int i = 0; i < 8; i++) {
        // Row i of the half-way matrix: scale row i against all eight block rows. The second pass
        // needs nothing but this row, so no full matrix is kept.
        const __m128i half =
            _mm_packs_epi32(first_pass(products(rows, scale[i])), first_pass(products(rows + 4, scale[i])));
        const __m128i whole =
            _mm_packs_epi32(second_pass(products(scale, half)), second_pass(products(scale + 4, half)));
        _mm_storeu_si128((__m128i*)block[i], _mm_max_epi16(_mm_min_epi16(whole, highest), lowest));
    }
}

// With nothing but the first coefficient each sum has one term.
static void mdec_idct_dc_only(Block block) {
    i32 half[8];
    // The coefficient is read for the last time here; the loop below overwrites it. Rounding and
    // shifts match idct_plain, which the self-test compares it with.
    for (int k = 0; k < 8; k++) half[k] = (i16)((mdec.scale[k][0] * block[0][0] + 0x4000) >> 15);
    for (int i = 0; i < 8; i++)
        for (int k = 0; k < 8; k++)
            block[i][k] = (i16)std::clamp((((mdec.scale[k][0] * half[i]) << 8) + 0x400000) >> 23, -128, 127);
}

// Coefficients

static i32 dequantised(i32 value, i32 factor) {
    // Factor 0 comes from a zero scale in the block's first code or a zero table entry.
    if (!factor) return 32 * value;
    const i32 rounding = value > 0 ? -8 : value < 0 ? 8 : 0;
    // The mask rounds down, also for negative products: level 5 with factor 10 gives 50, 48, 96
    // and then 88, while level -5 gives -50, -56, -112 and then -104.
    return 2 * ((factor * value) & ~7) + rounding;
}

static i16 limited(i32 value) { return (i16)std::clamp(value, -0x4000, 0x3FFF); }
// The low ten bits with their sign: 0x03FF is -1.
static i32 level_of(u16 code) { return (i16)(code << 6) >> 6; }

// False means that the input was used up before the block began. Input that ends within a block
// still gives true, with the remaining coefficients zero.
static bool mdec_decode_block(Block block, const u8* quant, u32& position) {
    const u32 count = mdec.work.received;
    memset(block, 0, sizeof(Block));
    if (position >= count) return false;
    mdec.work.statistics.blocks++;
    while (position + 1 < count && (u16)mdec_input[position] == END_OF_BLOCK) position++;

    // The loop above leaves at least one half, even if that is padding too, so this read stays
    // within the input. The top six bits are the block's quantiser scale, the low ten its first
    // level.
    const u16 first = (u16)mdec_input[position++];
    // Its factor is eight times the table's entry, whatever the quantiser's own scale says.
    block[0][0] = limited(dequantised(level_of(first), quant[0] * 8));
    i16* coefficients = &block[0][0];
    bool flat = true;
    // After coefficient 63 the loop ends without looking for an end code; if more input follows,
    // the next block's padding loop skips that code.
    for (u32 n = 0; n < 63 && position < count;) {
        const u16 code = (u16)mdec_input[position++];
        if (code == END_OF_BLOCK) break;
        // The top six bits count the zeros to skip: from n = 0, code 0x0805 stores level 5 at n =
        // 3.
        n += (code >> 10) + 1u;
        // A run that leads past the block ends it, and its code stays consumed.
        if (n > 63) break;
        coefficients[zigzag[n]] = limited(dequantised(level_of(code), quant[n] * (first >> 10)));
        flat = false;
    }
    flat ? mdec_idct_dc_only(block) : idct_vector(block);
    return true;
}

// Colours

struct ColourRow { // eight pixels, -128 to 127
    i8 r[8], g[8], b[8];
};

static i8 colour_sum(i32 y, i32 chroma) {
    // Wraps at nine bits before clamping, as the transform does. With y and blue at 127 the sum is
    // 127 + 225 = 352, which wraps to -160 and is stored as -128.
    const i32 wrapped = (i32)((u32)(y + (chroma >> 8)) << 23) >> 23;
    return (i8)std::clamp(wrapped, -128, 127);
}

static ColourRow colours_plain(const i16* y, const i16* cb, const i16* cr) {
    ColourRow row;
    for (int i = 0; i < 8; i++) {
        // Each chroma value serves two neighbouring pixels.
        const i32 blue = cb[i / 2], red = cr[i / 2];
        row.r[i] = colour_sum(y[i], 359 * red + 128);
        // The blue share is rounded down to a multiple of 32 before red is added: for blue = 1,
        // -88 becomes -96. colours_vector has to repeat this step exactly.
        row.g[i] = colour_sum(y[i], ((-88 * blue) & ~31) - 183 * red + 128);
        row.b[i] = colour_sum(y[i], 454 * blue + 128);
    }
    return row;
}

// a * factor_a + b * factor_b + 128, over 256, of eight pairs.
static __m128i chroma_part(__m128i a, i16 factor_a, __m128i b, i16 factor_b) {
    // The lower half goes with a and the upper with b, in the order in which the unpacking pairs
    // them. The u16 casts keep a negative factor's sign bits out of the other half.
    const __m128i factors = _mm_set1_epi32((i32)((u32)(u16)factor_a | (u32)(u16)factor_b << 16));
    const __m128i half = _mm_set1_epi32(128);
    const __m128i low = _mm_add_epi32(_mm_madd_epi16(_mm_unpacklo_epi16(a, b), factors), half);
    const __m128i high = _mm_add_epi32(_mm_madd_epi16(_mm_unpackhi_epi16(a, b), factors), half);
    return _mm_packs_epi32(_mm_srai_epi32(low, 8), _mm_srai_epi32(high, 8));
}

static void store_sums(i8* out, __m128i y, __m128i chroma) {
    // Shifting by 7 in 16-bit lanes keeps nine bits with their sign, as the 23 in colour_sum does
    // in 32. The packing then clamps to -128 to 127.
    const __m128i wrapped = _mm_srai_epi16(_mm_slli_epi16(_mm_add_epi16(y, chroma), 7), 7);
    _mm_storel_epi64((__m128i*)out, _mm_packs_epi16(wrapped, wrapped));
}

static ColourRow colours_vector(const i16* y, const i16* cb, const i16* cr) {
    // Of the chroma just four values are loaded: the right half of a macroblock points at the
    // middle of a row, where no more than four are left.
    const __m128i luma = _mm_loadu_si128((const __m128i*)y), four_blue = _mm_loadl_epi64((const __m128i*)cb);
    const __m128i four_red = _mm_loadl_epi64((const __m128i*)cr);
    const __m128i blue = _mm_unpacklo_epi16(four_blue, four_blue),
                  red = _mm_unpacklo_epi16(four_red, four_red);
    // Fits 16 bits, since chroma lies between -128 and 127 and 88 * 128 is 11264. The masked
    // product is then passed on with factor 1.
    const __m128i green_blue = _mm_and_si128(_mm_mullo_epi16(blue, _mm_set1_epi16(-88)), _mm_set1_epi16(~31));
    ColourRow row;
    store_sums(row.r, luma, chroma_part(red, 359, red, 0));
    store_sums(row.g, luma, chroma_part(green_blue, 1, red, -183));
    store_sums(row.b, luma, chroma_part(blue, 454, blue, 0));
    return row;
}

static u8* write_24bit(u8* out, const ColourRow& row) {
    // Flipping the top bit moves -128 to 127 onto 0 to 255.
    const u8 flip = mdec.work.signed_output ? 0 : 0x80;
    for (int i = 0; i < 8; i++) {
        *out++ = (u8)row.r[i] ^ flip;
        *out++ = (u8)row.g[i] ^ flip;
        *out++ = (u8)row.b[i] ^ flip;
    }
    return out;
}

// Drops two bits, then rounds to five: 3 becomes 131, 128 and then 16, while 4 gives 17. The top
// values would round to 32, hence the limit.
static u32 five_bits(i8 value) { return std::min(31u, ((((u32)value + 128) & 0xFC) + 4) >> 3); }

static u8* write_15bit(u8* out, const ColourRow& row) {
    // 0x4210 is the top bit of each five-bit colour. Grey 0 gives 16 in all three, so signed
    // output turns it into 0.
    const u32 flip = mdec.work.signed_output ? 0x4210 : 0, mask = mdec.work.bit15 ? 0x8000 : 0;
    for (int i = 0; i < 8; i++) {
        const u32 pixel =
            ((five_bits(row.r[i]) | five_bits(row.g[i]) << 5 | five_bits(row.b[i]) << 10) ^ flip) | mask;
        *out++ = (u8)pixel;
        *out++ = (u8)(pixel >> 8);
    }
    return out;
}

// Pictures

struct Macroblock {
    Block cr, cb, y[4]; // y: top left, top right, bottom left, bottom right
};

static bool decode_macroblock(Macroblock& block, u32& position) {
    u32& stop = mdec.work.statistics.stop_reason;
    if (!mdec_decode_block(block.cr, mdec.chroma_quant, position)) return stop = STOP_CR, false;
    if (!mdec_decode_block(block.cb, mdec.chroma_quant, position)) return stop = STOP_CB, false;
    // Relies on the stop codes of the four Y blocks being consecutive. A macroblock that lacks a
    // block is not written at all.
    for (u32 i = 0; i < 4; i++)
        if (!mdec_decode_block(block.y[i], mdec.luma_quant, position)) return stop = STOP_Y1 + i, false;
    return true;
}

static void write_macroblock(const Macroblock& block) {
    u8* out = mdec_output + mdec.work.output_length;
    for (int line = 0; line < 16; line++)
        for (int side = 0; side < 2; side++) {
            const i16* y = block.y[line / 8 * 2 + side][line % 8];
            const ColourRow row =
                colours_vector(y, block.cb[line / 2] + 4 * side, block.cr[line / 2] + 4 * side);
            out = mdec.work.depth == DEPTH_24BIT ? write_24bit(out, row) : write_15bit(out, row);
        }
    mdec.work.output_length = (u32)(out - mdec_output);
    mdec.work.statistics.macroblocks++;
}

static void write_grey(const Block block) {
    const u8 flip = mdec.work.signed_output ? 0 : 0x80;
    // One byte a pixel, 64 for each block, whichever of the depths below DEPTH_24BIT was asked
    // for.
    for (int i = 0; i < 64; i++) mdec_output[mdec.work.output_length++] = (u8)block[i / 8][i % 8] ^ flip;
    mdec.work.statistics.macroblocks++;
}

void mdec_decode() {
    MdecStatistics& statistics = mdec.work.statistics;
    const bool colour = mdec.work.depth >= DEPTH_24BIT;
    u32 position = 0;
    mdec.work.output_length = mdec.work.output_position = 0;
    statistics.macroblocks = statistics.blocks = statistics.stop_reason = 0;
    statistics.input_halves = mdec.work.received;
    // Each block that starts consumes at least one half, so the loop comes to an end.
    while (position < mdec.work.received) {
        Macroblock block;
        if (colour) {
            if (!decode_macroblock(block, position)) break;
            write_macroblock(block);
        } else if (mdec_decode_block(block.y[0], mdec.luma_quant, position)) {
            write_grey(block.y[0]);
        }
    }
    // Still zero when the input ended exactly at the end of a macroblock or grey block.
    if (!statistics.stop_reason) statistics.stop_reason = STOP_INPUT_USED;
    statistics.stop_position = position;
    // Read by mdec_decoded_recently. Grey pictures do not count, but a colour command does even if
    // it broke off early.
    if (colour) mdec_last_decode_cycle = cycle_counter;
}

// Self-test

static u32 random_state;
static u32 next_random() { return random_state = random_state * 1664525 + 1013904223; }

static void test_transform() {
    // Values from -1024 to 1024 that differ when k and c are exchanged, so a form that mixes up
    // the two indices is noticed.
    for (int k = 0; k < 8; k++)
        for (int c = 0; c < 8; c++) mdec.scale[k][c] = (i16)(256 * ((c - k + 9) % 9) - 1024);
    // A fixed seed makes each start test the same numbers.
    random_state = 0xC0FFEE;
    for (int number = 0; number < 512; number++) {
        Block plain, vector;
        for (int i = 0; i < 64; i++) {
            const i16 value = (i16)((next_random() >> 16) ^ 0x8000);
            // The first eight blocks hold nothing but a first coefficient, 0 to 700, and check the
            // short form; the other 504 are random over the full 16 bits.
            plain[i / 8][i % 8] = number >= 8 ? value : i ? 0 : (i16)(100 * number);
        }
        memcpy(vector, plain, sizeof plain);
        idct_plain(plain);
        number < 8 ? mdec_idct_dc_only(vector) : idct_vector(vector);
        if (memcmp(plain, vector, sizeof plain)) abort();
    }
    // Back to the zeros that mdec_init had left there.
    memset(mdec.scale, 0, sizeof mdec.scale);
}

static void test_colours() {
    random_state = 0xBADC0DEE;
    for (int row = 0; row < 320; row++) {
        i16 values[16]; // 8 Y, 4 Cb, 4 Cr
        // From -128 to 126, within the range that the transform's clamp allows.
        for (i16& value : values) value = (i16)(next_random() % 255) - 128;
        const ColourRow plain = colours_plain(values, values + 8, values + 12);
        const ColourRow vector = colours_vector(values, values + 8, values + 12);
        // Comparing raw memory works because ColourRow is 24 single bytes without gaps.
        if (memcmp(&plain, &vector, sizeof plain)) abort();
    }
}

// Overwrites mdec.scale, so it belongs at start-up and not in a running game.
void mdec_self_test() {
    test_transform();
    test_colours();
}
