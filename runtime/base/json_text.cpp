#include "base/json_text.h"

#include <cstdarg>
#include <cstdio>
#include <cstring>

bool JsonText::add(const char* format, ...) {
    const int room = size - length - room_for_end;
    if (room <= 0) return false;
    va_list arguments;
    va_start(arguments, format);
    const int wanted = vsnprintf(buffer + length, (size_t)room, format, arguments);
    va_end(arguments);
    const bool fits = wanted >= 0 && wanted < room;
    if (fits) length += wanted;
    buffer[length] = 0;
    return fits;
}

int JsonText::end(const char* text) {
    room_for_end = 0;
    add("%s", text);
    return length;
}

std::string json_escape(const std::string& text) {
    std::string out;
    for (const char letter : text) {
        if (letter == '"' || letter == '\\') out += '\\';
        char code[8];
        snprintf(code, sizeof code, "\\u%04x", letter);
        out += letter >= 0 && letter < ' ' ? std::string(code) : std::string(1, letter);
    }
    return out;
}
