// The software renderer: how fast it fills, as a share of what memory takes; what the specialised row loops
// gain over the plain ones on the same packets; and what widescreen play costs a packet.
#include "figures.h"

#include "base/host_services.h"
#include "gpu/gpu.h"
#include "gpu/hud_analysis.h"
#include "gpu/software/backend.h"
#include "gpu/software/surface.h"
#include "gpu/widescreen.h"
#include "gpu/widescreen_hooks.h"

#include <cstdlib>
#include <cstring>
#include <string>
#include <vector>

// Packs a position as the GPU takes it. The mask keeps a negative x out of y: at(-2, 5) is
// 0x0005FFFE.
static u32 at(int x, int y) { return (u32)y << 16 | (x & 0xFFFF); }

static void power_on() {
    gpu_init();
    // The lowest bit is set throughout because a texel of zero is transparent, and skipped pixels
    // would make the fill rate look better than it is.
    for (u32 i = 0; i < VRAM_WIDTH * VRAM_HEIGHT; i++) gpu_vram[i] = (u16)(i * 2654435761u >> 13 | 1);
    for (const u32 word : {0xE3000000u, 0xE4000000u | 511 << 10 | 1023}) gpu_write_gp0(word);
}

static void draw(const std::vector<u32>& words) {
    for (const u32 word : words) gpu_write_gp0(word);
}

// Right-angled triangles with short sides of 200 pixels, half a square each.
static std::vector<u32> triangles(u32 command) {
    // These bits of the command decide which words follow: 0x10 a colour for each corner, 4 a
    // texture coordinate.
    const bool shaded = command & 0x10, textured = command & 4;
    // The first texel word carries the palette's place, column 0 of row 256, and the second the
    // texture page, which starts at x = 640. The coordinates run to 200 like the sides, one texel
    // a pixel.
    const u32 page = 10u << 16, texels[3] = {256u << 22, page | 200, 200 << 8};
    const u32 corners[3] = {at(8, 8), at(208, 8), at(8, 208)};
    std::vector<u32> words;
    for (int i = 0; i < 3; i++) {
        // The first corner's colour shares a word with the command; the others have theirs before
        // the position, and only if shaded.
        if (i == 0)
            words.push_back(command << 24 | 0x808080);
        else if (shaded)
            words.push_back(0x20E0 << 4 * i);
        words.push_back(corners[i]);
        if (textured) words.push_back(texels[i]);
    }
    return words;
}

static double fill_rate(u32 command) { // pixels a second
    const std::vector<u32> packet = triangles(command);
    constexpr int repeats = 400;
    // Half of 200 * 201 is 20100 pixels a triangle, so 400 repeats make 8.04 million pixels a
    // round.
    return repeats * 200 * 201 / 2 / best_seconds(7, [&] {
               for (int i = 0; i < repeats; i++) draw(packet);
           });
}

static double memory_rate() {
    constexpr int repeats = 200;
    // The 1.0 makes the product a double before it is divided.
    return 1.0 * repeats * (VRAM_WIDTH * VRAM_HEIGHT) / best_seconds(7, [] {
               for (int i = 0; i < repeats; i++) {
                   memset(gpu_vram, i, sizeof gpu_vram);
                   // Tells the compiler that the memory is looked at, or it could drop each memset
                   // that the next one overwrites.
                   asm volatile("" ::: "memory");
               }
           });
}

// A frame as racing games draw it: a sky, then small textured, shaded and blended
// pieces, about three layers deep.
static std::vector<u32> typical_frame() {
    // The sky is a plain fill of 320 x 240, which also clears the last frame's picture there.
    std::vector<u32> words{0x02402010, 0, at(320, 240)};
    u32 seed = 1;
    // The range must be a power of two, because range - 1 serves as a mask. The seed starts at 1
    // for each frame built, so the frame is always the same.
    const auto random = [&](u32 range) { return (seed = seed * 1664525 + 1013904223) >> 8 & (range - 1); };
    for (int i = 0; i < 1500; i++) {
        // x goes from 0 to 255, y from 0 to 199 and the size from 6 to 17.
        const int x = (int)random(256), y = (int)random(256) * 200 / 256,
                  size = 6 + (int)random(12 + 4) * 3 / 4;
        const u32 commands[] = {0x2C, 0x3C, 0x2C, 0x34, 0x30, 0x2E, 0x28, 0x64}, command = commands[i % 8];
        // The depth of the texture is 4, 8 or 15 bits; the remainder makes 4 bits twice as
        // frequent as either of the others.
        const u32 clut = 256u << 22, page = (10u | random(4) % 3 << 7) << 16;
        // Coordinates start at 127 at most and grow by 17 at most, so u stays below 256 and never
        // carries into v.
        const u32 u = random(128) | random(128) << 8, far = size | size << 8;
        words.push_back(command << 24 | 0x706050);
        // A rectangle takes a size in place of further corners and has no word for a texture page;
        // it uses the one set before it.
        if (command == 0x64) {
            words.insert(words.end(), {at(x, y), u | clut, at(size, size)});
            continue;
        }
        // Bit 8 makes a polygon of four corners instead of three.
        const int corners = command & 8 ? 4 : 3;
        const u32 places[] = {at(x, y), at(x + size, y + 2), at(x - 2, y + size), at(x + size, y + size + 3)};
        const u32 texels[] = {u | clut, (u + (u32)size) | page, u + (u32)size * 256, u + far};
        for (int corner = 0; corner < corners; corner++) {
            if (corner && command & 0x10) words.push_back(random(1 << 24));
            words.push_back(places[corner]);
            if (command & 4) words.push_back(texels[corner]);
        }
    }
    return words;
}

static double frame_seconds(const std::vector<u32>& frame) {
    return best_seconds(7, [&] { draw(frame); });
}

// Draws the same frame with the specialised loops and the plain ones, checks that the pictures
// agree, and prints both times. Index 0 is the specialised way, 1 the plain one.
static void compare_with_plain_loops() {
    const std::vector<u32> frame = typical_frame();
    const struct {
        const char* name;
        int scale, filter;
    } settings[] = {{"gpu.frame_1x", 1, 0}, {"gpu.frame_4x", 4, 0}, {"gpu.frame_4x_filtered", 4, 1}};
    for (const auto& [name, scale, filter] : settings) {
        std::vector<u16> pictures[2];
        double seconds[2];
        for (const int plain : {0, 1}) {
            sw_set_internal_scale(scale);
            // Both ways have to start from the same VRAM, or the pictures could not be compared.
            power_on();
            sw_set_texture_filter(filter);
            sw_plain_loops = plain;
            draw(frame);
            // The picture is taken after a single frame, before the timed repeats draw over it.
            pictures[plain].assign(gpu_vram, gpu_vram + VRAM_WIDTH * VRAM_HEIGHT);
            seconds[plain] = frame_seconds(frame);
        }
        sw_plain_loops = false;
        // A gain means nothing if the faster way draws something else, so the benchmark fails
        // here.
        if (pictures[0] != pictures[1]) {
            std::fprintf(stderr, "the two ways draw different pictures\n");
            std::exit(1);
        }
        print_figure(name, seconds[0] * 1e3, "ms");
        print_figure((std::string(name) + "_plain_loops").c_str(), seconds[1] * 1e3, "ms");
        print_figure((std::string(name) + "_gain").c_str(), seconds[1] / seconds[0], "times");
    }
    // The packet figures that follow in main are meant for the normal scale.
    sw_set_internal_scale(1);
}

// Small packets, so that the way to the renderer counts and not its pixels.
static double packets_per_second() {
    constexpr int repeats = 20000;
    // Sixteen words in three packets: a flat triangle of four, an 8 x 8 sprite of three and a
    // textured quad of nine. That is why the rate counts 3 * repeats.
    const std::vector<u32> packets{0x20808080, at(20, 20), at(24, 20), at(20, 22), 0x74808080, at(40, 40),
                                   0,          0x2C808080, at(60, 20), 256u << 22, at(64, 21), 10u << 16 | 4,
                                   at(60, 24), 0x0400,     at(65, 25), 0x0404};
    return 3 * repeats / best_seconds(7, [&] {
               for (int i = 0; i < repeats; i++) draw(packets);
           });
}

int main() {
    power_on();
    const double memory = memory_rate();
    // memory_rate has overwritten VRAM, so the textures and the palette must be put back.
    power_on();
    print_figure("gpu.memory_writes", memory / 1e6, "Mpixel/s");
    const struct {
        const char* name;
        u32 command;
    } kinds[] = {{"flat", 0x20},     {"flat_blended", 0x22},     {"shaded", 0x30},
                 {"textured", 0x24}, {"textured_blended", 0x26}, {"shaded_textured", 0x34}};
    for (const auto& [name, command] : kinds) {
        const double rate = fill_rate(command);
        print_figure((std::string("gpu.fill_") + name).c_str(), rate / 1e6, "Mpixel/s");
        // Pixels against pixels written by memset, so 100 would be as fast as plain memory.
        print_figure((std::string("gpu.fill_") + name + "_share").c_str(), 100 * rate / memory,
                     "% of memory writes");
    }
    compare_with_plain_loops();

    // The setting without widescreen comes first, since the modes below are global and are not
    // switched off again.
    power_on();
    print_figure("gpu.packets_widescreen_off", packets_per_second() / 1e6, "M/s");
    gp0_set_word_source(0x1000);
    widescreen_mode = 1, widescreen_ratio_num = 4, widescreen_ratio_den = 3, widescreen_hud_squash = 1;
    print_figure("gpu.packets_widescreen_fixed", packets_per_second() / 1e6, "M/s");
    widescreen_mode = 2, widescreen_ratio_num = widescreen_ratio_den = 1;
    gpu_set_hud_shift_all(1);
    print_figure("gpu.packets_widescreen_adaptive", packets_per_second() / 1e6, "M/s");
    return 0;
}
