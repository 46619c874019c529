/* Shows the race from behind the player's car. The geometry coprocessor turns and projects every point; the
 * depth it finds decides the place in the ordering table. */
#include "course.h"
#include "drawing.h"
#include "race.h"
#include "screen_sites.h"

#define CAMERA_BEHIND 620 /* along the course, 256 = one point */
#define CAMERA_HEIGHT 300
#define PITCH 70
#define POINTS_AHEAD 28
#define HORIZON 96
#define NEAREST 290 /* of the road, in front of the camera */

struct place {
    int x, y, z, heading;
    int side_x, side_z;
};

static struct place camera;
static struct matrix view;
static struct texture asphalt;

/* Between two points everything runs straight. */
static struct place place_on_course(int along, int aside) {
    const struct course_point* a = &course[(along >> 8) & (COURSE_POINTS - 1)];
    const struct course_point* b = &course[((along >> 8) + 1) & (COURSE_POINTS - 1)];
    const int part = along & 255;
    struct place place;
    place.heading = a->heading + (a->bend * part >> 8);
    place.side_x = cosine(place.heading);
    place.side_z = -sine(place.heading);
    place.x = a->x + ((b->x - a->x) * part >> 8) + (place.side_x * aside >> 12);
    place.y = a->y + ((b->y - a->y) * part >> 8);
    place.z = a->z + ((b->z - a->z) * part >> 8) + (place.side_z * aside >> 12);
    return place;
}

/* Looks along the heading and a little down; the screen's y runs downward. */
static void set_view(int heading) {
    const int s = sine(heading), c = cosine(heading), down = sine(PITCH), level = cosine(PITCH);
    const struct matrix turned = {{{(s16)c, 0, (s16)-s},
                                   {(s16)(-down * s >> 12), (s16)-level, (s16)(-down * c >> 12)},
                                   {(s16)(level * s >> 12), (s16)-down, (s16)(level * c >> 12)}}};
    view = turned;
}

static void load_matrix(const struct matrix* matrix) {
    GTE_SET_CONTROL(0, PAIR(matrix->m[0][0], matrix->m[0][1]));
    GTE_SET_CONTROL(1, PAIR(matrix->m[0][2], matrix->m[1][0]));
    GTE_SET_CONTROL(2, PAIR(matrix->m[1][1], matrix->m[1][2]));
    GTE_SET_CONTROL(3, PAIR(matrix->m[2][0], matrix->m[2][1]));
    GTE_SET_CONTROL(4, matrix->m[2][2]);
}

static void load_origin(int x, int y, int z) {
    GTE_SET_CONTROL(5, x);
    GTE_SET_CONTROL(6, y);
    GTE_SET_CONTROL(7, z);
}

/* Where a point of the current matrix lies on the screen; its depth goes to *depth. */
static u32 project(int x, int y, int z, int* depth) {
    GTE_SET(0, PAIR(x, y));
    GTE_SET(1, z);
    GTE_COMMAND(GTE_RTPS);
    *depth = (int)GTE_GET(19);
    return GTE_GET(14);
}

static int screen_y(u32 point) { return (s16)(point >> 16); }
static int screen_x(u32 point) { return (s16)point; }

static void draw_sky(void) {
    const u32 corners[4] = {PAIR(0, 0), PAIR(SCREEN_WIDTH, 0), PAIR(0, HORIZON + 30),
                            PAIR(SCREEN_WIDTH, HORIZON + 30)};
    const u32 colours[4] = {RGB(40, 90, 190), RGB(40, 90, 190), RGB(190, 215, 240), RGB(220, 215, 210)};
    draw_shaded_quad(DEPTHS - 1, corners, colours);
    draw_rectangle(DEPTHS - 2, 0, HORIZON + 8, SCREEN_WIDTH, SCREEN_HEIGHT, RGB(70, 130, 60));
    for (int i = 0; i < 12; i++) {
        const int x = (((i * 343 - camera.heading) & (FULL_TURN - 1)) - FULL_TURN / 2) / 3 + SCREEN_WIDTH / 2;
        const int height = 18 + i * 37 % 25;
        const u32 peak[4] = {PAIR(x, HORIZON + 10 - height), PAIR(x + 70, HORIZON + 10),
                             PAIR(x - 60, HORIZON + 10), PAIR(x + 70, HORIZON + 10)};
        if (on_screen(x + 70) || on_screen(x - 60)) draw_quad(DEPTHS - 2, peak, RGB(110, 125, 150));
    }
}

static void draw_tree(const struct place* ground, int height) {
    int depth;
    const u32 foot = project(ground->x - camera.x, ground->y - camera.y, ground->z - camera.z, &depth);
    if (depth < 200 || depth > 8000) return;
    const int tall = height * 256 / depth, x = screen_x(foot), y = screen_y(foot);
    if (!on_screen(x - tall / 3) && !on_screen(x + tall / 3)) return;
    const u32 crown[4] = {PAIR(x, y - tall), PAIR(x + tall / 3, y - tall / 5),
                          PAIR(x - tall / 3, y - tall / 5), PAIR(x + tall / 3, y - tall / 5)};
    draw_rectangle(depth >> 4, x - tall / 20, y - tall / 5, tall / 10 + 1, tall / 5, RGB(90, 60, 30));
    draw_quad(depth >> 4, crown, RGB(30, 90 + height % 40, 40));
}

struct edge {
    u32 left, right, kerb_left, kerb_right;
    int depth;
};

static struct edge project_edge(int along) {
    const struct place middle = place_on_course(along, 0);
    const int x = middle.x - camera.x, y = middle.y - camera.y, z = middle.z - camera.z;
    const int dx = middle.side_x * ROAD_HALF_WIDTH >> 12, dz = middle.side_z * ROAD_HALF_WIDTH >> 12;
    struct edge edge;
    edge.left = project(x - dx, y, z - dz, &edge.depth);
    edge.right = project(x + dx, y, z + dz, &edge.depth);
    edge.kerb_left = project(x - dx - dx / 7, y, z - dz - dz / 7, &edge.depth);
    edge.kerb_right = project(x + dx + dx / 7, y, z + dz + dz / 7, &edge.depth);
    return edge;
}

static void draw_stretch(int point, const struct edge* near, const struct edge* far) {
    const int depth = far->depth >> 4, even = point & 1;
    const u32 road[4] = {far->left, far->right, near->left, near->right};
    const u32 left[4] = {far->kerb_left, far->left, near->kerb_left, near->left};
    const u32 right[4] = {far->right, far->kerb_right, near->right, near->kerb_right};
    draw_textured_quad(depth, road, &asphalt, UV(0, 0), UV(63, 63));
    draw_quad(depth, left, even ? RGB(220, 220, 220) : RGB(200, 30, 30));
    draw_quad(depth, right, even ? RGB(220, 220, 220) : RGB(200, 30, 30));
    const int top = screen_y(far->left), bottom = screen_y(near->left);
    if (bottom > top && top < SCREEN_HEIGHT)
        draw_rectangle(DEPTHS - 3, 0, top, SCREEN_WIDTH, bottom - top,
                       even ? RGB(80, 145, 65) : RGB(65, 125, 55));
}

static void draw_course(int from) {
    struct edge near = project_edge(from + NEAREST);
    const int first = (from + NEAREST) >> 8;
    for (int point = first + 1; point < first + POINTS_AHEAD; point++) {
        const struct edge far = project_edge(point * 256);
        if (far.depth > 60 && near.depth > 60) draw_stretch(point, &near, &far);
        near = far;
        if (point % 3 || !near_enough(point - first)) continue;
        const struct place tree = place_on_course(point * 256, point & 1 ? 900 : -900);
        draw_tree(&tree, 500 + point * 53 % 300);
    }
}

/* A car: a body, a cabin and four dark wheels. Corners in units of the course; y runs up. */

static const struct vector corners[16] = {
    {-90, 30, -170, 0}, {90, 30, -170, 0}, {-90, 85, -170, 0}, {90, 85, -170, 0},
    {-90, 30, 170, 0},  {90, 30, 170, 0},  {-90, 65, 170, 0},  {90, 65, 170, 0},
    {-70, 130, -70, 0}, {70, 130, -70, 0}, {-70, 130, 30, 0},  {70, 130, 30, 0},
    {-80, 85, -140, 0}, {80, 85, -140, 0}, {-80, 75, 100, 0},  {80, 75, 100, 0},
};

static const struct face {
    u8 corner[4];
    u8 light; /* of 128; above 200 a colour of its own */
} faces[] = {
    {{2, 3, 0, 1}, 100},    {{7, 6, 5, 4}, 120},   {{6, 2, 4, 0}, 80},      {{3, 7, 1, 5}, 80},
    {{6, 7, 2, 3}, 128},    {{8, 9, 12, 13}, 210}, {{11, 10, 15, 14}, 210}, {{10, 8, 14, 12}, 210},
    {{9, 11, 13, 15}, 210}, {{10, 11, 8, 9}, 115},
};

static u32 shade(u32 colour, int light) {
    if (light > 200) return RGB(35, 45, 60);
    return ((colour & 0xFF) * light >> 7) | ((colour >> 8 & 0xFF) * light >> 7) << 8 |
           ((colour >> 16 & 0xFF) * light >> 7) << 16;
}

/* The car's own turn comes before the view's. */
static void set_car_matrix(const struct place* place, int turn) {
    const int s = sine(turn), c = cosine(turn);
    struct matrix both;
    for (int row = 0; row < 3; row++) {
        const s16* from = view.m[row];
        both.m[row][0] = (s16)((from[0] * c - from[2] * s) >> 12);
        both.m[row][1] = from[1];
        both.m[row][2] = (s16)((from[0] * s + from[2] * c) >> 12);
    }
    load_matrix(&view);
    load_origin(0, 0, 0);
    GTE_SET(0, PAIR(place->x - camera.x, place->y - camera.y));
    GTE_SET(1, place->z - camera.z);
    GTE_COMMAND(GTE_ROTATE);
    const int x = (int)GTE_GET(25), y = (int)GTE_GET(26), z = (int)GTE_GET(27);
    load_matrix(&both);
    load_origin(x, y, z);
}

static void draw_car(const struct car* car) {
    const struct place place = place_on_course(car->place, car->aside);
    set_car_matrix(&place, place.heading + car->steer / 3);
    u32 points[16];
    int depth = 0, nearest = 0x10000;
    for (int i = 0; i < 16; i++) {
        points[i] = project(corners[i].x, corners[i].y, corners[i].z, &depth);
        if (depth < nearest) nearest = depth;
    }
    if (nearest < 150 || nearest > 7500) return;
    for (u32 i = 0; i < sizeof faces / sizeof *faces; i++) {
        const u8* corner = faces[i].corner;
        GTE_SET(12, points[corner[0]]);
        GTE_SET(13, points[corner[1]]);
        GTE_SET(14, points[corner[2]]);
        GTE_COMMAND(GTE_NCLIP);
        if ((int)GTE_GET(24) <= 0) continue;
        const u32 quad[4] = {points[corner[0]], points[corner[1]], points[corner[2]], points[corner[3]]};
        draw_quad((nearest >> 4) - (i > 4), quad, shade(car->colour, faces[i].light));
    }
    const u32 shadow[4] = {points[4], points[5], points[0], points[1]};
    draw_quad((nearest >> 4) + 1, shadow, RGB(25, 25, 25));
}

static void draw_numbers(void) {
    const u32 white = RGB(128, 128, 128), yellow = RGB(128, 120, 20);
    draw_text(8, 10, white, "LAP %d/%d", race.player.laps + 1, LAPS);
    draw_text(232, 10, white, "%d KM/H", race.player.speed / 4);
    if (race.best_lap) draw_text(8, 22, yellow, "BEST %d.%d", race.best_lap / 30, race.best_lap % 30 / 3);
    if (race.demo && race.steps & 16) draw_text(112, 60, yellow, "PRESS START");
    if (!race.demo && race.player.laps >= LAPS) draw_text(124, 60, yellow, "FINISH!");
}

void race_view_start(void) {
    static u8 texels[64][64];
    static const u16 greys[16] = {0x2529, 0x294A, 0x2D6B, 0x318C, 0x6739};
    u32 random = 99;
    for (int v = 0; v < 64; v++)
        for (int u = 0; u < 64; u++) {
            random = random * 1103515245 + 12345;
            texels[v][u] = (u8)(u >= 31 && u < 33 && v < 32 ? 4 : random >> 30);
        }
    asphalt = texture_load(0, texels, greys);
}

void race_draw(void) {
    const int from = (race.player.place - CAMERA_BEHIND) & (COURSE_POINTS * 256 - 1);
    camera = place_on_course(from, race.player.aside * 3 / 4);
    camera.y += CAMERA_HEIGHT;
    set_view(camera.heading);
    load_matrix(&view);
    load_origin(0, 0, 0);
    GTE_SET_CONTROL(24, SCREEN_WIDTH / 2 << 16);
    GTE_SET_CONTROL(25, (HORIZON + 20) << 16);
    GTE_SET_CONTROL(26, 256);
    draw_sky();
    draw_course(from);
    draw_car(&race.rival);
    draw_car(&race.player);
    draw_numbers();
}
