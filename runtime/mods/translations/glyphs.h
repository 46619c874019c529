// Letters as the game writes them: two bytes each, the full-width forms of Shift_JIS.
#pragma once

#include "base/types.h"

#include <string>
#include <vector>

u16 xlate_glyph_code(u32 ascii);

// `text` is UTF-8. Carriage return, form feed and, if wanted, line feed become the game's own control codes.
std::vector<u8> xlate_encode(const std::string& text, bool low_byte_first, bool line_feeds);
