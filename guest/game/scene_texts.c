/* Japanese, as games keep it: texts of two bytes a letter that end with 00 or with FF FF, a label of fixed
 * width, and a picture with writing in it. */
#include "letters.h"
#include "scenes.h"
#include "textures.h"

static const char welcome[] =
    "\x83\x73\x83\x93\x83\x68\x83\x8B\x81\x45\x83\x5F\x83\x62\x83\x56\x83\x85\x83\x7D\x83"
    "\x43\x83\x41\x82\xD6"; /* ピンドル・ダッシュマイアへ */
static const char weather[] =
    "\x82\xAB\x82\xE5\x82\xA4\x82\xCD\x8A\x43\x82\xAA\x82\xAB\x82\xEA\x82\xA2\x82\xC5\x82"
    "\xB7\x81\x42"; /* きょうは海がきれいです。 */
static const char advice[] =
    "\x83\x4A\x81\x5B\x83\x75\x82\xCC\x82\xDC\x82\xA6\x82\xC5" /* カーブのまえで */
    "\xFE\xFF"
    "\x83\x41\x83\x4E\x83\x5A\x83\x8B\x82\xF0\x82\xCD\x82\xC8\x82\xB7\x82\xB1\x82\xC6"
    "\x81\x42\xFF\xFF"; /* アクセルをはなすこと。 */

/* かいがんコース; not constant, so that it can be written over like the rest of the game's data. */
u16 course_label[8] = {0x82A9, 0x82A2, 0x82AA, 0x82F1, 0x8352, 0x815B, 0x8358, 0x8140};

static int (*const write_message)(const u8* text, int x, int y, u32 colour) = draw_message;

static void draw_page(void) {
    const u32 white = RGB(128, 128, 128), yellow = RGB(128, 118, 60);
    int y = write_message((const u8*)welcome, 24, 32, yellow);
    y = write_message((const u8*)weather, 24, y + 6, white);
    write_message((const u8*)advice, 24, y + 10, white);
    draw_label(course_label, 8, 24, 146, yellow);
    draw_picture(1, 200, 136, 64, 64, &sign, (struct piece){0, 0, 64, 64});
    draw_rectangle(DEPTHS - 1, 0, 0, SCREEN_WIDTH, SCREEN_HEIGHT, RGB(20, 40, 70));
    draw_rectangle(DEPTHS - 2, 12, 22, 296, 186, RGB(30, 56, 96));
}

u32 scene_texts(void) {
    do {
        draw_page();
    } while (scene_show(HELP_LEAVE));
    return (u32)strlen(welcome);
}
