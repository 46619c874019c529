// JSON in a caller's buffer. A piece that doesn't fit is left out whole, so that the text stays valid
// at any size.
#pragma once

#include <string>

struct JsonText {
    char* buffer;
    int size;
    int room_for_end; // characters that only end() may use
    int length = 0;

    bool add(const char* format, ...) __attribute__((format(printf, 2, 3))); // false: left out
    int end(const char* text);                                               // returns the whole length
};

std::string json_escape(const std::string& text);
