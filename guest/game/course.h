/* The course: a closed line of points, one every 300 units, with the road around it. */
#ifndef COURSE_H
#define COURSE_H

#include "vectors.h"

#define COURSES 2
#define COURSE_POINTS 128 /* a power of two */
#define POINT_DISTANCE 300
#define LAP (COURSE_POINTS * 256)
#define ROAD_HALF_WIDTH 420
#define KERB_WIDTH 60
#define FULL_TURN 4096

struct course_point {
    int x, y, z;
    s16 heading;        /* of the stretch to the next point */
    s16 side_x, side_z; /* one unit to the right of it, 4096 = 1 */
    s16 bend;           /* change of heading up to the next point */
};

extern struct course_point course[COURSE_POINTS];

int sine(int angle); /* 4096 = 1, for a turn of 4096 */
#define cosine(angle) sine((angle) + FULL_TURN / 4)
int direction(int x, int z); /* the angle whose sine and cosine are x and z */
int square_root(u32 value);

void course_build(int number);

/* A spot on the course: 256 = one point along it, units to the right of its middle. */
struct place {
    int x, y, z, heading;
    int side_x, side_z;
};
struct place course_place(int along, int aside);

/* What the file COURSE.BIN on the disc holds: code that says where a course's point lies, loaded above the
 * game. */
#define COURSE_CODE_ADDRESS 0x800C0000
struct course_services {
    int (*sine)(int angle);
};
typedef void course_shape(const struct course_services* services, int number, int angle, int position[3]);

#endif
