/*
 * Parses JSON by recursive descent over a cursor that moves past what has been read.
 * ParseJsonValue picks the reader by the next byte and is called again from ParseList and
 * ParseMember for what is nested. The first failure ends the whole parse with false, and what was
 * read until then stays in the output.
 */
#include "work/json.h"

#include <algorithm>
#include <cstdlib>
#include <cstring>

namespace cvf {

// Bounds the recursion, since a long run of opening brackets would otherwise use up the stack.
static const int deepest_level = 64;

static void SkipSpace(JsonCursor& cursor) {
    // strchr also finds the zero that ends its list, so a zero byte in the input is ruled out
    // separately.
    while (cursor.pos < cursor.length && std::strchr(" \t\n\r", cursor.data[cursor.pos]) &&
           cursor.data[cursor.pos])
        cursor.pos++;
}

// The next byte, stepped over; 0 at the end of the input.
static char Take(JsonCursor& cursor) { return cursor.pos < cursor.length ? cursor.data[cursor.pos++] : '\0'; }

// Moves the cursor only on a match, so that the caller can try one word after another. `n` has to
// be the length of `literal`.
static bool ConsumeLiteral(JsonCursor& cursor, size_t n, const char* literal) {
    if (cursor.length - cursor.pos < n || std::memcmp(cursor.data + cursor.pos, literal, n) != 0)
        return false;
    cursor.pos += n;
    return true;
}

static bool ParseHex4(JsonCursor& cursor, uint32_t* out) {
    if (cursor.length - cursor.pos < 4) return false;
    *out = 0;
    for (int i = 0; i < 4; i++) {
        const char* digits = "0123456789abcdef";
        const char digit = cursor.data[cursor.pos];
        // Adding 32 makes a capital small: 'A' is 65, 'a' 97, found at index 10. A zero byte must
        // not reach strchr, which would find the end of the digits.
        const char* found =
            digit ? std::strchr(digits, digit >= 'A' && digit <= 'F' ? digit + 32 : digit) : nullptr;
        if (!found) return false;
        *out = *out << 4 | (uint32_t)(found - digits);
        cursor.pos++;
    }
    return true;
}

static void AppendUtf8(uint32_t code, std::string* out) {
    if (code < 0x80) {
        *out += (char)code;
        return;
    }
    // The number of bytes after the first, each with six bits of the code. 0x20AC needs two and
    // becomes E2 82 AC.
    const int more = code < 0x800 ? 1 : code < 0x10000 ? 2 : 3;
    static const uint32_t lead[] = {0, 0xC0, 0xE0, 0xF0};
    *out += (char)(lead[more] | code >> 6 * more);
    for (int i = more - 1; i >= 0; i--) *out += (char)(0x80 | (code >> 6 * i & 0x3F));
}

// What follows a backslash and a "u". A pair of surrogates is one code point; half a pair is written
// as it is.
static bool ParseCodePoint(JsonCursor& cursor, std::string* out) {
    uint32_t code, low;
    if (!ParseHex4(cursor, &code)) return false;
    if (code >= 0xD800 && code < 0xDC00) {
        // Reads on in a copy, so that a second escape which is no low half stays in place and is
        // read as a character of its own.
        JsonCursor ahead = cursor;
        if (ConsumeLiteral(ahead, 2, "\\u")) {
            if (!ParseHex4(ahead, &low)) return false;
            if (low >= 0xDC00 && low < 0xE000) {
                // D83D and DE00 give 0x10000 + (0x3D << 10) + 0x200 = 0x1F600.
                code = 0x10000 + ((code - 0xD800) << 10) + (low - 0xDC00);
                cursor = ahead;
            }
        }
    }
    AppendUtf8(code, out);
    return true;
}

// The cursor must stand on the opening quote. Bytes outside escapes are copied as they are, so
// UTF-8 passes through unchanged; a text that ends before the closing quote fails.
bool ParseJsonString(JsonCursor& cursor, std::string* out) {
    if (Take(cursor) != '"') return false;
    while (cursor.pos < cursor.length) {
        const char byte = cursor.data[cursor.pos++];
        if (byte == '"') return true;
        if (byte != '\\') {
            *out += byte;
            continue;
        }
        if (cursor.pos == cursor.length) return false;
        const char escape = cursor.data[cursor.pos++];
        // The two run in parallel: 'n' is at index 2, and so is the line feed. Characters not
        // listed, such as the quote, the slash and the backslash, stand for themselves.
        static const char names[] = "bfnrt", bytes[] = "\b\f\n\r\t";
        const char* known = escape ? std::strchr(names, escape) : nullptr;
        if (escape == 'u') {
            if (!ParseCodePoint(cursor, out)) return false;
        } else
            *out += known ? bytes[known - names] : escape;
    }
    return false;
}

// The elements between two brackets; `element` reads one.
template <typename Element> static bool ParseList(JsonCursor& cursor, char end, Element element) {
    // Steps over the opening bracket, which ParseJsonValue has looked at but not taken.
    cursor.pos++;
    SkipSpace(cursor);
    if (cursor.pos < cursor.length && cursor.data[cursor.pos] == end) return cursor.pos++, true;
    for (;;) {
        SkipSpace(cursor);
        // After a comma an element has to follow: in "[1,]" the bracket is read as a value, ends
        // up in ParseNumber and fails there.
        if (!element()) return false;
        SkipSpace(cursor);
        const char next = Take(cursor);
        // At the end of the input Take gives 0, which is neither a comma nor a bracket, so an
        // unclosed list fails.
        if (next != ',') return next == end;
    }
}

static bool ParseMember(JsonCursor& cursor, JsonMember* member, int depth) {
    if (!ParseJsonString(cursor, &member->key)) return false;
    SkipSpace(cursor);
    return Take(cursor) == ':' && ParseJsonValue(cursor, &member->value, depth);
}

static bool ParseNumber(JsonCursor& cursor, JsonValue* out) {
    char digits[33] = {};
    // strtod needs a zero at the end, which the input need not have, so at most 32 bytes are
    // copied and the last one of the buffer stays zero.
    std::memcpy(digits, cursor.data + cursor.pos, std::min(cursor.length - cursor.pos, sizeof(digits) - 1));
    char* end;
    out->number = std::strtod(digits, &end);
    out->kind = JsonKind::Number;
    cursor.pos += (size_t)(end - digits);
    return end != digits;
}

bool ParseJsonValue(JsonCursor& cursor, JsonValue* out, int depth) {
    SkipSpace(cursor);
    // The second test also guards the read of the next byte in the switch.
    if (depth > deepest_level || cursor.pos == cursor.length) return false;
    switch (cursor.data[cursor.pos]) {
    case '"': out->kind = JsonKind::String; return ParseJsonString(cursor, &out->text);
    case '[':
        out->kind = JsonKind::Array;
        // The reference from emplace_back serves only until this element is read; adding the next
        // one may move the items.
        return ParseList(cursor, ']',
                         [&] { return ParseJsonValue(cursor, &out->items.emplace_back(), depth + 1); });
    case '{':
        out->kind = JsonKind::Object;
        return ParseList(cursor, '}',
                         [&] { return ParseMember(cursor, &out->members.emplace_back(), depth + 1); });
    }
    // For null the kind is left alone, so `out` has to come in as a fresh value.
    out->boolean = ConsumeLiteral(cursor, 4, "true");
    if (out->boolean || ConsumeLiteral(cursor, 5, "false"))
        out->kind = JsonKind::Bool;
    else if (!ConsumeLiteral(cursor, 4, "null"))
        return ParseNumber(cursor, out);
    return true;
}

bool ParseJson(std::string_view text, JsonValue* out) {
    JsonCursor cursor = {text.size(), text.data()};
    if (!ParseJsonValue(cursor, out, 0)) return false;
    SkipSpace(cursor);
    // Only white space may follow the value: "1 2" is refused.
    return cursor.pos == cursor.length;
}

const JsonValue* FindJsonMember(const std::vector<JsonMember>& members, std::string_view key) {
    const auto found = std::find_if(members.begin(), members.end(),
                                    [&](const JsonMember& member) { return member.key == key; });
    return found == members.end() ? nullptr : &found->value;
}

std::string JsonMemberString(const std::vector<JsonMember>& members, std::string_view key) {
    const JsonValue* value = FindJsonMember(members, key);
    return value && value->kind == JsonKind::String ? value->text : "";
}

} // namespace cvf
