// movie_maker WIDTH HEIGHT SECTORS [SOUND] < FRAMES > MOVIE.STR
// Packs raw frames (24-bit RGB, sides divisible by 16) into a movie of so many sectors a frame: each frame
// gets the finest quantisation with which it fits. With SOUND (bare samples, 37,800 Hz, stereo, 16 bits) the
// file is a stream for disc_maker: 15 frames a second at double speed, every eighth sector sound.
#include "base/types.h"
#include "movie_format.h"
#include "xa_sound.h"

#include <algorithm>
#include <cmath>
#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <optional>
#include <vector>

static const u8 zigzag[64] = {0,  1,  8,  16, 9,  2,  3,  10, 17, 24, 32, 25, 18, 11, 4,  5,
                              12, 19, 26, 33, 40, 48, 41, 34, 27, 20, 13, 6,  7,  14, 21, 28,
                              35, 42, 49, 56, 57, 50, 43, 36, 29, 22, 15, 23, 30, 37, 44, 51,
                              58, 59, 52, 45, 38, 31, 39, 46, 53, 60, 61, 54, 47, 55, 62, 63};
static const u8 quantisation[64] = {MOVIE_QUANTISATION};
static const movie_code codes[] = {MOVIE_CODES};

struct Bits { // high ones first
    std::vector<u8> bytes;
    int free = 0;

    void put(u32 value, int count) {
        for (int bit = count - 1; bit >= 0; bit--) {
            if (!free) bytes.push_back(0), free = 8;
            bytes.back() |= (u8)((value >> bit & 1) << --free);
        }
    }
};

struct Block {
    float coefficients[64];
};

static Block transform(const float pixels[64]) {
    static float cosines[8][8];
    if (!cosines[0][0])
        for (int u = 0; u < 8; u++)
            for (int x = 0; x < 8; x++)
                cosines[u][x] = (float)(std::cos((2 * x + 1) * u * M_PI / 16) * (u ? 0.5 : std::sqrt(0.125)));
    float rows[64];
    Block block;
    for (int y = 0; y < 8; y++)
        for (int u = 0; u < 8; u++) {
            rows[8 * y + u] = 0;
            for (int x = 0; x < 8; x++) rows[8 * y + u] += pixels[8 * y + x] * cosines[u][x];
        }
    for (int v = 0; v < 8; v++)
        for (int u = 0; u < 8; u++) {
            block.coefficients[8 * v + u] = 0;
            for (int y = 0; y < 8; y++) block.coefficients[8 * v + u] += rows[8 * y + u] * cosines[v][y];
        }
    return block;
}

// The blocks of a macroblock, in the order of the stream: Cr, Cb, then four of brightness.
static void add_macroblock(std::vector<Block>& blocks, const u8* frame, int width, int left, int top) {
    float cr[64] = {}, cb[64] = {}, brightness[4][64];
    for (int y = 0; y < 16; y++)
        for (int x = 0; x < 16; x++) {
            const u8* rgb = frame + 3 * ((top + y) * width + left + x);
            const float luma = 0.299f * rgb[0] + 0.587f * rgb[1] + 0.114f * rgb[2];
            brightness[y / 8 * 2 + x / 8][y % 8 * 8 + x % 8] = luma - 128;
            cr[y / 2 * 8 + x / 2] += (rgb[0] - luma) * 0.713f / 4;
            cb[y / 2 * 8 + x / 2] += (rgb[2] - luma) * 0.564f / 4;
        }
    blocks.push_back(transform(cr));
    blocks.push_back(transform(cb));
    for (const auto& quarter : brightness) blocks.push_back(transform(quarter));
}

static void put_level(Bits& bits, int run, int level) {
    for (const movie_code& code : codes)
        if (code.run == run && code.level == std::abs(level)) {
            bits.put(code.code, code.bits);
            bits.put(level < 0, 1);
            return;
        }
    bits.put(MOVIE_ESCAPE_CODE);
    bits.put((u32)run, 6);
    bits.put((u32)level & 0x3FF, 10);
}

// Answers the number of run-level codes, with the ends of the blocks.
static int put_block(Bits& bits, const Block& block, int scale) {
    int run = 0, count = 2;
    bits.put((u32)std::lround(block.coefficients[0] / 2) & 0x3FF, 10);
    for (int n = 1; n < 64; n++) {
        const float step = (float)quantisation[n] * (float)scale / 8;
        const int level = std::clamp((int)std::lround(block.coefficients[zigzag[n]] / step), -511, 511);
        if (!level) {
            run++;
            continue;
        }
        put_level(bits, run, level);
        run = 0;
        count++;
    }
    bits.put(MOVIE_END_CODE);
    return count;
}

struct Frame {
    std::vector<u8> bytes;
    u16 words, scale;
};

static Frame encode(const std::vector<Block>& blocks, size_t room) {
    for (int scale = 1; scale < 64; scale++) {
        Bits bits;
        int count = 0;
        for (const Block& block : blocks) count += put_block(bits, block, scale);
        bits.bytes.resize((bits.bytes.size() + 3) / 4 * 4 + 4);
        if (bits.bytes.size() + 8 > room) continue;
        for (size_t i = 0; i < bits.bytes.size(); i += 2) std::swap(bits.bytes[i], bits.bytes[i + 1]);
        const u16 words = (u16)((count + 63) / 64 * 32), header[4] = {words, 0x3800, (u16)scale, 2};
        Frame frame{{}, words, (u16)scale};
        frame.bytes.resize(8);
        memcpy(frame.bytes.data(), header, 8);
        frame.bytes.insert(frame.bytes.end(), bits.bytes.begin(), bits.bytes.end());
        return frame;
    }
    fprintf(stderr, "movie_maker: a frame doesn't fit into its sectors\n");
    exit(1);
}

static std::vector<u8> make_sector(const Frame& frame, u32 number, u16 width, u16 height, u16 sector,
                                   u16 sectors) {
    const movie_sector header = {0x0160, 0x8001, sector,      sectors, number,      (u32)frame.bytes.size(),
                                 width,  height, frame.words, 0x3800,  frame.scale, 2,
                                 0};
    static_assert(sizeof header == 32);
    std::vector<u8> data(sizeof header + MOVIE_SECTOR_BYTES);
    memcpy(&data[0], &header, sizeof header);
    const size_t start = (size_t)sector * MOVIE_SECTOR_BYTES;
    if (start < frame.bytes.size())
        memcpy(&data[sizeof header], &frame.bytes[start],
               std::min(frame.bytes.size() - start, (size_t)MOVIE_SECTOR_BYTES));
    return data;
}

static void write(const std::vector<u8>& bytes) { fwrite(bytes.data(), 1, bytes.size(), stdout); }

// Places in the stream are read at a steady pace: each frame gets ten, less those for sound.
class Stream {
  public:
    explicit Stream(std::vector<i16> samples) : sound(std::move(samples)) {}

    void begin_frame(u32 number) {
        while (place < 10 * (number - 1)) put({});
    }
    void put(const std::vector<u8>& data) {
        while (place++ % 8 == 7) write(sound.next_sector());
        const u8 subheader[4] = {1, 0, 0x48, 0}; // real-time data
        std::vector<u8> sector(2336);
        memcpy(&sector[0], subheader, 4);
        memcpy(&sector[4], subheader, 4);
        std::copy(data.begin(), data.end(), sector.begin() + 8);
        write(sector);
    }

  private:
    XaSound sound;
    u32 place = 0;
};

static std::vector<i16> read_samples(const char* path) {
    std::vector<i16> samples;
    FILE* file = fopen(path, "rb");
    if (!file) fprintf(stderr, "movie_maker: cannot read %s\n", path), exit(1);
    i16 buffer[4096];
    for (size_t count; (count = fread(buffer, 2, 4096, file));)
        samples.insert(samples.end(), buffer, buffer + count);
    fclose(file);
    return samples;
}

int main(int argc, char** argv) {
    if (argc != 4 && argc != 5)
        return fprintf(stderr, "movie_maker WIDTH HEIGHT SECTORS [SOUND] < FRAMES > MOVIE.STR\n"), 1;
    const int width = atoi(argv[1]), height = atoi(argv[2]), sectors = atoi(argv[3]);
    std::optional<Stream> stream;
    if (argc == 5) stream.emplace(read_samples(argv[4]));
    std::vector<u8> pixels((size_t)width * (size_t)height * 3);
    for (u32 number = 1; fread(pixels.data(), 1, pixels.size(), stdin) == pixels.size(); number++) {
        std::vector<Block> blocks;
        for (int left = 0; left < width; left += 16)
            for (int top = 0; top < height; top += 16)
                add_macroblock(blocks, pixels.data(), width, left, top);
        const Frame frame = encode(blocks, (size_t)sectors * MOVIE_SECTOR_BYTES);
        if (stream) stream->begin_frame(number);
        for (u16 sector = 0; sector < sectors; sector++) {
            const std::vector<u8> data =
                make_sector(frame, number, (u16)width, (u16)height, sector, (u16)sectors);
            stream ? stream->put(data) : write(data);
        }
    }
    return 0;
}
