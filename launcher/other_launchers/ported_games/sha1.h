// SHA-1 as FIPS 180-4 has it: the console's content packages carry it for each of their blocks.
#pragma once

#include <array>
#include <cstddef>
#include <cstdint>

namespace cvf {

using Sha1Digest = std::array<uint8_t, 20>;

Sha1Digest Sha1(const uint8_t* data, size_t length);

} // namespace cvf
