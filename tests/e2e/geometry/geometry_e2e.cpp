// A guest program projects a scene and sends it to the GPU. The pictures, whole positions on the left
// and precise ones on the right, stay in OUT_FOLDER; a ray from each pixel tells what the road must
// look like there.
#include "base/png.h"
#include "bus/dma.h"
#include "geometry/perspective.h"
#include "geometry/precision_geometry.h"
#include "gpu/gpu.h"
#include "gpu/software/backend.h"
#include "scene.h"
#include "support/bare_machine.h"

#include <cmath>
#include <filesystem>
#include <gtest/gtest.h>

// Runs a guest program on an emulated machine and measures how far its picture of a road is from
// the exact one. draw sets up the machine, lets the guest render and reads the enlarged picture
// back; road_at works out by ray what a pixel should show, and errors counts the differences. The
// test does this with whole and with precise positions in two aspects, then writes pictures that
// also have the ring for people to compare.
constexpr int WIDTH = 320, HEIGHT = 240, SCALE = 4, ONLY_THE_ROAD = -1;

using Picture = std::vector<u32>; // WIDTH x HEIGHT at SCALE

// Starts from a fresh machine for each picture, so nothing of the one before remains. The scale
// and the precision settings must be in place before the guest runs. The guest returns only after
// its list has reached the GPU, so the picture can be read right after the call.
static Picture draw(int angle, bool precise) {
    bare_machine_power_on();
    dma_reset();
    gpu_init();
    active_backend->set_internal_scale(SCALE);
    const PgxpSettings settings = {precise, precise, 0, 0.5f, 0, 1, 0};
    pgxp_apply_env_overrides(&settings, nullptr);
    // Sets the drawing area to 320 x 240 with no offset and fills it with a dark blue. The guest
    // sets none of this itself. The fill's green is 0x20, or 32, which errors takes for no road.
    for (const u32 word : {0xE3000000u, 0xE4000000u | (HEIGHT - 1) << 10 | (WIDTH - 1), 0xE5000000u,
                           0x02602010u, 0u, (u32)HEIGHT << 16 | WIDTH})
        gpu_write_gp0(word);
    bare_machine_call(bare_machine_load(GUEST_PROGRAM), (u32)angle);
    Picture picture(WIDTH * HEIGHT * SCALE * SCALE);
    active_backend->read_scaled_rgba(picture.data(), WIDTH * SCALE * 4, 0, 0, WIDTH, HEIGHT);
    return picture;
}

// -1 beside the road, 0 dark, 1 light; `factor` as the display's aspect has it.
static int road_at(double px, double py, double factor) {
    const view v = road_view();
    const double ray[3] = {(px - 160) / DISTANCE / factor, (py - 120) / DISTANCE, 1};
    double direction[3] = {}, eye[3] = {};
    for (int i = 0; i < 3; i++)
        for (int j = 0; j < 3; j++) {
            direction[j] += v.matrix[i][j] * ray[i];
            eye[j] -= v.matrix[i][j] * (double)v.move[i] / 4096;
        }
    const double reach = -eye[1] / direction[1];
    // Counts in tiles from the road's corner. The guest halves the tile counts as integers, so
    // both must be even for the two to agree.
    const double x = (eye[0] + reach * direction[0]) / TILE + TILES_ACROSS / 2.0;
    const double z = (eye[2] + reach * direction[2]) / TILE + TILES_AHEAD / 2.0;
    if (reach < 0 || x < 0 || x >= TILES_ACROSS || z < 0 || z >= TILES_AHEAD) return -1;
    // The guest gives a tile's corners the texture coordinates 0 and TEXTURE - 1, so the fraction
    // is stretched over TEXTURE - 1 and not TEXTURE.
    const auto texel = [](double place) { return (int)((place - std::floor(place)) * (TEXTURE - 1)); };
    return pattern_is_light(texel(x), texel(z));
}

// Share of the picture's pixels that are wrong. The console samples at their upper left corner.
static double errors(const Picture& picture, double factor) {
    int wrong = 0;
    for (int y = 0; y < HEIGHT * SCALE; y++)
        for (int x = 0; x < WIDTH * SCALE; x++) {
            const u32 green = picture[(size_t)y * WIDTH * SCALE + x] >> 8 & 0xFF;
            // The thresholds lie between the three greens in the picture: 32 for the fill, about
            // 72 for dark texels and about 216 for light ones.
            const int seen = green > 160 ? 1 : green > 60 ? 0 : -1;
            wrong += seen != road_at((double)x / SCALE, (double)y / SCALE, factor);
        }
    return (double)wrong / (double)picture.size();
}

static void write_pair(const std::string& name, const Picture& left, const Picture& right, int width) {
    const u32 gap = 16, total = 2 * (u32)width + gap;
    std::vector<u32> both((size_t)total * HEIGHT * SCALE, 0xFFFFFF);
    for (u32 y = 0; y < HEIGHT * SCALE; y++)
        for (u32 x = 0; x < (u32)width; x++) {
            // Picks the nearest source pixel to the left, so 1280 columns can be stretched to
            // 1706: column 853 comes from 853 * 1280 / 1706 = 640.
            const size_t source = y * WIDTH * SCALE + x * WIDTH * SCALE / (u32)width;
            both[(size_t)y * total + x] = left[source];
            both[(size_t)y * total + (u32)width + gap + x] = right[source];
        }
    EXPECT_TRUE(write_png(OUT_FOLDER "/" + name + ".png", both.data(), total, HEIGHT * SCALE));
}

TEST(Geometry, TheRoadIsWhereTheRaysHitIt) {
    std::filesystem::create_directories(OUT_FOLDER);
    for (const bool wide : {false, true}) {
        // The aspect is set once for several calls of draw, so it has to outlast the power-on in
        // there.
        wide ? gte_aspect_set(16, 9) : gte_aspect_set(4, 3);
        // 4:3 divided by 16:9 is 0.75, the amount by which the wide view is squeezed sideways.
        const double factor = wide ? 0.75 : 1;
        const double whole = errors(draw(ONLY_THE_ROAD, false), factor);
        const double precise = errors(draw(ONLY_THE_ROAD, true), factor);
        printf("wrong pixels at %s: %.2f %% from whole positions, %.2f %% from precise ones\n",
               wide ? "16:9" : "4:3", 100 * whole, 100 * precise);
        EXPECT_LT(precise, 0.01);
        // Makes sure that the precise positions are what helps: at 0.5 % wrong pixels with them,
        // more than 1.5 % must be wrong without.
        EXPECT_GT(whole, 3 * precise);
        write_pair(wide ? "wide" : "normal", draw(400, false), draw(400, true), wide ? 1706 : 1280);
    }
}
