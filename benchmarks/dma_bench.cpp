// A display list through DMA against its words written to the GPU one by one, and how often the devices
// stop for it.
#include "figures.h"

#include "board/guest_memory.h"
#include "bus/cycle_clock.h"
#include "bus/dma.h"
#include "bus/dma_log.h"
#include "bus/memory_bus.h"
#include "gpu/gpu.h"
#include "gpu/hud_analysis.h"
#include "gpu/widescreen.h"
#include "processor/power_on.h"

#include <algorithm>
#include <cstring>
#include <vector>

// Small flat triangles and rectangles, as a game's list has them: nodes of three to four words, twenty in
// each slot of the ordering table.
static std::vector<u32> put_list(u32 nodes) {
    // Writes the linked list to guest memory and returns the same packets without their headers,
    // so that both ways send the GPU identical words.
    std::vector<u32> words;
    for (u32 i = 0; i < nodes; i++) {
        // Twenty bytes a node are room for the header and the longest packet, four words.
        const u32 x = i * 7 % 300, y = i * 13 % 200, at = 0x10000 + i * 20;
        // One node in 21 is empty, a bare header as an ordering table's slot is, followed by
        // twenty packets.
        const bool slot = i % 21 == 0;
        const std::vector<u32> packet =
            slot    ? std::vector<u32>{}
            : i % 2 ? std::vector<u32>{0x20FF8040, y << 16 | x, y << 16 | (x + 6), (y + 6) << 16 | x}
                    : std::vector<u32>{0x600080FF, y << 16 | x, 0x00040004};
        // The top byte is the number of words that follow, the rest the address of the next node;
        // 0xFFFFFF ends the list. Node 1, a triangle at 0x10014, gets 0x04010028.
        const u32 header = (u32)packet.size() << 24 | (i + 1 < nodes ? at + 20 : 0xFFFFFF);
        memcpy(guest_ram + at, &header, 4);
        memcpy(guest_ram + at + 4, packet.data(), packet.size() * 4);
        words.insert(words.end(), packet.begin(), packet.end());
    }
    return words;
}

int main() {
    guest_memory_reset();
    psx_clock_reset();
    gpu_init();
    dma_reset();
    // Enables all DMA channels; without it the list would not start.
    psx_write32(0x1F8010F0, 0x0FFFFFFF);
    // Opens the drawing area to all of VRAM and sets the drawing offset to zero.
    for (u32 word : {0xE3000000u, 0xE4000000u | 511 << 10 | 1023, 0xE5000000u}) gpu_write_gp0(word);
    const std::vector<u32> words = put_list(10000);

    const auto draw_list = [] {
        // The address has to be there before the control word, which starts the transfer as a
        // linked list.
        psx_write32(0x1F8010A0, 0x10000);
        psx_write32(0x1F8010A8, 0x01000401);
    };
    // Switches the whole widescreen state: 1 gives a ratio of 4/3 with the HUD squashed, 0 gives
    // 3/3 without.
    const auto look_for_hud = [](int on) {
        widescreen_mode = on, widescreen_ratio_num = 3 + on;
        widescreen_ratio_den = 3;
        widescreen_set_force_3d(1);
        widescreen_set_hud_squash(on);
    };
    DmaListStats before, after;
    dma_get_list_stats(&before);
    const int lists = 100;
    double walk = 1e9, direct = 1e9, analysed = 1e9;
    // The three ways take turns, so that a change in the machine's load meets them all.
    for (int round = 0; round < lists; round++) {
        look_for_hud(1);
        analysed = std::min(analysed, best_seconds(1, draw_list));
        look_for_hud(0);
        walk = std::min(walk, best_seconds(1, draw_list));
        direct = std::min(direct, best_seconds(1, [&] {
                              for (u32 word : words) gpu_write_gp0(word);
                          }));
    }
    dma_get_list_stats(&after);
    // Each round walks the list twice, with and without the analysis, hence 2 * lists. Headers are
    // not among the words.
    print_figure("dma.list_steps_per_word",
                 (double)(after.strides - before.strides) / (2 * lists) / (double)words.size(), "steps");
    print_figure("dma.list_against_plain_writes", walk / direct, "times");
    print_figure("dma.list_with_hud_analysis", analysed / walk, "times");
    print_figure("dma.list_words", (double)words.size() / walk / 1e6, "million/s");
}
