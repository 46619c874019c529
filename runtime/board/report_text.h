// The reports that the program leaves behind are built in static memory and written with plain calls, so that
// a crash handler can do it.
#pragma once

#include "base/types.h"

#include <cstdarg>

// Text in a caller's buffer, which never runs over: what doesn't fit is cut.
struct ReportText {
    char* buffer;
    int size;
    int length = 0;

    void add(const char* format, ...) __attribute__((format(printf, 2, 3)));
    int add_list(const char* format, va_list arguments); // returns how long the text is, uncut
    void add_hex(const u8* bytes, u32 count);
    // "name":{...} with the bytes of main RAM or the scratchpad that stand at a guest address.
    void add_ram_peek(const char* name, u32 address, u32 bytes);

    // Lists stop while there is still room for their end.
    bool room(int margin) const { return length < size - margin; }
    bool write_file(const char* path) const; // false: not all of it is there
};

// Where a peek at the code or data before an address begins.
u32 address_before(u32 address, u32 bytes);
// The word at a guest address in main RAM or the scratchpad; 0 elsewhere.
u32 report_word_at(u32 address);
