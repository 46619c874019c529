// Rows of finished colours and texels enter a surface here: transparency, mask test,
// modulation, blending. One loop is compiled for each way of colouring, blending and testing,
// so that none of them asks inside a row.
#include "gpu/software/surface.h"

#include <algorithm>
#include <array>
#include <cstring>
#include <utility>

template <int Mode> static u16 blended(u16 back, u16 front) { return (u16)blend<Mode, int>(back, front); }
static u16 (*const blend_modes[])(u16, u16) = {blended<0>, blended<1>, blended<2>, blended<3>};

void put_pixel(u16* target, u16 colour, const PixelRules& rules) {
    if (rules.check_mask && *target & 0x8000) return;
    if (rules.blend != BLEND_NONE) colour = blend_modes[rules.blend](*target, colour);
    *target = colour | rules.forced;
}

void put_texel(u16* target, u16 texel, u32 colour, const PixelRules& rules) {
    if (!texel || (rules.check_mask && *target & 0x8000)) return;
    u16 front = colour == RAW_TEXEL ? texel & 0x7FFF : (u16)modulate<int>(texel, (int)colour);
    if (rules.blend != BLEND_NONE && texel & 0x8000) front = blend_modes[rules.blend](*target, front);
    *target = front | rules.forced | (texel & 0x8000);
}

static Lanes load(const u16* pixels) {
    Lanes lanes;
    memcpy(&lanes, pixels, sizeof lanes);
    return lanes;
}

static Lanes every(u16 value) { return Lanes{} + (i16)value; }

template <RowKind Kind, int Blend, bool CheckMask>
static Lanes finished(Lanes back, const RowSource& source, u32 at, Lanes forced) {
    constexpr bool textured = Kind >= ROW_TEXELS;
    constexpr bool one_colour = Kind == ROW_FLAT || Kind == ROW_TEXELS_FLAT;
    Lanes front = one_colour ? every(source.colour) : Lanes{};
    if constexpr (Kind == ROW_COLOURS || Kind == ROW_TEXELS_COLOURS) front = load(source.colours + at);

    Lanes texel{};
    if constexpr (textured) {
        texel = load(source.texels + at);
        front = Kind == ROW_TEXELS ? texel & 0x7FFF : modulate(texel, front);
    }
    Lanes result = front;
    if constexpr (Blend != BLEND_NONE) {
        result = blend<Blend, Lanes>(back, front);
        if constexpr (textured) result = texel < 0 ? result : front;
    }
    result |= forced;
    if constexpr (textured) result = texel == 0 ? back : result | (texel & (i16)0x8000);
    if constexpr (CheckMask) result = back < 0 ? back : result;
    return result;
}

template <RowKind Kind, int Blend, bool CheckMask>
static void write_row(u16* target, u32 count, const RowSource& source, u16 forced) {
    if constexpr (Kind == ROW_FLAT && Blend == BLEND_NONE && !CheckMask) {
        std::fill_n(target, count, source.colour | forced);
        return;
    }
    const Lanes forced_lanes = every(forced);
    u32 at = 0;
    for (; at + LANES <= count; at += LANES) {
        const Lanes result = finished<Kind, Blend, CheckMask>(load(target + at), source, at, forced_lanes);
        memcpy(target + at, &result, sizeof result);
    }
    if (at == count) return;
    Lanes back{};
    const size_t rest = (count - at) * sizeof(u16);
    memcpy(&back, target + at, rest);
    const Lanes result = finished<Kind, Blend, CheckMask>(back, source, at, forced_lanes);
    memcpy(target + at, &result, rest);
}

// Index: kind, then blend mode + 1, then the mask test.
enum { VARIANTS = ROW_KINDS * 5 * 2 };
template <size_t... Index> static constexpr auto row_writers(std::index_sequence<Index...>) {
    return std::array<RowWriter, VARIANTS>{
        write_row<(RowKind)(Index / 10), (int)(Index / 2 % 5) - 1, (Index & 1) != 0>...};
}

RowWriter row_writer(RowKind kind, const PixelRules& rules) {
    static constexpr auto writers = row_writers(std::make_index_sequence<VARIANTS>());
    return writers[kind * 10 + (rules.blend + 1) * 2 + rules.check_mask];
}
