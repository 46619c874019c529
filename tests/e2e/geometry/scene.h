/* The scene that the console draws and the host judges: a road of tiles, seen from above, and a ring over it.
 * Whole numbers only, so that both see the same one. 4096 is one, and a full turn. */
#ifndef SCENE_H
#define SCENE_H

static const int DISTANCE = 220; /* of the projection plane, in pixels */
static const int TILES_ACROSS = 4, TILES_AHEAD = 6;
static const int TILE = 1024;  /* side; one texture each */
static const int TEXTURE = 64; /* texels */
static const int SQUARE = 16;  /* of the pattern, in texels */

struct view {
    short matrix[3][3];
    int move[3];
};

static inline int sine(int angle) {
    const int half = angle & 2047, bow = half * (2048 - half);
    const int value = (bow >> 6 << 16) / ((5 * 2048 * 2048 - 4 * bow) >> 6);
    return angle & 2048 ? -value : value;
}
static inline int cosine(int angle) { return sine(angle + 1024); }

/* Turned by `turn` about the vertical, then looked at from `pitch` above. */
static inline struct view view_of(int turn, int pitch, int x, int y, int z) {
    const int s = sine(turn), c = cosine(turn), sp = sine(pitch), cp = cosine(pitch);
    const struct view view = {{{(short)c, 0, (short)s},
                               {(short)(sp * s >> 12), (short)cp, (short)(-(sp * c) >> 12)},
                               {(short)(-(cp * s) >> 12), (short)sp, (short)(cp * c >> 12)}},
                              {x, y, z}};
    return view;
}

static inline struct view road_view(void) { return view_of(100, 220, 150, 500, 4100); }

static inline int pattern_is_light(int u, int v) { return (u / SQUARE + v / SQUARE) & 1; }

#endif
