/*
 * Keeps the two latest pictures of the game as textures and fills the time until the next frame
 * with mixtures of them. gl_blend_capture copies the displayed area in; gl_present_blended then
 * waits for one present time after another, works out a weight from the clock and hands the
 * resulting texture to its callback. Changes of rate, size or source go through gl_reset_blending,
 * so that frames which don't belong together aren't mixed. With flip awareness on, the cadence
 * spreads one blend over several guest frames, and render passes come before blends.
 */
#include "gpu/opengl/blending.h"

#include "base/environment.h"
#include "gpu/opengl/pipeline.h"
#include "gpu/opengl/programs.h"
#include "gpu/opengl/render_passes.h"
#include "gpu/opengl/render_target.h"
#include "gpu/opengl/state.h"

#include <algorithm>
#include <cstdio>
#include <utility>

// A reset touches frames_per_change alone; the counters run on, since report_cadence and
// note_present_time rely on them.
GlFrameBlendingStats gl_blending_stats;

static struct {
    bool on, static_screen, flip_aware, report;
    i32 mode;
    // Both are 0 together, and gl_present_blended divides by them, so it needs blending to be on.
    double present_rate, guest_rate; // a second; 0 = off
    double host_hz;
} config;

// The two frames, and what is shown of them.
static GlTarget previous, current, blended;
// At 2, both frames have the same size, because a change of size starts again from 0.
static i32 captured; // 0 to 2 frames

// The seconds of the host's clock; 0 = not yet.
static double next_frame, next_present;

// How the game draws: new pictures come every frames_per_change frames.
static struct {
    // since_change counts the guest frames that the present picture has been up; changes stops at
    // its maximum, as 0 means that there is no interval to measure yet.
    u32 since_change, changes;
    i32 keys[2];
    double start_weight, end_weight;
} cadence;

static GLuint program;
static GLint weight_uniform, mode_uniform;

static const char* const blend_source = R"(#version 330 core
uniform sampler2D u_prev, u_curr;
uniform float u_alpha;
uniform int u_blend_mode;
layout(location = 0) out vec4 o_colour;
void main() {
    vec4 previous = texelFetch(u_prev, ivec2(gl_FragCoord.xy), 0), current = texelFetch(u_curr, ivec2(gl_FragCoord.xy), 0);
    float weight = u_alpha;
    if (u_blend_mode == 1) {
        vec3 change = abs(current.rgb - previous.rgb);
        float safe = 1.0 - smoothstep(0.08, 0.20, max(change.r, max(change.g, change.b)));
        weight = mix(step(0.5, weight), weight, safe);
    }
    o_colour = mix(previous, current, weight);
}
)";

void gl_reset_blending() {
    captured = 0;
    next_frame = next_present = 0;
    // Weights 0 and 1 let a blend span one guest frame. Without flip awareness nothing else sets
    // them.
    cadence = {0, 0, {-1, -1}, 0, 1};
    gl_blending_stats.frames_per_change = 1;
    gl_forget_render_passes();
}

void gl_delete_blending() {
    for (GlTarget* target : {&previous, &current, &blended}) gl_delete_target(*target);
    gl.DeleteProgram(program);
    program = 0;
    gl_reset_blending();
    gl_delete_render_passes();
}

void gl_configure_frame_blending(int enabled, int mode, double host_hz, double present_rate,
                                 double guest_fps) {
    // Never fewer presents than guest frames: a 50 Hz host with 60 guest frames gives 60, a 144 Hz
    // host 144.
    const double present = std::max(present_rate > 0 ? present_rate : host_hz, guest_fps);
    const bool on = enabled && guest_fps >= 1 && guest_fps <= 1000 && present <= 1000;
    const double guest = on ? guest_fps : 0, rate = on ? present : 0;
    config.report = env_flag("PSX_GL_INTERP_DIAG", 0);
    // A new mode alone keeps the frames, since both stay valid for it.
    if (on != config.on || guest != config.guest_rate || rate != config.present_rate) gl_reset_blending();
    config.on = on, config.mode = mode, config.host_hz = host_hz;
    config.guest_rate = guest, config.present_rate = rate;
    static const char* const modes[] = {"linear blend", "change-adaptive blend",
                                        "hold, in-between frames from render passes"};
    if (on)
        printf(
            "vantrel: GL temporal frame blending enabled: %.1f presents/s from %.3f guest frames/s on the render thread (%s; no motion vectors)\n",
            rate, guest, modes[mode == BLEND_BY_CHANGE || mode == BLEND_HOLD ? mode : BLEND_LINEAR]);
    else
        printf("vantrel: GL temporal frame blending disabled (host %.1f Hz)\n", host_hz);
}

void gl_set_static_screen(int on) {
    if (config.static_screen != (on != 0)) gl_reset_blending();
    config.static_screen = on != 0;
}

void gl_set_flip_aware_blending(int mode) {
    const bool on = mode == 1;
    if (on == config.flip_aware) return;
    // Also needed when it is switched off, or the last cadence's weights would stay in use.
    gl_reset_blending();
    config.flip_aware = on;
    if (on && config.on)
        printf("vantrel: GL temporal blending follows guest frame flips (flip-aware source)\n");
}

int gl_frame_blending_active() { return gl_ready && config.on && !config.static_screen; }

GlFrameBlendingStatus gl_frame_blending_status() {
    return {config.on, config.static_screen, captured, config.host_hz, config.present_rate};
}

// A new picture of the game, or the last one again? Blends reach from one new picture to the next.
static bool is_new_picture(const i32 (&keys)[2], bool changed) {
    const bool fresh = changed || keys[0] != cadence.keys[0] || keys[1] != cadence.keys[1];
    u32& frames = gl_blending_stats.frames_per_change;
    if (fresh) {
        // The interval just ended is the guess for the next one. Pictures that stay longer than 4
        // frames are blended over 4 and then held.
        if (cadence.changes) frames = std::clamp(cadence.since_change, 1u, 4u);
        cadence.changes += cadence.changes < UINT32_MAX;
        cadence.since_change = 0;
        cadence.keys[0] = keys[0], cadence.keys[1] = keys[1];
    }
    // With 2 frames per change, the new picture's frame goes from 0 to 0.5, the repeated one from
    // 0.5 to 1, and further ones stay at 1.
    cadence.start_weight = std::min((double)cadence.since_change / frames, 1.0);
    cadence.end_weight = std::min((double)(cadence.since_change + 1) / frames, 1.0);
    cadence.since_change += cadence.since_change < 65535;
    return fresh;
}

void gl_blend_capture(u32 framebuffer, const GlRect& area, const i32 (&keys)[2], bool changed) {
    if (current.width != area.w || current.height != area.h) gl_reset_blending();
    // The first frame after a reset counts as new whatever its keys. A repeated one leaves both
    // textures alone, but its weights have moved on.
    if (config.flip_aware && !is_new_picture(keys, changed || !captured)) {
        gl_blending_stats.repeated++;
        return;
    }
    std::swap(previous, current); // the oldest frame makes room
    if (!gl_size_target(current, area.w, area.h)) return gl_reset_blending();
    // The scissor would cut the blit too.
    gl_clip_nothing();
    gl_read_from(framebuffer);
    gl_draw_to(current.framebuffer, {0, 0, area.w, area.h});
    gl.BlitFramebuffer(area.x, area.y, area.x + area.w, area.y + area.h, 0, 0, area.w, area.h,
                       GL_COLOR_BUFFER_BIT, GL_NEAREST);
    captured = std::min(captured + 1, 2);
    gl_blending_stats.captures++;
    if (config.flip_aware) gl_expect_render_passes(keys, current);
}

static bool build_program() {
    if (program) return true;
    program = gl_build_program(full_screen_vertex_source, blend_source);
    if (!program) return false;
    gl_use_program(program);
    // Samplers are set once, as a program keeps its uniforms; glUniform acts on the program in
    // use, so that comes first.
    gl.Uniform1i(gl.GetUniformLocation(program, "u_prev"), UNIT_PICTURE);
    gl.Uniform1i(gl.GetUniformLocation(program, "u_curr"), UNIT_EXTRA);
    weight_uniform = gl.GetUniformLocation(program, "u_alpha");
    mode_uniform = gl.GetUniformLocation(program, "u_blend_mode");
    return true;
}

// Answers the newer picture itself when there is nothing to mix or the means are lacking.
// Otherwise the result is the shared target, which the next blend overwrites.
static GLuint blend(GLuint before, GLuint after, double weight, bool by_change) {
    if (before == after || weight >= 1 || !build_program() ||
        !gl_size_target(blended, current.width, current.height))
        return after;
    gl_set_blend(NO_BLEND);
    gl_set_stencil(NO_STENCIL);
    gl_clip_nothing();
    gl_draw_to(blended.framebuffer, {0, 0, blended.width, blended.height});
    gl_use_texture(UNIT_PICTURE, before);
    gl_use_texture(UNIT_EXTRA, after);
    gl_use_program(program);
    gl.Uniform1f(weight_uniform, (float)weight);
    gl.Uniform1i(mode_uniform, by_change);
    gl_draw_everywhere();
    return blended.texture;
}

static GLuint picture_at(double time, double weight) {
    GlPassPair passes;
    // Passes bring their own weight and are mixed linearly in every mode, BLEND_HOLD included.
    if (gl_render_pass_at(time, &passes)) return blend(passes.lower, passes.upper, passes.weight, false);
    if (captured < 2 || config.mode == BLEND_HOLD) return current.texture;
    return blend(previous.texture, current.texture, weight, config.mode == BLEND_BY_CHANGE);
}

// PSX_GL_INTERP_DIAG
static void report_cadence() {
    static double since;
    static GlFrameBlendingStats then;
    const double now = gl_host.seconds(), passed = now - since;
    // The first call only sets the starting point.
    if (since && (!config.report || passed < 5)) return;
    if (since)
        printf("vantrel: GL temporal-blend cadence: %.2f captures/s, %.2f presents/s (single context)\n",
               (double)(gl_blending_stats.captures - then.captures) / passed,
               (double)(gl_blending_stats.presents - then.presents) / passed);
    since = now;
    then = gl_blending_stats;
}

static void note_present_time(double seconds) {
    static double average;
    const u64 count = gl_blending_stats.presents;
    // Three quarters old, one quarter new: 4 ms and then 8 ms give 5 ms. The count must already
    // include this picture.
    average = count == 1 ? seconds : 0.75 * average + 0.25 * seconds;
    gl_blending_stats.present_us = count < 3 ? 0 : 1e6 * average;
}

void gl_present_blended(void (*show)(u32 texture)) {
    const double frame = 1 / config.guest_rate, step = 1 / config.present_rate, now = gl_host.seconds();
    // Up to one frame early or four late, the schedule goes on from where the last frame ended, so
    // small delays don't add up. Anything else starts afresh from now.
    const bool in_step = next_frame > 0 && next_frame <= now + frame && now <= next_frame + 4 * frame;
    const double start = in_step ? next_frame : now, end = start + frame;
    if (!in_step) next_present = now + step;
    next_frame = end;
    while (next_present + step <= now) next_present += step; // late ones are left out, not hurried through

    gl_start_render_passes(start, frame, current);

    const auto show_at = [=](double time) {
        const double before = gl_host.seconds();
        const double progress = std::clamp((time - start) / frame, 0.0, 1.0);
        // Halfway through a frame whose weights run from 0.5 to 1, this gives 0.75.
        const double weight = cadence.start_weight + (cadence.end_weight - cadence.start_weight) * progress;
        show(picture_at(time, weight));
        gl_blending_stats.presents++;
        note_present_time(gl_host.seconds() - before);
    };
    bool shown = false;
    // next_present carries over between calls, so 144 presents for 60 guest frames come out as 2
    // or 3 a frame.
    while (next_present <= end && !(shown && gl_host.seconds() >= end)) { // a slow machine shows fewer
        // A late picture gets the weight of the moment it appears, not of the one it was meant
        // for.
        const double due = std::min(end, std::max(gl_host.seconds(), next_present));
        next_present += step;
        gl_host.wait_until(due);
        show_at(due);
        shown = true;
    }
    if (!shown) show_at(end); // however late it is, the game's picture is seen
    gl_host.wait_until(end);
    report_cadence();
}

static i32 render_pass_refuse = -1; // not asked yet

void gl_set_render_pass_refuse(int on) { render_pass_refuse = on != 0; }

bool gl_blended_size(i32* width, i32* height) {
    *width = current.width, *height = current.height;
    return captured;
}

int gl_render_pass_refusal() {
    // A value set beforehand wins, as the environment is then not asked.
    if (render_pass_refuse < 0) {
        render_pass_refuse = env_flag("PSX_RENDER_PASS_REFUSE", 0);
        if (render_pass_refuse)
            fprintf(stderr,
                    "vantrel: render passes refused by the backend (PSX_RENDER_PASS_REFUSE, debug)\n");
    }
    // Without flip awareness gl_blend_capture announces no passes, so that counts as off.
    if (!gl_frame_blending_active() || !config.flip_aware) return 1;
    if (render_pass_refuse || gl_dual_raster || gl_hires_window) return 2;
    return captured ? 0 : 6;
}
