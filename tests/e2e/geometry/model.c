/* Draws the scene as games do: the GTE projects into packets in memory, an ordering table sorts them, and DMA
 * hands them to the GPU. */
#include "gte.h"
#include "hardware.h"
#include "scene.h"

/* Renders a striped ring above a chequered road into a list of GPU packets and sends it off in one
   go. main uploads the texture, links the empty ordering table, loads a view into the GTE and then
   lets the draw functions project corners and build packets at the shared pointer packet. send
   hangs a finished packet into a slot and moves the pointer on. A view must be loaded before
   anything is drawn with it, and the DMA starts only when the table is complete. */
struct point {
    short x, y, z, unused;
};

enum { RING = 24, SIDES = 12, SLOTS = 512 };
static struct point points[RING][SIDES], normals[RING][SIDES];
static u32 slots[SLOTS + 1]; /* each draws before the one below it; the last draws first */
/* Must hold the whole scene, as send does not check: at most 24 * 12 faces of 9 words, or 2592,
   and 10 words for each tile. */
static u32 packets[16384], *packet;

/* Sweeps a circle of radius 200 around a larger one of 560. Both a full turn and the value one are
   4096, hence the shifts by 12. At across = 0 the radius is 560 + 200 = 760, and half a turn on it
   is 360. The normals leave out the radius and have a length of about 4096. */
static void make_ring(void) {
    for (int i = 0; i < RING; i++)
        for (int j = 0; j < SIDES; j++) {
            const int around = 4096 * i / RING, across = 4096 * j / SIDES;
            const int out = cosine(across), radius = 560 + 200 * out / 4096;
            points[i][j] =
                (struct point){(short)(radius * cosine(around) >> 12), (short)(radius * sine(around) >> 12),
                               (short)(200 * sine(across) >> 12), 0};
            normals[i][j] = (struct point){(short)(out * cosine(around) >> 12),
                                           (short)(out * sine(around) >> 12), (short)sine(across), 0};
        }
}

/* The mask keeps the sign bits of a negative low half out of the high one: pair(-1, 2) is
   0x0002FFFF. */
static u32 pair(int low, int high) { return (u32)high << 16 | (low & 0xFFFF); }

static void look(struct view view) {
    const short* m = view.matrix[0];
    GTE_SET_CONTROL(0, pair(m[0], m[1]));
    GTE_SET_CONTROL(1, pair(m[2], m[3]));
    GTE_SET_CONTROL(2, pair(m[4], m[5]));
    GTE_SET_CONTROL(3, pair(m[6], m[7]));
    GTE_SET_CONTROL(4, m[8]);
    GTE_SET_CONTROL(5, view.move[0]);
    GTE_SET_CONTROL(6, view.move[1]);
    GTE_SET_CONTROL(7, view.move[2]);
}

/* One white light from the upper left, turned against the model, and some from everywhere. */
static void light(struct view view) {
    /* The length is about 4102, close to the 4096 that stands for one. Turning it by the
       transposed matrix brings it into the model's space, so the normals can be used as they were
       made. */
    const int from[3] = {-2300, -2300, -2500};
    int l[3];
    for (int i = 0; i < 3; i++)
        l[i] =
            (view.matrix[0][i] * from[0] + view.matrix[1][i] * from[1] + view.matrix[2][i] * from[2]) >> 12;
    GTE_SET_CONTROL(8, pair(l[0], l[1]));
    GTE_SET_CONTROL(9, pair(l[2], 0));
    GTE_SET_CONTROL(16, pair(4096, 0)); /* red, green and blue of light 1 */
    GTE_SET_CONTROL(17, pair(0, 4096));
    GTE_SET_CONTROL(19, pair(4096, 0));
    GTE_SET_CONTROL(13, 1500);
    GTE_SET_CONTROL(14, 1500);
    GTE_SET_CONTROL(15, 1500);
}

/* Reads a point as two words, x and y in the first and z in the second, so struct point has to
   stay 8 bytes long in this order. */
static void load(const struct point* a, const struct point* b, const struct point* c) {
    GTE_LOAD(0, ((const u32*)a)[0]);
    GTE_LOAD(1, ((const u32*)a)[1]);
    GTE_LOAD(2, ((const u32*)b)[0]);
    GTE_LOAD(3, ((const u32*)b)[1]);
    GTE_LOAD(4, ((const u32*)c)[0]);
    GTE_LOAD(5, ((const u32*)c)[1]);
}

/* Puts the packet at the head of its slot: its header takes over the old link, and the slot then
   points at it. Within a slot, the packet sent last is therefore drawn first. The top byte counts
   the words after the header, so 8 words move the pointer on by 9. */
static void send(int words, u32 slot) {
    packet[0] = (u32)words << 24 | slots[slot];
    slots[slot] = (u32)packet & 0xFFFFFF;
    packet += 1 + words;
}

static void draw_ring_face(int i, int j) {
    const int i2 = (i + 1) % RING, j2 = (j + 1) % SIDES;
    load(&points[i][j], &points[i2][j], &points[i][j2]);
    GTE_COMMAND(GTE_RTPT);
    GTE_COMMAND(GTE_NCLIP);
    /* A face turned away, or seen edge-on, is dropped. The pointer has not moved, so the next face
       writes over this one. */
    if ((int)GTE_GET(24) <= 0) return;
    /* These three have to be stored before the fourth corner is projected, because that pushes its
       position into register 14 and shifts the others down. */
    GTE_STORE(12, packet[2]);
    GTE_STORE(13, packet[4]);
    GTE_STORE(14, packet[6]);
    /* RTPS projects only the first of the three vectors, so the other two merely repeat it. Its
       depth joins the three from before, and AVSZ4 needs all four. */
    load(&points[i2][j2], &points[i2][j2], &points[i2][j2]);
    GTE_COMMAND(GTE_RTPS);
    GTE_STORE(14, packet[8]);
    GTE_COMMAND(GTE_AVSZ4);
    const u32 slot = GTE_GET(7);

    /* The command byte 0x38 passes through the lighting with the colour, so register 20 already
       gives packet[1] its command. The colour changes every two segments: i = 0 and 1 are light, 2
       and 3 are not. */
    GTE_SET(6, 0x38000000 | (i & 2 ? 0x3060F0 : 0xE0E0E0)); /* shaded quad */
    load(&normals[i][j], &normals[i2][j], &normals[i][j2]);
    GTE_COMMAND(GTE_NCCT);
    GTE_STORE(20, packet[1]);
    GTE_STORE(21, packet[3]);
    GTE_STORE(22, packet[5]);
    load(&normals[i2][j2], &normals[i2][j2], &normals[i2][j2]);
    GTE_COMMAND(GTE_NCCS);
    GTE_STORE(22, packet[7]);
    if (slot < SLOTS) send(8, slot);
}

static void draw_tile(int column, int row) {
    const int x = (column - TILES_ACROSS / 2) * TILE, z = (row - TILES_AHEAD / 2) * TILE;
    const struct point a = {(short)x, 0, (short)(z + TILE), 0},
                       b = {(short)(x + TILE), 0, (short)(z + TILE), 0};
    const struct point c = {(short)x, 0, (short)z, 0}, d = {(short)(x + TILE), 0, (short)z, 0};
    /* Texture coordinates have v in the second byte and u in the lowest. The page goes into the
       upper half of the second corner's word, where the GPU looks for it. */
    const u32 page = 10 | 2 << 7, edge = (u32)TEXTURE - 1; /* column 640, 15-bit texels */
    load(&a, &b, &c);
    GTE_COMMAND(GTE_RTPT);
    packet[1] = 0x2D000000; /* textured quad as it is */
    GTE_STORE(12, packet[2]);
    packet[3] = edge << 8;
    GTE_STORE(13, packet[4]);
    packet[5] = page << 16 | edge << 8 | edge;
    GTE_STORE(14, packet[6]);
    packet[7] = 0;
    load(&d, &d, &d);
    GTE_COMMAND(GTE_RTPS);
    GTE_STORE(14, packet[8]);
    packet[9] = edge;
    /* All tiles share the farthest slot used, so ring faces in lower slots are drawn over the road
       whatever the tiles' own depth. */
    send(9, SLOTS - 1);
}

static void upload_texture(void) {
    GP0 = 0xA0000000;
    GP0 = 640;
    GP0 = TEXTURE << 16 | TEXTURE;
    for (int v = 0; v < TEXTURE; v++)
        for (int u = 0; u < TEXTURE; u += 2) GP0 = pattern_is_light(u, v) ? 0x6F7B6F7B : 0x25292529;
}

/* Angle of the ring; negative = only the road. */
int main(int angle) {
    upload_texture();
    GTE_SET_CONTROL(24, 160 << 16);
    GTE_SET_CONTROL(25, 120 << 16);
    GTE_SET_CONTROL(26, DISTANCE);
    /* AVSZ4 multiplies the sum of four depths by this 64 and divides by 4096. Four corners at 2200
       add up to 8800 and land in slot 137. */
    GTE_SET_CONTROL(30, 4096 / 4 / 16); /* ZSF4: a slot for 16 units of depth */
    /* Links each slot to the one below with a word count of zero, so the DMA walks through empty
       slots without sending anything. Slot 0 ends the list. */
    for (int i = 1; i <= SLOTS; i++) slots[i] = (u32)&slots[i - 1] & 0xFFFFFF;
    slots[0] = 0xFFFFFF;
    packet = packets;

    look(road_view());
    for (int row = 0; row < TILES_AHEAD; row++)
        for (int column = 0; column < TILES_ACROSS; column++) draw_tile(column, row);
    if (angle >= 0) {
        const struct view view = view_of(angle, 300, 0, -150, 2200);
        make_ring();
        look(view);
        light(view);
        for (int i = 0; i < RING; i++)
            for (int j = 0; j < SIDES; j++) draw_ring_face(i, j);
    }

    GP1 = 0x04000002; /* from memory to the GPU */
    DPCR |= 8u << 4 * DMA_GPU;
    DMA_ADDRESS(DMA_GPU) = (u32)&slots[SLOTS];
    DMA_BLOCKS(DMA_GPU) = 0;
    DMA_CONTROL(DMA_GPU) = 0x01000401;
    /* The caller reads the picture as soon as main returns, so the transfer has to be finished by
       then. */
    while (DMA_CONTROL(DMA_GPU) & DMA_BUSY) {
    }
    return 0;
}
