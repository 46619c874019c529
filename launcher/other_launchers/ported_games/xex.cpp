/*
 * Recognises the program file by name and looks up its title ID in the table of optional headers,
 * within the first 16 KiB.
 */
#include "other_launchers/ported_games/xex.h"

#include "other_launchers/ported_games/console_numbers.h"

#include <algorithm>
#include <cstring>
#include <strings.h>
#include <vector>

namespace cvf {

static const size_t header_limit = 0x4000;
static const uint32_t execution_information = 0x00040006; // the key of the header that holds the title ID

bool IsDefaultXex(std::string_view file_name) {
    const std::string_view wanted = "default.xex";
    return file_name.size() == wanted.size() &&
           strncasecmp(file_name.data(), wanted.data(), wanted.size()) == 0;
}

uint32_t ReadXexTitleId(std::istream& file, uint64_t size) {
    std::vector<uint8_t> header((size_t)std::min<uint64_t>(size, header_limit));
    file.read((char*)header.data(), (std::streamsize)header.size());
    // 24 bytes reach up to the table at 0x18, so the count at 0x14 can be read.
    if ((size_t)file.gcount() < header.size() || header.size() < 24 || memcmp(header.data(), "XEX2", 4) != 0)
        return 0;
    const uint32_t count = BigEndian(&header[0x14], 4);
    // The count comes from the file, so the end of the buffer bounds the loop too.
    for (size_t i = 0, at = 0x18; i < count && at + 8 <= header.size(); i++, at += 8) {
        if (BigEndian(&header[at], 4) != execution_information) continue;
        const size_t information = BigEndian(&header[at + 4], 4);
        // The ID is the last 4 of the 16 bytes needed here.
        if (information + 16 <= header.size()) return BigEndian(&header[information + 12], 4);
    }
    return 0;
}

} // namespace cvf
