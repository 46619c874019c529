// How fast the movie decoder is: frames of 320 x 240 in 24 bits, as a multiple of a movie's 15 a second.
#include "figures.h"
#include "movie/mdec.h"

#include <vector>

int main() {
    enum { DATA = 0x1F801820, BLOCKS = 300 * 6, FRAMES = 30 };
    mdec_init();
    std::vector<u16> codes;
    for (u32 block = 0; block < BLOCKS; block++) {
        codes.push_back((u16)(4 << 10 | (block * 37 & 0xFF)));
        for (u32 value = 0; value < 8; value++)
            codes.push_back((u16)((value & 3) << 10 | ((block + value) & 0x1F)));
        codes.push_back(0xFE00);
    }
    const double seconds = best_seconds(5, [&] {
        for (int frame = 0; frame < FRAMES; frame++) {
            mdec_write(DATA, 0x30000000 | (u32)codes.size() / 2);
            for (size_t i = 0; i < codes.size(); i += 2) mdec_write(DATA, codes[i] | (u32)codes[i + 1] << 16);
            while (mdec_out_pending()) mdec_read(DATA);
        }
    });
    print_figure("mdec.movie_frames", (double)FRAMES / seconds / 15, "x real time");
}
