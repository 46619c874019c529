// Colour models of television tubes: the tube's own light, converted to the screen's primaries.
#include "gpu/crt_colours.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <cstring>
#include <new>

typedef std::array<double, 3> Vector;
typedef std::array<Vector, 3> Matrix; // rows

struct Chromaticity {
    double x, y;
};
static constexpr Chromaticity d65{0.3127, 0.3290};

struct Primaries {
    Chromaticity red, green, blue;
};
static constexpr Primaries srgb{{0.64, 0.33}, {0.30, 0.60}, {0.15, 0.06}};
static constexpr Primaries display_p3{{0.680, 0.320}, {0.265, 0.690}, {0.150, 0.060}};

struct Tube {
    Primaries primaries;
    // The exponent in use is gamma + gamma_by_strength * strength; a negative strength in the
    // parameters selects the default.
    double gamma, gamma_by_strength, default_strength;
    double gain, floor; // of the light: brightest and darkest
};
static constexpr Primaries smpte_c{{0.630, 0.340}, {0.310, 0.595}, {0.155, 0.070}};
static constexpr Tube tubes[] = {
    {smpte_c, 2.4, 0.4, 0.0, 0.92, 0.004},                                           // crt
    {smpte_c, 2.4, 0.4, 0.25, 0.90, 0.012},                                          // composite
    {{{0.625, 0.340}, {0.280, 0.595}, {0.155, 0.070}}, 2.35, 0.0, 0.0, 0.95, 0.002}, // trinitron
};

static Vector operator*(const Matrix& m, const Vector& v) {
    Vector out;
    for (int i = 0; i < 3; i++) out[i] = m[i][0] * v[0] + m[i][1] * v[1] + m[i][2] * v[2];
    return out;
}

static Matrix inverse(const Matrix& m) {
    const auto minor = [&](int r, int c) {
        // Taking the next two rows and columns in a circle gives each cofactor its sign, so no
        // separate alternation is needed.
        const int r1 = (r + 1) % 3, r2 = (r + 2) % 3, c1 = (c + 1) % 3, c2 = (c + 2) % 3;
        return m[r1][c1] * m[r2][c2] - m[r1][c2] * m[r2][c1];
    };
    // Must not be 0, which holds as long as the three primaries do not lie on one line.
    const double determinant = m[0][0] * minor(0, 0) + m[0][1] * minor(0, 1) + m[0][2] * minor(0, 2);
    Matrix out;
    // Row and column are swapped in the call, since the inverse uses the transposed cofactors.
    for (int r = 0; r < 3; r++)
        for (int c = 0; c < 3; c++) out[r][c] = minor(c, r) / determinant;
    return out;
}

// Scaled to a luminance of 1, so y must not be 0. D65 becomes about 0.950, 1, 1.089.
static Vector xyz(Chromaticity c) { return {c.x / c.y, 1, (1 - c.x - c.y) / c.y}; }

// Full red, green and blue together give white of luminance 1.
static Matrix rgb_to_xyz(const Primaries& p) {
    const Vector columns[3] = {xyz(p.red), xyz(p.green), xyz(p.blue)};
    Matrix m;
    for (int r = 0; r < 3; r++)
        for (int c = 0; c < 3; c++) m[r][c] = columns[c][r];
    // Solves for the amount of each primary that together make up the white point; each column is
    // then multiplied by its amount.
    const Vector scale = inverse(m) * xyz(d65);
    for (int r = 0; r < 3; r++)
        for (int c = 0; c < 3; c++) m[r][c] *= scale[c];
    return m;
}

static u8 encoded(double light) { // with the sRGB curve
    // A straight line near black and a power above it; the result is rounded to the nearest of 0
    // to 255.
    const double value = light <= 0.0031308 ? 12.92 * light : 1.055 * std::pow(light, 1 / 2.4) - 0.055;
    return (u8)std::floor(std::clamp(value, 0.0, 1.0) * 255 + 0.5);
}

static void fill_raw(CrtColorTable* table) {
    for (u32 colour = 0; colour < 32768; colour++)
        for (int part = 0; part < 3; part++) {
            // Five bits for each part, red lowest.
            const u32 value = colour >> 5 * part & 31;
            // Repeating the top bits at the bottom stretches the range to its full width: 31
            // becomes 255, 16 becomes 132 and 0 stays 0.
            table->entries[colour][part] = (u8)(value << 3 | value >> 2);
        }
    table->raw = 1;
}

static void fill_tube(CrtColorTable* table, const CrtColorParams& params) {
    // No check here: crt_color_table_build lets only the tube modes through.
    const Tube& tube = tubes[params.mode - 1];
    // Composite with a negative strength takes 0.25, which makes its gamma 2.4 + 0.4 * 0.25 = 2.5.
    const double strength = params.strength < 0 ? tube.default_strength : std::min(params.strength, 1.0);
    const double gamma = tube.gamma + tube.gamma_by_strength * strength;
    const Matrix to_xyz = rgb_to_xyz(tube.primaries);
    const Matrix to_screen = inverse(rgb_to_xyz(params.primaries == 1 ? display_p3 : srgb));

    double light[32];
    // Light has to be linear before the matrices may mix it. Level 31 yields the gain itself, 0.92
    // for the first tube.
    for (int i = 0; i < 32; i++) light[i] = std::min(1.0, tube.gain * std::pow(i / 31.0, gamma));
    for (u32 colour = 0; colour < 32768; colour++) {
        const Vector out =
            to_screen * (to_xyz * Vector{light[colour & 31], light[colour >> 5 & 31], light[colour >> 10]});
        // Colours that the screen cannot show leave 0 to 1 and are cut off first; then the floor
        // lifts black without pushing white past 1. With a floor of 0.004 black is stored as 13.
        for (int part = 0; part < 3; part++)
            table->entries[colour][part] =
                encoded(std::clamp(out[part], 0.0, 1.0) * (1 - tube.floor) + tube.floor);
    }
}

CrtColorTable* crt_color_table_build(const CrtColorParams* params) {
    // The braces zero the table, so raw stays 0 unless fill_raw sets it. The caller owns the
    // result and returns it through crt_color_table_free.
    auto* table = new (std::nothrow) CrtColorTable{};
    if (!table) return nullptr;
    // Missing parameters and unknown modes give the plain table instead of a failure, so null
    // means only that memory ran out.
    if (!params || params->mode < CRT_PLAIN || params->mode > CRT_TRINITRON)
        fill_raw(table);
    else
        fill_tube(table, *params);
    return table;
}

void crt_color_table_free(CrtColorTable* table) { delete table; }

void crt_color_table_lookup(const CrtColorTable* table, u32 colour, u8* r, u8* g, u8* b) {
    // The mask drops bit 15, so 0x8001 finds the same entry as 0x0001 and no index leaves the
    // table.
    const u8* entry = table->entries[colour & 0x7FFF];
    *r = entry[0], *g = entry[1], *b = entry[2];
}

int crt_mode_from_name(const char* name, i32* out) {
    static const char* const names[] = {"raw", "crt", "composite", "trinitron"};
    // A null name ends the loop at once. As for an unknown name, the result is 0 and the output
    // stays as it was.
    for (i32 mode = 0; name && mode < 4; mode++)
        if (!strcmp(name, names[mode])) {
            *out = mode;
            return 1;
        }
    return 0;
}
