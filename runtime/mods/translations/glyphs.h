// Letters as the game writes them: two bytes each, the full-width forms of Shift_JIS, or one, as in ASCII.
#pragma once

#include "base/types.h"

#include <string>
#include <vector>

enum class Letters { one_byte, high_byte_first, low_byte_first };

u16 xlate_glyph_code(u32 ascii);
bool has_one_byte_letters(const std::vector<u8>& game_text);

// `text` is UTF-8. Accents go, for the game has plain letters only; what isn't like any of them is blank.
bool xlate_has_all_letters(const std::string& text);
// Carriage return, form feed and, if wanted, line feed become the game's own control codes.
std::vector<u8> xlate_encode(const std::string& text, Letters letters, bool line_feeds);
