/*
 * Turns PNG or JPEG bytes into rows of RGBA, and such a picture into a small blurred backdrop.
 * DecodeImageRgba reads the size from the header before stb_image unpacks anything, and the
 * decoder's memory comes through Allocate and Reallocate, which refuse large pieces. MakeBackdrop
 * averages the picture down to a grid of float cells, blurs these and writes them back as bytes.
 */
#include "work/image.h"

#include <cstdlib>

// A few bytes can unpack to gigabytes. Of a picture of greatest size no piece needs more than this.
static const size_t greatest_piece = (8u << 24) + (1u << 16); // bytes
// To the decoder a refusal looks like exhausted memory: it gives up and returns null.
static void* Allocate(size_t size) { return size > greatest_piece ? nullptr : std::malloc(size); }
static void* Reallocate(void* piece, size_t size) {
    return size > greatest_piece ? nullptr : std::realloc(piece, size);
}

// stb_image wants all three of these or none, and before its include.
#define STBI_MALLOC Allocate
#define STBI_REALLOC Reallocate
#define STBI_FREE std::free
#define STB_IMAGE_IMPLEMENTATION
#define STB_IMAGE_STATIC
#define STBI_ONLY_PNG
#define STBI_ONLY_JPEG
#define STBI_NO_STDIO
#define STBI_MAX_DIMENSIONS 8192
#pragma GCC diagnostic push
#pragma GCC diagnostic ignored "-Wunused-function"
#include <stb/stb_image.h>
#pragma GCC diagnostic pop

#include "base/jpeg_tables.h"

#include <algorithm>
#include <array>
#include <climits>

namespace cvf::hub {

// 16777216, so 4096 x 4096 or 8192 x 2048 just pass.
static const long long greatest_picture = 1 << 24; // pixels

bool DecodeImageRgba(const std::string& bytes, int* width, int* height, std::vector<uint8_t>* rgba) {
    int w, h, channels;
    // stb_image takes the length as an int, which the casts below rely on.
    if (bytes.size() > INT_MAX || !jpeg_tables_fit(bytes)) return false;
    if (!stbi_info_from_memory((const stbi_uc*)bytes.data(), (int)bytes.size(), &w, &h, &channels) ||
        (long long)w * h > greatest_picture)
        return false;
    // The 4 asks for RGBA whatever the file holds; `channels` still receives the file's own count.
    stbi_uc* pixels =
        stbi_load_from_memory((const stbi_uc*)bytes.data(), (int)bytes.size(), &w, &h, &channels, 4);
    if (!pixels) return false;
    rgba->assign(pixels, pixels + (size_t)w * (size_t)h * 4);
    stbi_image_free(pixels);
    *width = w;
    *height = h;
    return true;
}

static const int backdrop_width = 96, max_backdrop_height = 4096;
using Cells = std::vector<std::array<float, 4>>;

static Cells Shrink(const Picture& picture, int height) {
    Cells cells((size_t)backdrop_width * (size_t)height);
    std::vector<float> counts(cells.size());
    const uint8_t* pixel = picture.rgba.data();
    for (int y = 0; y < picture.height; y++)
        for (int x = 0; x < picture.width; x++, pixel += 4) {
            const int row = (int)((long long)height * y / picture.height);
            // Of a picture 960 wide, columns 0 to 9 fall into the first cell of a row.
            const size_t cell = (size_t)(row * backdrop_width + x * backdrop_width / picture.width);
            for (size_t channel = 0; channel < 4; channel++) cells[cell][channel] += pixel[channel];
            counts[cell]++;
        }
    // A picture narrower than the grid leaves cells without a pixel; the divisor 1 keeps these at
    // zero.
    for (size_t i = 0; i < cells.size(); i++)
        for (float& value : cells[i]) value /= std::max(counts[i], 1.0f);
    return cells;
}

// Each cell becomes the mean of the 5 x 5 around it; those at the edge count again for what lies outside.
static Cells Blur(const Cells& cells, int height) {
    Cells blurred(cells.size());
    for (int i = 0; i < (int)cells.size(); i++) {
        for (int tap = 0; tap < 25; tap++) {
            // Tap 7 is 7 % 5 - 2 = 0 across and 7 / 5 - 2 = -1 down, the cell just above.
            const int x = std::clamp(i % backdrop_width + tap % 5 - 2, 0, backdrop_width - 1);
            const int y = std::clamp(i / backdrop_width + tap / 5 - 2, 0, height - 1);
            for (size_t channel = 0; channel < 4; channel++)
                blurred[(size_t)i][channel] += cells[(size_t)(y * backdrop_width + x)][channel];
        }
        for (float& value : blurred[(size_t)i]) value /= 25;
    }
    return blurred;
}

bool MakeBackdrop(const Picture& hero, Picture* out) {
    if (hero.width < 1 || hero.height < 1) return false;
    // A hero of 1920 x 620 gives 620 * 96 / 1920 = 31 rows; a very flat one still gets one.
    const int height = std::max(hero.height * backdrop_width / hero.width, 1);
    if (height > max_backdrop_height) return false;
    Cells cells = Shrink(hero, height);
    for (int pass = 0; pass < 3; pass++) cells = Blur(cells, height);
    *out = {backdrop_width, height, {}};
    for (const auto& cell : cells) {
        for (size_t channel = 0; channel < 3; channel++)
            out->rgba.push_back((uint8_t)std::clamp(cell[channel], 0.0f, 255.0f));
        // Opaque, whatever alpha the hero had.
        out->rgba.push_back(255);
    }
    return true;
}

} // namespace cvf::hub
