// Text helpers of the INI-style host files.
#pragma once

#include <cctype>
#include <string>

inline std::string string_trimmed(const std::string& text) {
    size_t first = 0, last = text.size();
    while (first < last && isspace((unsigned char)text[first])) first++;
    while (last > first && isspace((unsigned char)text[last - 1])) last--;
    return text.substr(first, last - first);
}

inline std::string string_lower(std::string text) {
    for (char& letter : text) letter = (char)tolower((unsigned char)letter);
    return text;
}
