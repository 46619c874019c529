#include "mods/translations/glyphs.h"

#include <algorithm>
#include <map>
#include <string_view>
#include <utility>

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

enum : u32 { NO_CHARACTER = 0xFFFD };

// The character at `at`, which moves behind it. Longer ones than three bytes are no letters of any game.
static u32 next_character(const std::string& text, size_t& at) {
    const u32 lead = (u8)text[at++];
    const u32 more = lead >= 0xC0 && lead < 0xE0 ? 1 : lead >= 0xE0 && lead < 0xF0 ? 2 : 0;
    if (!more || text.size() - at < more) return lead < 0x80 ? lead : NO_CHARACTER;
    u32 character = lead & (0x3F >> more);
    for (u32 i = 0; i < more; i++) character = character << 6 | ((u8)text[at++] & 0x3F);
    return character;
}

using PlainForms = std::map<u32, const char*>;

static PlainForms read_plain_forms() {
    static const std::pair<const char*, std::u32string_view> rows[] = {
        {"A", U"ÀÁÂÃÄÅĀĂĄ"},
        {"C", U"ÇĆĈĊČ"},
        {"D", U"ÐĎĐ"},
        {"E", U"ÈÉÊËĒĔĖĘĚ"},
        {"G", U"ĜĞĠĢ"},
        {"H", U"ĤĦ"},
        {"I", U"ÌÍÎÏĨĪĬĮİ"},
        {"J", U"Ĵ"},
        {"K", U"Ķ"},
        {"L", U"ĹĻĽĿŁ"},
        {"N", U"ÑŃŅŇ"},
        {"O", U"ÒÓÔÕÖØŌŎŐ"},
        {"R", U"ŔŖŘ"},
        {"S", U"ŚŜŞŠȘ"},
        {"T", U"ŢŤŦȚ"},
        {"U", U"ÙÚÛÜŨŪŬŮŰŲ"},
        {"W", U"Ŵ"},
        {"Y", U"ÝŶŸ"},
        {"Z", U"ŹŻŽ"},
        {"AE", U"Æ"},
        {"OE", U"Œ"},
        {"TH", U"Þ"},
        {"a", U"àáâãäåāăąª"},
        {"c", U"çćĉċč"},
        {"d", U"ðďđ"},
        {"e", U"èéêëēĕėęě"},
        {"g", U"ĝğġģ"},
        {"h", U"ĥħ"},
        {"i", U"ìíîïĩīĭįı"},
        {"j", U"ĵ"},
        {"k", U"ķ"},
        {"l", U"ĺļľŀł"},
        {"n", U"ñńņň"},
        {"o", U"òóôõöøōŏőº°"},
        {"r", U"ŕŗř"},
        {"s", U"śŝşšș"},
        {"t", U"ţťŧț"},
        {"u", U"ùúûüũūŭůűų"},
        {"w", U"ŵ"},
        {"y", U"ýŷÿ"},
        {"z", U"źżž"},
        {"ae", U"æ"},
        {"oe", U"œ"},
        {"th", U"þ"},
        {"ss", U"ß"},
        {"\"", U"“”„«»"},
        {"'", U"‘’‚´"},
        {"-", U"‐‑–—−"},
        {"...", U"…"},
        {"x", U"×"},
        {"!", U"¡"},
        {"?", U"¿"},
        {" ", U"\u3000\u00A0\u2009\u202F"},
    };
    PlainForms forms;
    for (const auto& [plain, characters] : rows)
        for (const char32_t character : characters) forms[character] = plain;
    for (u32 accent = 0x300; accent < 0x370; accent++) forms[accent] = ""; // behind the letter that bears it
    return forms;
}

// Of one character in ASCII; null without any.
static const char* plain_form(u32 character) {
    static const PlainForms forms = read_plain_forms();
    const auto found = forms.find(character);
    return found == forms.end() ? nullptr : found->second;
}

static u32 narrow(u32 character) {
    return character >= 0xFF01 && character <= 0xFF5E ? character - 0xFF01 + '!' : character;
}

bool xlate_has_all_letters(const std::string& text) {
    for (size_t at = 0; at < text.size();)
        if (const u32 character = narrow(next_character(text, at));
            character >= 0x7F && !plain_form(character))
            return false;
    return true;
}

// Of texts of two-byte letters every other byte begins one.
bool has_one_byte_letters(const std::vector<u8>& game_text) {
    const auto leads = std::count_if(game_text.begin(), game_text.end(),
                                     [](u8 byte) { return (byte >= 0x81 && byte <= 0x9F) || byte >= 0xE0; });
    return (size_t)leads * 3 < game_text.size();
}

static void add_letter(std::vector<u8>& bytes, char letter, Letters letters) {
    const u16 code = xlate_glyph_code((u8)letter);
    const u8 high = code >> 8, low = (u8)code;
    if (letters == Letters::one_byte)
        bytes.push_back((u8)letter);
    else if (letters == Letters::low_byte_first)
        bytes.insert(bytes.end(), {low, high});
    else
        bytes.insert(bytes.end(), {high, low});
}

std::vector<u8> xlate_encode(const std::string& text, Letters letters, bool line_feeds) {
    std::vector<u8> bytes;
    for (size_t at = 0; at < text.size();) {
        const u32 character = narrow(next_character(text, at));
        if (character < ' ' && letters == Letters::one_byte) {
            bytes.push_back((u8)character);
        } else if (character == '\r') {
            bytes.insert(bytes.end(), {0x10, 0xFC});
        } else if (character == '\f') {
            bytes.insert(bytes.end(), {0x30, 0xFC});
        } else if (character == '\n') {
            if (line_feeds) bytes.insert(bytes.end(), {0xFE, 0xFF});
        } else if (character < 0x7F) {
            add_letter(bytes, (char)character, letters);
        } else {
            const char* const plain = plain_form(character);
            for (const char* letter = plain ? plain : " "; *letter; letter++)
                add_letter(bytes, *letter, letters);
        }
    }
    return bytes;
}
