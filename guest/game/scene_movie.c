/* Plays the disc's movie: sectors come through the BIOS, the processor unpacks the codes, and DMA feeds and
 * empties the movie decoder, a column of macroblocks at a time. */
#include "drawing.h"
#include "hardware.h"
#include "movie_codes.h"
#include "movie_format.h"
#include "scenes.h"

#define MDEC_DATA REGISTER32(0x1F801820)
#define MDEC_CONTROL REGISTER32(0x1F801824)
enum { DMA_MDEC_IN, DMA_MDEC_OUT };

#define MOVIE_WIDTH 192
#define MOVIE_HEIGHT 144
#define SECTORS_A_FRAME 5
#define BLOCKS (MOVIE_WIDTH * MOVIE_HEIGHT / 256 * 6)
#define CODES_ROOM 0x8000
#define DECODE_15BIT 0x38000000

static struct {
    struct movie_sector header;
    u8 data[MOVIE_SECTOR_BYTES];
} sectors[SECTORS_A_FRAME];
static u16 frame[SECTORS_A_FRAME * MOVIE_SECTOR_BYTES / 2];
static u16 codes[CODES_ROOM];
static u32 column[16 * MOVIE_HEIGHT / 2];

static void start_decoder(void) {
    static const s16 scale[64] = {MOVIE_SCALE};
    static const u8 quantisation[64] = {MOVIE_QUANTISATION};
    MDEC_CONTROL = 0x80000000;
    MDEC_CONTROL = 0x60000000;
    MDEC_DATA = 0x40000000;
    for (int i = 0; i < 16; i++) MDEC_DATA = ((const u32*)quantisation)[i];
    MDEC_DATA = 0x60000000;
    for (int i = 0; i < 32; i++) MDEC_DATA = ((const u32*)scale)[i];
    DPCR |= 0x88;
}

static void start_transfer(int channel, const void* memory, int words, u32 control) {
    DMA_ADDRESS(channel) = (u32)memory & 0xFFFFFF;
    DMA_BLOCKS(channel) = (u32)words / 32 << 16 | 32;
    DMA_CONTROL(channel) = control;
}

/* Each column of 16 pixels comes out as a picture of its own. */
static u32 show_frame(int halves, u32 sum) {
    MDEC_DATA = DECODE_15BIT | (u32)halves / 2;
    start_transfer(DMA_MDEC_IN, codes, halves / 2, 0x01000201);
    for (int x = 0; x < MOVIE_WIDTH; x += 16) {
        start_transfer(DMA_MDEC_OUT, column, sizeof column / 4, 0x01000200);
        while (DMA_CONTROL(DMA_MDEC_OUT) & DMA_BUSY) {
        }
        for (u32 i = 0; i < sizeof column / 4; i += 61) sum = checksum_add(sum, column[i]);
        GPU_dw((SCREEN_WIDTH - MOVIE_WIDTH) / 2 + x, 48, 16, MOVIE_HEIGHT, column);
    }
    return sum;
}

u32 scene_movie(void) {
    u32 sum = CHECKSUM_START;
    const int file = open("cdrom:\\MOVIE.STR;1", OPEN_READ);
    if (file < 0) return 0;
    gpu_sync();
    start_decoder();
    SendGP1Command(0x05000000);
    while (read(file, sectors, sizeof sectors) == sizeof sectors) {
        for (int i = 0; i < SECTORS_A_FRAME; i++)
            memcpy((u8*)frame + i * MOVIE_SECTOR_BYTES, sectors[i].data, MOVIE_SECTOR_BYTES);
        const int halves = movie_unpack(frame, sizeof frame / 2, BLOCKS, codes, CODES_ROOM);
        if (!halves) break;
        sum = show_frame(halves, sum);
    }
    close(file);
    return sum;
}
