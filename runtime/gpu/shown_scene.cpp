/*
 * Remembers, in blocks of 64 columns by one line, which parts of VRAM hold a scene, so that the
 * display can stay wide after the game has turned to 2D. note_drawing clears the marks of the
 * drawing area when a new picture begins, note_scene sets them and note_flat_pixels clears them.
 * For the same packet note_drawing has to come first, or it could wipe out the mark just set. The
 * two display queries at the end read the marks.
 */
#include "gpu/shown_scene.h"

#include "base/host_services.h"
#include "gpu/display.h"
#include "gpu/gpu_state.h"
#include "gpu/widescreen.h"

#include <array>

enum : u32 { PATIENCE = 46, SLOWEST_GAME = 4 }; // frames

static struct {
    std::array<u16, VRAM_HEIGHT> rows; // a bit for each 64 columns
    u32 frame;                         // when a scene was drawn last
    i32 display_width;                 // then
} scenes;

// Bits wrap as VRAM does: x = 960 and width = 128 touch columns 15 and 16, giving bits 15 and 0.
static u32 columns_of(int x, int width) {
    u32 columns = 0;
    for (int column = x / 64; column <= (x + width - 1) / 64; column++) columns |= 1u << (column & 15);
    return columns;
}

static void mark(int x, int y, int width, int height, bool scene) {
    const u32 columns = columns_of(x, width);
    for (int row = y; row < y + height; row++) {
        u16& drawn = scenes.rows[(size_t)row % VRAM_HEIGHT];
        drawn = (u16)(scene ? drawn | columns : drawn & ~columns);
    }
}

static void mark_drawing_area(bool scene) {
    const int x = (int)gpu.draw_area_x1, y = (int)gpu.draw_area_y1;
    mark(x, y, (int)gpu.draw_area_x2 - x + 1, (int)gpu.draw_area_y2 - y + 1, scene);
}

void note_flat_pixels(int x, int y, int width, int height) { mark(x, y, width, height, false); }

// A picture is flat until it proves to be a scene's, and may take several frames.
void note_drawing() {
    static std::array<u32, 5> last; // area, and pictures shown until then
    static u32 last_frame;
    const std::array<u32, 5> now = {gpu.draw_area_x1, gpu.draw_area_y1, gpu.draw_area_x2, gpu.draw_area_y2,
                                    (u32)gpu_display_start_change_count()};
    const u32 frame = (u32)frame_number;
    // With a scene noted in frame 100, an unchanged area and display start keep the marks up to
    // frame 104; the first drawing in frame 105 clears them.
    if (now == last && (frame == last_frame || frame - scenes.frame <= SLOWEST_GAME)) return;
    last = now, last_frame = frame;
    mark_drawing_area(false);
}

void note_scene() {
    if (widescreen_is_2d_screen()) return;
    mark_drawing_area(true);
    scenes.frame = (u32)frame_number;
    scenes.display_width = gpu_display_width();
}

void forget_drawn_scenes() { scenes = {}; }

static bool shows_scene_of_before() {
    DisplayGeometry display;
    get_display_geometry(&display);
    if (display.colour24 || widescreen_native_wide || widescreen_mod_decides() ||
        (u32)frame_number - scenes.frame >= PATIENCE || gpu_display_width() != scenes.display_width)
        return false;
    const u32 columns = columns_of(display.x, display.width);
    // One unmarked block in the displayed rows is enough to call the picture flat.
    for (int row = display.y; row < display.y + display.height; row++)
        if ((scenes.rows[(size_t)row % VRAM_HEIGHT] & columns) != columns) return false;
    return true;
}

bool display_shows_2d() { return widescreen_is_2d_screen() && !shows_scene_of_before(); }

i32 displayed_extra_width() {
    return widescreen_mode == 2 && !display_shows_2d() ? 2 * widescreen_margin() : 0;
}
