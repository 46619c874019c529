#include "base/jpeg_tables.h"

#include "base/types.h"

bool jpeg_tables_fit(std::string_view jpeg) {
    if (!jpeg.starts_with('\xFF')) return true;
    const auto byte = [&](size_t i) { return i < jpeg.size() ? (size_t)(u8)jpeg[i] : 0; };
    for (size_t at = jpeg.find('\xFF'); at < jpeg.size(); at = jpeg.find('\xFF', at)) {
        while (byte(at) == 0xFF) at++;
        const size_t marker = byte(at++);
        if (marker < 0xC0 || (marker >= 0xD0 && marker <= 0xD9)) continue; // no segment follows
        const size_t end = at + byte(at) * 256 + byte(at + 1);
        for (size_t table = at + 2; marker == 0xC4 && table < end;) {
            size_t codes = 0;
            for (size_t i = 1; i <= 16; i++) codes += byte(table + i);
            if (codes > 256) return false;
            table += 17 + codes;
        }
        at = end;
    }
    return true;
}
