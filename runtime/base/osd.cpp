// Keeps texts and deadlines, draws text and volume into pixels when they have changed, and says where
// everything belongs on an output of a given size.
#include "base/osd.h"

#include "base/crosshair.h"
#include "base/host_clock.h"

#include <algorithm>
#include <cmath>
#include <cstring>

constexpr i32 TEXT_BYTES = 64, TEXT_HEIGHT = 24, GLYPH = 16, TEXT_WIDTH_MAX = GLYPH * TEXT_BYTES + 8;
constexpr i32 BAR_WIDTH = 32, BAR_HEIGHT = 240, BAR_FRAME = 4, BAR_MS = 2000;
constexpr u32 BACKGROUND = 0xFF202020, FRAME = 0xFFE0E0E0, WHITE = 0xFFFFFFFF;

i32 output_volume = 100;
OsdMenuPicture *osd_rewind_strip, *osd_savestate_menu;
char osd_rewind_key[16], osd_savestate_key[16];

struct Timer {
    bool running;
    u32 deadline;
    void start(i32 ms) { *this = {true, host_ticks() + (u32)ms}; }
    bool is_running() { return running = running && (i32)(deadline - host_ticks()) > 0; }
};

static char toast[TEXT_BYTES], warning[TEXT_BYTES], hint[TEXT_BYTES], status[TEXT_BYTES];
static Timer toast_time, bar_time;
static bool was_shown; // at the last osd_arrange

static struct {
    char text[TEXT_BYTES]; // what the pixels show
    i32 width;
    u32 pixels[TEXT_WIDTH_MAX * TEXT_HEIGHT];
} text_image;

static struct {
    i32 volume = -1;
    u32 pixels[BAR_WIDTH * BAR_HEIGHT];
} bar_image;

// One letter a character: a dash is a dash, whatever else lies beyond ASCII becomes '?' when it is drawn.
static void copy_text(char* to, const char* text) {
    const char* end = to + TEXT_BYTES - 1;
    for (; text && *text && to < end; text++) {
        const bool dash = !strncmp(text, "\u2013", 3) || !strncmp(text, "\u2014", 3);
        *to++ = dash ? '-' : *text;
        while ((text[1] & 0xC0) == 0x80) text++;
    }
    *to = 0;
}

void osd_show_toast(const char* text, i32 duration_ms) {
    if (!text || !*text) return;
    copy_text(toast, text);
    toast_time.start(duration_ms > 0 ? duration_ms : 2000);
}

void osd_set_status(const char* text) { copy_text(status, text); }
void osd_set_hint(const char* text) { copy_text(hint, text); }
void osd_set_warning(const char* text) { copy_text(warning, text); }

i32 volume_get() { return output_volume; }
void volume_set(i32 percent) { output_volume = std::clamp(percent, 0, 100); }
void volume_adjust(i32 delta) {
    volume_set(output_volume + delta);
    bar_time.start(BAR_MS);
}

static const char* shown_text() {
    return toast_time.is_running() ? toast : *warning ? warning : *hint ? hint : status;
}

static void draw_text(const char* text) {
    const i32 length = (i32)strlen(text), width = GLYPH * length + 8;
    copy_text(text_image.text, text);
    text_image.width = width;
    std::fill_n(text_image.pixels, width * TEXT_HEIGHT, BACKGROUND);
    for (i32 y = 0; y < GLYPH; y++)
        for (i32 x = 0; x < GLYPH * length; x++)
            if (osd_glyph(text[x / GLYPH])[y / 2] >> (x % GLYPH / 2) & 1)
                text_image.pixels[(y + 4) * width + x + 4] = WHITE;
}

static void draw_bar() {
    bar_image.volume = output_volume;
    const i32 level = (i32)std::lround(output_volume * (BAR_HEIGHT - 2 * BAR_FRAME) / 100.0);
    for (i32 y = 0; y < BAR_HEIGHT; y++)
        for (i32 x = 0; x < BAR_WIDTH; x++) {
            const bool framed = std::min({x, y, BAR_WIDTH - 1 - x, BAR_HEIGHT - 1 - y}) < BAR_FRAME;
            const bool filled = y >= BAR_HEIGHT - BAR_FRAME - level;
            bar_image.pixels[y * BAR_WIDTH + x] = framed ? FRAME : filled ? WHITE : BACKGROUND;
        }
}

// What stays for long leaves the corners free, where games show place, lap and time.
static OsdElement arrange_text(i32 width, i32 scale) {
    const char* text = shown_text();
    if (strcmp(text, text_image.text) != 0) draw_text(text);
    const float margin = 8.0f * (float)scale, room = (float)width - 2 * margin;
    const float fit = std::min((float)scale, std::max(room, 1.0f) / (float)text_image.width);
    const float text_width = fit * (float)text_image.width;
    const bool in_the_middle = text == hint || text == warning;
    return {
        text_image.pixels,
        text_image.width,
        TEXT_HEIGHT,
        {in_the_middle ? ((float)width - text_width) / 2 : margin, margin, text_width, fit * TEXT_HEIGHT}};
}

// Menus are drawn for 640 x 480. They keep that shape, in the middle of wider outputs; `up` says how far a
// menu has come up from the lower edge.
static void place_menu(OsdElement& menu, i32 width, i32 height, float up) {
    const float scale = std::min((float)width / 640, (float)height / 480);
    const float w = scale * (float)menu.width, h = scale * (float)menu.height;
    menu.place = {((float)width - w) / 2, (float)height - std::round(h * up), w, h};
}

static OsdElement arrange_bar(i32 width, i32 height, i32 scale) {
    if (bar_image.volume != output_volume) draw_bar();
    const i32 margin = 8 * scale, w = BAR_WIDTH * scale, h = BAR_HEIGHT * scale;
    const i32 x = margin + w < width ? width - margin - w : margin;
    const i32 y = h < height ? (height - h) / 2 : margin;
    return {bar_image.pixels, BAR_WIDTH, BAR_HEIGHT, {(float)x, (float)y, (float)w, (float)h}};
}

u32 osd_arrange(i32 width, i32 height, OsdElement* elements) {
    if (width <= 0 || height <= 0) width = 640, height = 480;
    const i32 scale = std::clamp(height / 480, 1, 8);
    u32 count = 0;
    OsdElement menu;
    const float strip = osd_rewind_strip ? osd_rewind_strip(&menu.pixels, &menu.width, &menu.height) : 0;
    if (strip > 0) {
        place_menu(menu, width, height, strip);
        elements[count++] = menu;
    }
    const bool covered =
        osd_savestate_menu && osd_savestate_menu(&menu.pixels, &menu.width, &menu.height) > 0;
    if (covered) {
        place_menu(menu, width, height, 1);
        elements[count++] = menu;
    }
    // What a menu has to say stands over it; lasting lines wait until it has gone.
    if (toast_time.is_running() || (!covered && *shown_text()))
        elements[count++] = arrange_text(width, scale);
    if (bar_time.is_running()) elements[count++] = arrange_bar(width, height, scale);
    was_shown = count > 0;
    return count;
}

static bool is_open(OsdMenuPicture* menu) {
    OsdElement ignored;
    return menu && menu(&ignored.pixels, &ignored.width, &ignored.height) > 0;
}

bool osd_is_active() {
    return was_shown || crosshair_has_moved() || *shown_text() || bar_time.is_running() ||
           is_open(osd_rewind_strip) || is_open(osd_savestate_menu);
}
