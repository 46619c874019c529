// Reads the INI-style host files.
#pragma once

#include "base/letter_case.h"

#include <cctype>
#include <filesystem>
#include <fstream>
#include <string>

inline std::string string_trimmed(const std::string& text) {
    size_t first = 0, last = text.size();
    while (first < last && isspace((unsigned char)text[first])) first++;
    while (last > first && isspace((unsigned char)text[last - 1])) last--;
    return text.substr(first, last - first);
}

// Where the first of several keys ends. Two keys have a comma in their names: ",, Keypad ," names both.
inline size_t comma_between_keys(const std::string& keys) {
    const std::string text = ascii_lower(keys);
    const size_t name = text.starts_with(",") ? 1 : text.starts_with("keypad ,") ? 8 : 0;
    const size_t next = text.find(',', name);
    return next != std::string::npos || text.size() == name ? next : text.find(',');
}

// Calls entry(section, key, value) for each line with "=", its key in lower case, and with an empty key for
// each section's header. Lines that begin with # or ; are comments.
template <typename Entry> void read_ini(std::istream& text, Entry entry) {
    std::string section;
    if (text.peek() == 0xEF) text.ignore(3); // the byte order mark with which some editors begin a file
    for (std::string line; std::getline(text, line);) {
        line = string_trimmed(line);
        const size_t equals = line.find('=');
        if (line.empty() || line[0] == '#' || line[0] == ';') continue;
        if (line[0] == '[') {
            section = string_trimmed(line.substr(1, line.find(']') - 1));
            entry(section, std::string(), std::string());
        } else if (equals != std::string::npos) {
            entry(section, ascii_lower(string_trimmed(line.substr(0, equals))),
                  string_trimmed(line.substr(equals + 1)));
        }
    }
}

// Answers whether the file could be opened.
template <typename Entry> bool read_ini(const std::filesystem::path& path, Entry entry) {
    std::ifstream file(path);
    read_ini(file, entry);
    return file.is_open();
}
