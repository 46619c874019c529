// JSON text in a caller's buffer, for reports that a crash handler may write: no allocation, no lock.
// Lists stop while there is still room for their end.
#pragma once

#include <algorithm>
#include <cstdarg>
#include <cstdio>

struct JsonText {
    char* buffer;
    int size;
    int length = 0;

    __attribute__((format(printf, 2, 3))) void add(const char* format, ...) {
        va_list arguments;
        va_start(arguments, format);
        const int wanted = vsnprintf(buffer + length, size - length, format, arguments);
        va_end(arguments);
        length += std::clamp(wanted, 0, std::max(size - length - 1, 0));
    }
    bool room(int margin) const { return length < size - margin; }
};
