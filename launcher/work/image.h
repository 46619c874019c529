// Pictures from outside.
#pragma once

#include <cstdint>
#include <string>
#include <vector>

namespace cvf::hub {

// PNG or JPEG to rows of RGBA from the top; false, with nothing changed, for other bytes and for pictures of
// more than 8192 pixels in a direction.
bool DecodeImageRgba(const std::string& bytes, int* width, int* height, std::vector<uint8_t>* rgba);

struct Picture {
    int width = 0, height = 0;
    std::vector<uint8_t> rgba;
};

// A small, heavily blurred copy that stands behind rows of text; false for a picture so narrow that the copy
// would be higher than 4096 rows.
bool MakeBackdrop(const Picture& hero, Picture* out);

} // namespace cvf::hub
