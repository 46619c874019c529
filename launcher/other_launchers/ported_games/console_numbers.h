// Numbers as the console's files have them: big-endian, but for a few fields.
#pragma once

#include <cstdint>

namespace cvf {

inline uint32_t BigEndian(const uint8_t* bytes, int count) {
    uint32_t value = 0;
    for (int i = 0; i < count; i++) value = value << 8 | bytes[i];
    return value;
}

inline uint32_t LittleEndian(const uint8_t* bytes, int count) {
    uint32_t value = 0;
    while (count--) value = value << 8 | bytes[count];
    return value;
}

} // namespace cvf
