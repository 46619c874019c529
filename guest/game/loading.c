#include "loading.h"

#include "letters.h"

#define BAR_WIDTH 200

void loading_show(const char* name, int done, int all) {
    const int left = (SCREEN_WIDTH - BAR_WIDTH) / 2;
    draw_title(SCREEN_WIDTH / 2 - 8 * strlen(name), 88, 2, RGB(128, 128, 128), name);
    draw_text(132, 144, RGB(100, 110, 128), "LOADING");
    draw_rectangle(2, left, 124, BAR_WIDTH * done / all, 8, RGB(90, 200, 255));
    draw_rectangle(3, left - 2, 122, BAR_WIDTH + 4, 12, RGB(50, 60, 80));
    draw_rectangle(DEPTHS - 1, 0, 0, SCREEN_WIDTH, SCREEN_HEIGHT, RGB(8, 12, 24));
    drawing_show();
}
