// Pictures from outside.
#pragma once

#include <cstdint>
#include <string>
#include <vector>

namespace cvf::hub {

// PNG or JPEG to rows of RGBA from the top; false, with nothing changed, for other bytes and for pictures of
// more than 8192 pixels in a direction.
bool DecodeImageRgba(const std::string& bytes, int* width, int* height, std::vector<uint8_t>* rgba);

} // namespace cvf::hub
