/* Waves are worked out, packed into the sound processor's blocks and written into sound RAM, where the voices
 * loop them.
 */
#include "sound.h"

#include "course.h"

#define VOICE(voice, offset) SPU(16 * (voice) + (offset))
enum {
    VOLUME_LEFT = 0,
    VOLUME_RIGHT = 2,
    PITCH = 4,
    START = 6,
    ENVELOPE_LOW = 8,
    ENVELOPE_HIGH = 10,
    LEVEL = 12,
    REPEAT = 14
};
enum {
    SPU_KEY_ON = 0x188,
    SPU_KEY_OFF = 0x18C,
    SPU_NOISE = 0x194,
    SPU_TRANSFER_ADDRESS = 0x1A6,
    SPU_FIFO = 0x1A8,
    SPU_CONTROL = 0x1AA
};
enum { ENGINE = 0, BEEP = 1, TONE = 2, BUMP = 3 }; /* voices */

/* A block holds 28 samples of 4 bits behind its rule and flags. */
#define BLOCK_SAMPLES 28
#define ENGINE_BLOCKS 12
#define STROKE (ENGINE_BLOCKS * BLOCK_SAMPLES / 4)

struct block {
    u8 rule, flags; /* filter and shift; loop start 4, repeat 2, end 1 */
    u8 samples[14];
};
static struct block engine_wave[ENGINE_BLOCKS], tone_wave;
static const struct block beep_wave = {
    2, 7, {0x42, 0x66, 0x45, 0x01, 0xBD, 0x9A, 0xCB, 0x2F, 0x65, 0x46, 0x02, 0xAD, 0xA9, 0xEC}};
enum { WAVES_AT = 0x1000, BEEP_AT = WAVES_AT, TONE_AT = BEEP_AT + 16, ENGINE_AT = TONE_AT + 16 };

/* Packing */

struct history {
    int last, before;
};

/* Packs with one rule and answers how far it is off. */
static u32 try_rule(struct block* block, const s16* wave, int filter, int shift, struct history* history) {
    static const s8 from_last[3] = {0, 60, 115}, from_before[3] = {0, 0, -52};
    int last = history->last, before = history->before;
    u32 error = 0;
    block->rule = (u8)(filter << 4 | shift);
    for (int i = 0; i < BLOCK_SAMPLES; i++) {
        const int guess = (last * from_last[filter] + before * from_before[filter] + 32) >> 6;
        int nibble = ((wave[i] - guess) + (1 << (11 - shift))) >> (12 - shift);
        nibble = nibble > 7 ? 7 : nibble < -8 ? -8 : nibble;
        before = last;
        last = guess + (nibble << (12 - shift));
        error += (u32)(abs(last - wave[i]) >> 2);
        u8* pair = &block->samples[i / 2];
        *pair = (u8)(i & 1 ? *pair | nibble << 4 : nibble & 15);
    }
    history->last = last, history->before = before;
    return error;
}

/* A loop: what comes before its first sample is its end. */
static void pack_loop(struct block* blocks, const s16* wave, int count) {
    struct history history = {wave[count * BLOCK_SAMPLES - 1], wave[count * BLOCK_SAMPLES - 2]};
    for (int n = 0; n < count; n++) {
        u32 least = ~0u;
        struct history best = history;
        for (int filter = 0; filter < 3; filter++)
            for (int shift = 0; shift < 11; shift++) {
                struct block attempt;
                struct history after = history;
                const u32 error = try_rule(&attempt, wave + n * BLOCK_SAMPLES, filter, shift, &after);
                if (error >= least) continue;
                least = error, best = after, blocks[n] = attempt;
            }
        history = best;
        blocks[n].flags = (u8)((n == 0 ? 4 : 0) | (n == count - 1 ? 3 : 2));
    }
}

/* Four strokes a loop, each a thud that rings off; no two quite alike. */
void sound_make_waves(void) {
    static s16 wave[ENGINE_BLOCKS * BLOCK_SAMPLES];
    static const u8 strength[4] = {100, 74, 90, 66};
    u32 random = 7;
    for (int i = 0; i < 4 * STROKE; i++) {
        const int n = i % STROKE, fading = (STROKE - n) * (STROKE - n) / STROKE;
        const int ring = sine(n * FULL_TURN / STROKE) * 2 + sine(n * 3 * FULL_TURN / STROKE) +
                         sine(n * 7 * FULL_TURN / STROKE) / 2;
        random = random * 1103515245 + 12345;
        wave[i] = (s16)((ring * fading / STROKE + (int)(random >> 22) - 512) * strength[i / STROKE] / 60);
    }
    pack_loop(engine_wave, wave, ENGINE_BLOCKS);
    for (int i = 0; i < BLOCK_SAMPLES; i++) wave[i] = (s16)(sine(i * FULL_TURN / BLOCK_SAMPLES) * 6);
    pack_loop(&tone_wave, wave, 1);
}

/* Playing */

static void load_wave(int address, const struct block* blocks, int count) {
    const u16* words = (const u16*)blocks;
    SPU(SPU_TRANSFER_ADDRESS) = (u16)(address / 8);
    SPU(SPU_CONTROL) = 0xC091;
    for (int i = 0; i < 8 * count; i++) {
        SPU(SPU_FIFO) = words[i];
        if (i % 32 == 31) /* the buffer holds 64 bytes */
            while (SPU(0x1AE) & 0x400) {
            }
    }
}

static void play(int voice, int address, int pitch, int volume, u32 envelope) {
    VOICE(voice, VOLUME_LEFT) = VOICE(voice, VOLUME_RIGHT) = (u16)volume;
    VOICE(voice, PITCH) = (u16)pitch;
    VOICE(voice, START) = VOICE(voice, REPEAT) = (u16)(address / 8);
    VOICE(voice, ENVELOPE_LOW) = (u16)envelope;
    VOICE(voice, ENVELOPE_HIGH) = (u16)(envelope >> 16);
    SPU(SPU_KEY_ON + voice / 16 * 2) = (u16)(1 << voice % 16);
}

void sound_start(void) {
    SPU(0x180) = SPU(0x182) = 0x3FFF; /* main volume */
    SPU(0x1A2) = 0xFFFE;              /* the echo writes behind everything else */
    load_wave(BEEP_AT, &beep_wave, 1);
    load_wave(TONE_AT, &tone_wave, 1);
    load_wave(ENGINE_AT, engine_wave, ENGINE_BLOCKS);
    play(ENGINE, ENGINE_AT, 0x100, 0, 0x5FC080FF);
}

void sound_engine(int revolutions, int pulls) {
    VOICE(ENGINE, PITCH) = (u16)(0x140 + revolutions * 5 / 8);
    VOICE(ENGINE, VOLUME_LEFT) = VOICE(ENGINE, VOLUME_RIGHT) = pulls ? 0x3800 : 0x2600;
}
void sound_engine_off(void) { VOICE(ENGINE, VOLUME_LEFT) = VOICE(ENGINE, VOLUME_RIGHT) = 0; }

/* Both are loud at once and then die away, in a tenth of a second or half of that. */
void sound_beep(int pitch) { play(BEEP, BEEP_AT, pitch, 0x1800, 0xCB2580FF); }

void sound_bump(void) {
    SPU(SPU_NOISE) = 1 << BUMP;
    play(BUMP, BEEP_AT, 0x1000, 0x1C00, 0xCA2580FF);
}

void sound_tone(int on) {
    if (on)
        play(TONE, TONE_AT, 2601, 0x2800, 0x1FC080FF); /* 28 samples a wave, 44100 a second */
    else
        sound_release(TONE);
}

void sound_note(int voice, int pitch, int volume) { play(voice, BEEP_AT, pitch, volume, 0x1FC980FF); }
void sound_release(int voice) { SPU(SPU_KEY_OFF + voice / 16 * 2) = (u16)(1 << voice % 16); }
int sound_level(int voice) { return VOICE(voice, LEVEL); }

void sound_read_back(u32 address, u32* target, int words) {
    SPU(SPU_TRANSFER_ADDRESS) = (u16)(address / 8);
    SPU(SPU_CONTROL) |= 0x30;
    DPCR |= 0x80000;
    DMA_ADDRESS(4) = (u32)target & 0xFFFFFF;
    DMA_BLOCKS(4) = (u32)words / 16 << 16 | 16;
    DMA_CONTROL(4) = 0x01000200;
    while (DMA_CONTROL(4) & DMA_BUSY) {
    }
    SPU(SPU_CONTROL) &= ~0x30;
}
