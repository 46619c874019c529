#include "states/menu_canvas.h"

#include "base/letter_case.h"
#include "base/osd.h"

#include <algorithm>
#include <cctype>

void MenuCanvas::fill(i32 x, i32 y, i32 w, i32 h, u32 colour) {
    const i32 left = std::clamp(x, 0, width), right = std::clamp(x + w, left, width);
    for (i32 row = std::max(y, 0); row < std::min(y + h, height); row++)
        std::fill(pixels + row * width + left, pixels + row * width + right, colour);
}

void MenuCanvas::text(i32 x, i32 y, const char* text, u32 colour, i32 scale) {
    for (; *text; text++, x += 8 * scale) {
        const u8* glyph = osd_glyph(ascii_upper(*text));
        for (i32 bit = 0; bit < 64; bit++)
            if (glyph[bit / 8] >> bit % 8 & 1)
                fill(x + bit % 8 * scale, y + bit / 8 * scale, scale, scale, colour);
    }
}

void MenuCanvas::picture(i32 x, i32 y, i32 w, i32 h, const u32* from, i32 from_width, i32 from_height) {
    for (i32 row = 0; row < h; row++)
        for (i32 column = std::max(0, -x); column < std::min(w, width - x); column++)
            pixels[(y + row) * width + x + column] =
                from[row * from_height / h * from_width + column * from_width / w] | 0xFF000000;
}
