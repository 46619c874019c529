/* Works out the course from its shape, which comes from the disc, or is a plain ring without one. */
#include "course.h"

struct course_point course[COURSE_POINTS];

/* Half a turn of the sine is a quotient of two parabolas, right to one part in 600. */
int sine(int angle) {
    const int half = angle & (FULL_TURN / 2 - 1);
    const int arch = half * (FULL_TURN / 2 - half) >> 8;
    const int value = 65536 * arch / (81920 - 4 * arch);
    return angle & FULL_TURN / 2 ? -value : value;
}

int square_root(u32 value) {
    u32 root = 0;
    for (u32 bit = 1u << 30; bit; bit >>= 2) {
        if (value >= root + bit) {
            value -= root + bit;
            root = (root >> 1) + bit;
        } else {
            root >>= 1;
        }
    }
    return (int)root;
}

/* The quarter turn is found by signs, the rest by halving. */
int direction(int x, int z) {
    int low = z >= 0 ? -FULL_TURN / 4 : FULL_TURN / 4, high = low + FULL_TURN / 2;
    while (high - low > 1) {
        const int middle = (low + high) / 2;
        if ((x * (cosine(middle) >> 2)) > (z * (sine(middle) >> 2))) {
            low = middle;
        } else {
            high = middle;
        }
    }
    return low;
}

static void ring(const struct course_services* services, int number, int angle, int position[3]) {
    position[0] = services->sine(angle) * 6;
    position[1] = 0;
    position[2] = services->sine(angle + FULL_TURN / 4) * 6;
}

static course_shape* load_shape(void) {
    const int file = open("cdrom:\\COURSE.BIN;1", OPEN_READ);
    if (file < 0) return ring;
    const int bytes = read(file, (void*)COURSE_CODE_ADDRESS, 2048);
    close(file);
    FlushCache();
    return bytes > 0 ? (course_shape*)COURSE_CODE_ADDRESS : ring;
}

/* Goes once around in short pieces and adds up their length, in 16ths. With a `length` it puts the points
 * down on its way, at equal distances, everything scaled to what they need. */
static int walk(course_shape* shape, int number, int length) {
    static const struct course_services services = {sine};
    int last[3], here[3], walked = 0, placed = 0;
    shape(&services, number, 0, last);
    for (int angle = 8; angle <= FULL_TURN; angle += 8) {
        shape(&services, number, angle & (FULL_TURN - 1), here);
        const int x = here[0] - last[0], z = here[2] - last[2];
        const int piece = square_root((u32)(x * x + z * z) << 8);
        for (; length && placed < COURSE_POINTS && placed * (length / COURSE_POINTS) < walked + piece;
             placed++) {
            const int distance = length / COURSE_POINTS, part = placed * distance - walked;
            struct course_point* point = &course[placed];
            point->x = (16 * last[0] + 16 * x * part / piece) * POINT_DISTANCE / distance;
            point->y = last[1] + (here[1] - last[1]) * part / piece;
            point->z = (16 * last[2] + 16 * z * part / piece) * POINT_DISTANCE / distance;
        }
        walked += piece;
        memcpy(last, here, sizeof last);
    }
    return walked;
}

void course_build(int number) {
    course_shape* shape = load_shape();
    walk(shape, number, walk(shape, number, 0));
    for (int i = 0; i < COURSE_POINTS; i++) {
        struct course_point* point = &course[i];
        const struct course_point* next = &course[(i + 1) % COURSE_POINTS];
        point->heading = (s16)direction(next->x - point->x, next->z - point->z);
        point->side_x = (s16)cosine(point->heading);
        point->side_z = (s16)-sine(point->heading);
    }
    for (int i = 0; i < COURSE_POINTS; i++) {
        const int turn = course[(i + 1) % COURSE_POINTS].heading - course[i].heading;
        course[i].bend = (s16)(((turn + FULL_TURN / 2) & (FULL_TURN - 1)) - FULL_TURN / 2);
    }
}

/* Between two points everything runs straight. */
struct place course_place(int along, int aside) {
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
