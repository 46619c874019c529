// What the program shows over the game's picture: a short message, a lasting line, the volume, the menus and
// the light guns' crosshairs. Everybody posts here; the presenter asks osd_arrange for the pictures to draw.
#pragma once

#include "base/types.h"

void osd_show_toast(const char* text, i32 duration_ms); // 0 or less = 2 seconds
void osd_set_status(const char* text);                  // stays until it is null or empty
void osd_set_hint(const char* text);                    // the same, and goes before the status
void osd_set_warning(const char* text);                 // goes before both

extern i32 output_volume; // percent
i32 volume_get();
void volume_set(i32 percent);
void volume_adjust(i32 delta); // and shows it

bool osd_is_active(); // something is shown, or has just gone: the picture needs drawing again

// A menu's picture as 0xAARRGGBB pixels; answers how far it is open, 0 to 1. Set by those who own the menus.
typedef float OsdMenuPicture(const u32** pixels, i32* width, i32* height);
extern OsdMenuPicture* osd_rewind_strip;   // slides up from the lower edge
extern OsdMenuPicture* osd_savestate_menu; // covers everything

extern char osd_rewind_key[16], osd_savestate_key[16]; // the keys that open them, for their help lines

struct OsdElement {
    const u32* pixels;
    i32 width, height;
    struct {
        float x, y, width, height;
    } place; // on the output, to be filled without smoothing
};
enum { OSD_ELEMENTS = 4 };
// What to draw on an output of that size, in this order; answers how many.
u32 osd_arrange(i32 output_width, i32 output_height, OsdElement elements[OSD_ELEMENTS]);

// Eight rows of a printable character, bit 0 leftmost; others look like '?'.
const u8* osd_glyph(char character);
