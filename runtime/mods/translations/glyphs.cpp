#include "mods/translations/glyphs.h"

enum : u16 { BLANK = 0x8140 };

u16 xlate_glyph_code(u32 ascii) {
    // Blank to '/', ':' to '@', '[' to '`'; what the game has no letter for is blank.
    static const u16 signs[] = {BLANK,  0x8149, 0x8168, BLANK,  0x8190, 0x8193, 0x8195, 0x8166,
                                0x8169, 0x816A, 0x8196, 0x817B, 0x8143, 0x817C, 0x8144, 0x815E};
    static const u16 more_signs[] = {0x8146, 0x8147, 0x8183, 0x8181, 0x8184, 0x8148, 0x8197};
    static const u16 brackets[] = {0x816D, BLANK, 0x816E, BLANK, 0x8151, BLANK};
    if (ascii < ' ' || ascii > 'z') return BLANK;
    if (ascii >= 'a') return (u16)(0x8281 + ascii - 'a');
    if (ascii > 'Z') return brackets[ascii - '['];
    if (ascii >= 'A') return (u16)(0x8260 + ascii - 'A');
    if (ascii > '9') return more_signs[ascii - ':'];
    if (ascii >= '0') return (u16)(0x824F + ascii - '0');
    return signs[ascii - ' '];
}

// The character at `at`, which moves behind it. Longer ones than three bytes are no letters of the game.
static u32 next_character(const std::string& text, size_t& at) {
    const u32 lead = (u8)text[at++];
    const u32 more = lead >= 0xC0 && lead < 0xE0 ? 1 : lead >= 0xE0 && lead < 0xF0 ? 2 : 0;
    if (!more || text.size() - at < more) return lead < 0x80 ? lead : ' ';
    u32 character = lead & (0x3F >> more);
    for (u32 i = 0; i < more; i++) character = character << 6 | ((u8)text[at++] & 0x3F);
    return character;
}

static u16 glyph_of(u32 character) {
    if (character >= 0xFF01 && character <= 0xFF5E) character -= 0xFF01 - '!'; // full-width forms
    return xlate_glyph_code(character);
}

std::vector<u8> xlate_encode(const std::string& text, bool low_byte_first, bool line_feeds) {
    std::vector<u8> bytes;
    for (size_t at = 0; at < text.size();) {
        const u32 character = next_character(text, at);
        if (character == '\r') {
            bytes.insert(bytes.end(), {0x10, 0xFC});
        } else if (character == '\f') {
            bytes.insert(bytes.end(), {0x30, 0xFC});
        } else if (character == '\n') {
            if (line_feeds) bytes.insert(bytes.end(), {0xFE, 0xFF});
        } else {
            const u16 code = glyph_of(character);
            const u8 high = code >> 8, low = (u8)code;
            bytes.insert(bytes.end(), {low_byte_first ? low : high, low_byte_first ? high : low});
        }
    }
    return bytes;
}
