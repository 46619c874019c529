// How fast the sound processor mixes: all voices with reverb as a multiple of real time, and against silence.
#include "figures.h"
#include "sound/spu.h"

static void set(u32 offset, u32 value) { spu_write(0x1F801C00 + offset, value); }

static void play_everything() {
    set(0x1A6, 0x200);
    // One ADPCM block of 16 bytes, at address 0x200, where every voice below starts and repeats.
    for (u32 word : {0x0614u, 0x1234u, 0x5677u, 0x4321u, 0xFEDCu, 0xBA99u, 0xABCDu, 0xEF01u})
        set(0x1A8, word);
    for (u32 i = 0; i < 32; i++) set(0x1C0 + 2 * i, 0x100 + 37 * i);
    set(0x1A2, 0xF000);
    set(0x198, 0xFFFF);
    set(0x19A, 0xFF);
    // The registers of a voice lie 16 bytes after those of the one before. The pitch rises from
    // 0x600 to 0x1307, where 0x1000 plays at 44100 Hz, so the voices step through their samples at
    // different rates.
    for (u32 voice = 0; voice < 24; voice++) {
        const u32 values[] = {0x1000, 0x1800, 0x600 + 0x91 * voice, 0x200, 0x00FF, 0x1FC0, 0, 0x200};
        for (u32 i = 0; i < 8; i++) set(16 * voice + 2 * i, values[i]);
    }
    set(0x188, 0xFFFF);
    set(0x18A, 0xFF);
}

int main() {
    static SpuFrame frames[735];
    // 60 times 735 frames are the 44100 of one second, so 1 / busy is the multiple of real time.
    const auto second = [] {
        for (int i = 0; i < 60; i++) spu_render(frames, 735);
    };
    spu_init();
    set(0x1AA, 0x8080);
    set(0x180, 0x3FFF);
    set(0x182, 0x3FFF);
    // Must come first, as nothing stops the voices again.
    const double silence = best_seconds(20, second);
    play_everything();
    const double busy = best_seconds(20, second);
    print_figure("spu.busy_voices", 1 / busy, "x real time");
    print_figure("spu.busy_against_silence", busy / silence, "times");
}
