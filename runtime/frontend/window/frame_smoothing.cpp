// Each keeps the last frame as the game drew it; the memory for it is taken once.
#include "frontend/window/frame_smoothing.h"

#include "base/environment.h"

#include <algorithm>
#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <vector>

constexpr size_t BLENDED_PIXELS_MAX = 640 * 512;

bool smooth_60;

static u32 average(u32 a, u32 b) { return 0xFF000000 | ((a >> 1 & 0x7F7F7F) + (b >> 1 & 0x7F7F7F)); }

static u32 colour_distance(u32 a, u32 b) {
    u32 sum = 0;
    for (int shift = 0; shift < 24; shift += 8)
        sum += (u32)abs((int)(a >> shift & 255) - (int)(b >> shift & 255));
    return sum;
}

// Another scene, not the next picture of this one.
static bool is_cut(const u32* fresh, const u32* old, size_t count) {
    const size_t step = std::max<size_t>(count / 4096, 1);
    u64 samples = 0, far = 0, sum = 0;
    for (size_t i = 0; i < count; i += step) {
        const u32 distance = colour_distance(fresh[i], old[i]);
        samples++;
        far += distance > 320;
        sum += distance;
    }
    return 4 * far > 3 * samples && sum > 360 * samples;
}

static void average_into(u32* pixels, std::vector<u32>& old) {
    for (size_t i = 0; i < old.size(); i++) {
        const u32 fresh = pixels[i];
        pixels[i] = average(fresh, old[i]);
        old[i] = fresh;
    }
}

void smooth_60fps_frame(u32* pixels, i32 width, i32 height, bool apply) {
    static std::vector<u32> last;
    static i32 last_width;
    static bool repeated, announced;
    const size_t count = (size_t)width * (size_t)height;
    if (!smooth_60 || !apply || !count) {
        last.clear();
        return;
    }
    const bool comparable = last.size() == count && last_width == width;
    if (comparable && !memcmp(pixels, last.data(), count * sizeof *pixels)) {
        repeated = true;
        return;
    }
    if (comparable && repeated && !is_cut(pixels, last.data(), count)) {
        if (!announced) printf("vantrel: 60 FPS smoothing active (guest timing preserved)\n");
        announced = true;
        average_into(pixels, last);
    } else {
        last.assign(pixels, pixels + count);
    }
    last_width = width;
    repeated = false;
}

static bool blends() {
    static const char* const text = env_text("PSX_FRAME_BLEND");
    return text && *text == '1';
}

bool frames_are_mixed() { return smooth_60 || blends(); }

void blend_with_previous_frame(u32* pixels, size_t count) {
    static std::vector<u32> last;
    if (!blends() || count > BLENDED_PIXELS_MAX) return;
    if (last.size() == count)
        average_into(pixels, last);
    else
        last.assign(pixels, pixels + count);
}
