// GP0(E1) bits 12 and 13 on whichever renderer is active: rectangles show their texture backwards.
#pragma once

#include "gpu/gpu.h"
#include "gpu/renderer_backend.h"

#include <gtest/gtest.h>

#include <initializer_list>

// Checks that textured rectangles appear backwards when the mirror bits ask for it. It uploads a
// texture, draws rectangles under the four settings of the two bits and reads the pixels back from
// the active backend, which has to be set up before the call.
inline void expect_mirrored_rectangles() {
    const auto send = [](std::initializer_list<u32> words) {
        for (const u32 word : words) gpu_write_gp0(word);
    };
    // The + 1 keeps a texel from being 0, which the GPU takes for transparent. Coordinates wrap at
    // 256: u = 5 - 6 asks for column 255.
    const auto texel = [](u32 u, u32 v) { return (u16)(((u & 255) | (v & 255) << 8) % 0x7FFF + 1); };
    send({0xA0000000, 512, 256u << 16 | 256});
    for (u32 v = 0; v < 256; v++)
        for (u32 u = 0; u < 256; u += 2) gpu_write_gp0((u32)texel(u + 1, v) << 16 | texel(u, v));

    const struct {
        u32 u, v, w, h;
    } rectangles[] = {{16, 16, 16, 16}, {17, 3, 8, 8}, {4, 2, 31, 7}, {250, 251, 20, 20}};
    for (const auto& r : rectangles)
        for (u32 flips = 0; flips < 4; flips++) {
            send({0xE1000000 | flips << 12 | 2 << 7 | 8, 0x02000000, 0, 64u << 16 | 64});
            send({0x65808080, 8u << 16 | 8, r.v << 8 | r.u, r.h << 16 | r.w});
            int wrong = active_backend->read_pixel(7, 8) + active_backend->read_pixel((int)(8 + r.w), 8);
            for (u32 row = 0; row < r.h; row++)
                for (u32 column = 0; column < r.w; column++) {
                    // Mirrored u starts at the odd neighbour, so 16 gives 17, 16, 15; v starts at
                    // its own value.
                    const u32 u = flips & 1 ? (r.u | 1) - column : r.u + column;
                    const u32 v = flips & 2 ? r.v - row : r.v + row;
                    wrong += active_backend->read_pixel((int)(8 + column), (int)(8 + row)) != texel(u, v);
                }
            EXPECT_EQ(wrong, 0) << r.w << " from " << r.u << ", flips " << flips;
        }
    // Polygons ignore the bits.
    send({0xE1003000 | 2 << 7 | 8, 0x2D808080, 0, 16, 8, 0x01080000 | 24, 8u << 16, 8u << 8 | 16,
          8u << 16 | 8, 8u << 8 | 24});
    EXPECT_EQ(active_backend->read_pixel(3, 2), texel(19, 2));
}
