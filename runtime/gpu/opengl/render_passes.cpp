#include "gpu/opengl/render_passes.h"

#include "base/png.h"
#include "gpu/opengl/blending.h"
#include "gpu/opengl/state.h"
#include "gpu/opengl/vram_operations.h"

#include <fmt/format.h>

#include <algorithm>
#include <string>
#include <vector>

GlRenderPassStats gl_render_pass_stats;

// One set is shown while the next one is filled.
static GlRenderPasses sets[2];
static i32 side;     // the one being shown
static bool showing; // it is
static bool arrived; // the other one came with the frame
static struct { double start, seconds; } span;

static struct {
    std::string directory;
    int count;
    u64 sequence;
} dump;

void gl_forget_render_passes() { sets[0].valid = sets[1].valid = showing = arrived = false; }

void gl_delete_render_passes() {
    gl_forget_render_passes();
    for (GlRenderPasses& set : sets)
        for (GlTarget& picture : set.pictures)
            if (picture.texture) gl_delete_target(picture);
}

GlRenderPasses* gl_prepare_render_passes(u32 count) {
    i32 width, height;
    if (gl_render_pass_refusal() || count > RENDER_PASSES || !gl_blended_size(&width, &height))
        return nullptr;
    GlRenderPasses& set = sets[!side];
    set.valid = set.first_is_drawn = false;
    set.count = count;
    set.frames = 1;
    for (u32 i = 0; i < count; i++)
        if (!gl_size_target(set.pictures[i], width, height)) return nullptr;
    return &set;
}

static void drop_shown() {
    gl_render_pass_stats.dropped += sets[side].valid;
    sets[side].valid = showing = false;
}

static bool has_size_of(const GlRenderPasses& set, const GlTarget& frame) {
    return set.count && set.pictures[0].width == frame.width && set.pictures[0].height == frame.height;
}

void gl_expect_render_passes(const i32 (&display)[2], const GlTarget& frame) {
    const GlRenderPasses& next = sets[!side];
    arrived = next.valid && has_size_of(next, frame) && next.display_x == display[0] &&
              next.display_y == display[1];
    if (!arrived) drop_shown();
}

static void write_pictures(const GlRenderPasses& set) {
    for (u32 i = 0; i < set.count; i++) {
        const GlTarget& picture = set.pictures[i];
        std::vector<u32> pixels((size_t)(picture.width * picture.height));
        gl_read_pixels(pixels.data(), picture.width * 4, picture.framebuffer,
                       {0, 0, picture.width, picture.height});
        write_png(
            fmt::format("{}/g{:03}_{:02}_a{:05}.png", dump.directory, dump.sequence, i, set.positions[i]),
            pixels.data(), (u32)picture.width, (u32)picture.height);
    }
    dump.sequence++;
    dump.count--;
}

int gl_set_blend_dump(const char* directory, int count) {
    dump.directory = directory ? directory : "";
    dump.count = dump.directory.empty() ? 0 : std::max(count, 0);
    return dump.count;
}

void gl_start_render_passes(double start, double frame_seconds, const GlTarget& frame) {
    if (!arrived) return;
    arrived = false;
    sets[side].valid = false;
    side = !side;
    showing = true;
    const GlRenderPasses& set = sets[side];
    span = {start, set.frames * frame_seconds};
    if (!set.first_is_drawn) {
        gl_clip_nothing();
        gl_read_from(frame.framebuffer);
        gl_draw_to(set.pictures[0].framebuffer, {0, 0, frame.width, frame.height});
        gl.BlitFramebuffer(0, 0, frame.width, frame.height, 0, 0, frame.width, frame.height,
                           GL_COLOR_BUFFER_BIT, GL_NEAREST);
    }
    gl_render_pass_stats.flips++;
    gl_render_pass_stats.passes = set.count;
    if (dump.count) write_pictures(set);
}

// The two passes around a position, and how far it lies from the first to the second.
static GlPassPair around(const GlRenderPasses& set, double position) {
    u32 upper = 0;
    while (upper < set.count && set.positions[upper] < position) upper++;
    if (upper == 0 || upper == set.count) {
        const GLuint only = set.pictures[upper ? upper - 1 : 0].texture;
        return {only, only, 0};
    }
    const double from = set.positions[upper - 1], to = set.positions[upper],
                 weight = (position - from) / (to - from);
    const GLuint before = set.pictures[upper - 1].texture, after = set.pictures[upper].texture;
    if (weight <= 1 / 256.0) return {before, before, 0};
    if (weight >= 255 / 256.0) return {after, after, 0};
    return {before, after, weight};
}

bool gl_render_pass_at(double time, GlPassPair* out) {
    constexpr double LONGEST = 4; // spans
    if (!showing) return false;
    const double progress = (time - span.start) / span.seconds;
    if (!(progress <= LONGEST)) {
        gl_render_pass_stats.stale++;
        return sets[side].valid = showing = false;
    }
    *out = around(sets[side], 65536 * progress);
    gl_render_pass_stats.presents++;
    gl_render_pass_stats.blends += out->lower != out->upper;
    gl_render_pass_stats.late += progress > 1 + 1 / 64.0;
    return true;
}

u32 gl_render_pass_memory(u64* bytes) {
    u32 count = 0;
    *bytes = 0;
    for (const GlRenderPasses& set : sets)
        for (const GlTarget& picture : set.pictures) {
            count += picture.texture != 0;
            *bytes += 4 * (u64)picture.width * (u64)picture.height;
        }
    return count;
}
