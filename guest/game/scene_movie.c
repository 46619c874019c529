/* Plays the disc's movie over the whole screen, in 24-bit colour. The drive reads at a steady pace: its
 * interrupts put the picture's sectors together, while the sound's go straight to the sound processor. The
 * processor unpacks the codes of one frame while the movie decoder works on the one before, fed and emptied
 * by DMA. */
#include "drawing.h"
#include "drive.h"
#include "hardware.h"
#include "movie_codes.h"
#include "movie_format.h"
#include "music.h"
#include "pads.h"
#include "scenes.h"
#include "sound.h"

#define MDEC_DATA REGISTER32(0x1F801820)
#define MDEC_CONTROL REGISTER32(0x1F801824)
enum { DMA_MDEC_IN, DMA_MDEC_OUT };
enum { SET_LOCATION = 0x02, SET_MODE = 0x0E, READ_STREAM = 0x1B, DOUBLE_SPEED_WITH_SOUND = 0xC0 };

#define MOVIE_FILE "cdrom:\\MOVIE.STR;1"
#define SECTORS_A_FRAME 8
#define PLACES_A_FRAME 10 /* on the disc, with the sound's */
#define BLOCKS (SCREEN_WIDTH * SCREEN_HEIGHT / 256 * 6)
#define CODES_ROOM 0x8000
#define DECODE_24BIT 0x30000000
#define COLUMN_WORDS (16 * SCREEN_HEIGHT * 3 / 4)
#define COLUMNS (SCREEN_WIDTH / 16)
#define FRAMES_KEPT 4

/* Frames on their way in. */
static u16 frames[FRAMES_KEPT][SECTORS_A_FRAME * MOVIE_SECTOR_BYTES / 2];
static volatile u32 whole_frames; /* received so far */
static u32 sectors_here;

static u16 codes[2][CODES_ROOM];
static u32 columns[COLUMNS][COLUMN_WORDS]; /* the decoder's pictures of 16 pixels by the screen's height */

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

/* The drive's side */

static void fetch(void* target, int words) {
    DMA_ADDRESS(DMA_CD) = (u32)target & 0xFFFFFF;
    DMA_BLOCKS(DMA_CD) = 0x00010000 | (u32)words;
    DMA_CONTROL(DMA_CD) = 0x11000000;
    while (DMA_CONTROL(DMA_CD) & DMA_BUSY) {
    }
}

static void take_sector(void) {
    struct movie_sector header;
    CD_INDEX = 0;
    CD_REQUEST = 0x80;
    while (!(CD_INDEX & 0x40)) {
    }
    fetch(&header, sizeof header / 4);
    if (header.mark == 0x0160 && header.sector == sectors_here) {
        u16* frame = frames[whole_frames % FRAMES_KEPT];
        fetch(frame + header.sector * MOVIE_SECTOR_BYTES / 2, MOVIE_SECTOR_BYTES / 4);
        if (++sectors_here == header.sectors) {
            sectors_here = 0;
            whole_frames++;
        }
    }
    CD_REQUEST = 0;
}

/* Called at every interrupt. */
static int check_drive(void) {
    if (!interrupt_pending(IRQ_CD)) return 0;
    if (drive_answer() == DRIVE_SECTOR) take_sector();
    drive_forget_answer();
    acknowledge_interrupt(IRQ_CD);
    return 0;
}

static struct chain_element drive_element = {0, 0, check_drive, 0};

static u8 to_bcd(u32 value) { return (u8)(value / 10 << 4 | value % 10); }

static void start_reading(u32 sector) {
    const u32 time = sector + 150; /* two seconds lie before sector 0 */
    const u8 place[3] = {to_bcd(time / 4500), to_bcd(time / 75 % 60), to_bcd(time % 75)};
    const u8 mode = DOUBLE_SPEED_WITH_SOUND;
    whole_frames = sectors_here = 0;
    DPCR |= 8u << 4 * DMA_CD;
    drive_take();
    drive_command(SET_MODE, 1, &mode);
    drive_command(SET_LOCATION, 3, place);
    drive_command(READ_STREAM, 0, 0);
    SysEnqIntRP(0, &drive_element);
    acknowledge_interrupt(IRQ_CD);
    I_MASK |= 1u << IRQ_CD;
}

static void stop_reading(void) {
    drive_take();
    SysDeqIntRP(0, &drive_element);
    drive_give_back();
}

/* The picture's side */

static void start_decoding(const u16* frame_codes, int halves) {
    MDEC_DATA = DECODE_24BIT | (u32)halves / 2;
    start_transfer(DMA_MDEC_IN, frame_codes, halves / 2, 0x01000201);
    start_transfer(DMA_MDEC_OUT, columns, COLUMNS * COLUMN_WORDS, 0x01000200);
}

static u32 put_on_screen(int screen_y, u32 sum) {
    while (DMA_CONTROL(DMA_MDEC_OUT) & DMA_BUSY) {
    }
    for (int i = 0; i < COLUMNS; i++) {
        gpu_send_dma(24 * i, screen_y, 24, SCREEN_HEIGHT, columns[i]);
        for (int word = 0; word < COLUMN_WORDS; word += 61) sum = checksum_add(sum, columns[i][word]);
    }
    gpu_sync();
    return sum;
}

static int frame_arrives(u32 number, u32 give_up) {
    while (whole_frames <= number)
        if ((s32)(give_up - frames_since_start()) <= 0) return 0;
    return 1;
}

/* In each round one frame is unpacked and the one before it is shown. */
static u32 play(u32 frame_count) {
    const u32 give_up = frames_since_start() + frame_count * 4 + 300;
    u32 sum = CHECKSUM_START;
    for (u32 round = 0; round <= frame_count; round++) {
        u16* next = codes[round % 2];
        int halves = 0;
        if (round < frame_count && frame_arrives(round, give_up))
            halves =
                movie_unpack(frames[round % FRAMES_KEPT], sizeof frames[0] / 2, BLOCKS, next, CODES_ROOM);
        const int screen_y = round % 2 ? SCREEN_HEIGHT : 0;
        if (round > 0) sum = put_on_screen(screen_y, sum);
        if (halves) start_decoding(next, halves);
        if (round > 0) {
            wait_frames(1);
            SendGP1Command(0x05000000 | (u32)screen_y << 10);
            if (round == 1) SendGP1Command(0x08000011); /* 24 bits a pixel */
        }
        pads_read();
        if (!halves || player.pressed & (BUTTON_CIRCLE | BUTTON_START)) break;
    }
    while (DMA_CONTROL(DMA_MDEC_OUT) & DMA_BUSY) {
    }
    return sum;
}

u32 scene_movie(void) {
    struct search_entry entry;
    const int sector = CdGetLbn(MOVIE_FILE);
    if (sector < 0 || !firstfile2(MOVIE_FILE, &entry)) return 0;
    gpu_sync();
    start_decoder();
    SPU(SPU_CD_VOLUME) = SPU(SPU_CD_VOLUME + 2) = MUSIC_LOUD;
    start_reading((u32)sector);
    const u32 sum = play(entry.size / 2048 / PLACES_A_FRAME);
    stop_reading();
    drawing_video_mode();
    return sum;
}
