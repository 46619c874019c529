/*
 * Enlarges a finished picture on the graphics card, either with two fragment passes or with one
 * compute pass. The caller gets a target from gl_upscaler_input, draws the picture into it, then
 * calls gl_run_upscaler with the same input size and receives the texture to show.
 * gl_init_upscalers has to have found OpenGL 4.3 first; until then both answer 0. Programs are
 * built at their first use, so a kind that is never run is never compiled. A failure to build or
 * to get a target ends as 0 too.
 */
#include "gpu/opengl/upscalers.h"

#include "gpu/opengl/pipeline.h"
#include "gpu/opengl/programs.h"
#include "gpu/opengl/render_target.h"
#include "gpu/opengl/state.h"

#include <algorithm>
#include <cstdio>
#include <string>

// What both have in common: the picture around a point, 0 in the middle of its first texel.
static const char* const picture_source = R"(#version 430 core
uniform sampler2D u_picture;
uniform vec2 u_scale; // input texels an output pixel
uniform float u_sharpness;
vec3 texel(ivec2 at) { return texelFetch(u_picture, clamp(at, ivec2(0), textureSize(u_picture, 0) - 1), 0).rgb; }
float luma(vec3 colour) { return dot(colour, vec3(0.299, 0.587, 0.114)); }
)";

// Weighs the sixteen texels around a point by their distance, which counts less along an edge than across it:
// the edge stays narrow, and its steps run into each other.
static const char* const edge_source = R"(
layout(location = 0) out vec4 o_colour;

float lanczos(float x) {
    x = min(x, 2.0) * 3.14159265;
    return x < 0.001 ? 1.0 : 2.0 * sin(x) * sin(0.5 * x) / (x * x);
}

void main() {
    vec2 at = gl_FragCoord.xy * u_scale - 0.5;
    ivec2 base = ivec2(floor(at));
    vec2 f = at - vec2(base);
    vec3 around[16];
    float light[16];
    for (int i = 0; i < 16; i++) {
        around[i] = texel(base + ivec2(i & 3, i >> 2) - 1);
        light[i] = luma(around[i]);
    }
    // The gradient's direction as the main axis of its products, which don't cancel out at thin lines.
    vec3 products = vec3(0.0); // xx, yy, xy
    for (int i = 0; i < 4; i++) {
        int k = 5 + (i & 1) + (i >> 1) * 4;
        vec2 g = vec2(light[k + 1] - light[k - 1], light[k + 4] - light[k - 4]);
        vec2 near = mix(1.0 - f, f, vec2(i & 1, i >> 1));
        products += vec3(g.x * g.x, g.y * g.y, g.x * g.y) * near.x * near.y;
    }
    float spread = length(vec2(products.x - products.y, 2.0 * products.z)), total = products.x + products.y;
    float strength = total > 0.0005 ? spread / total : 0.0; // 1 = one straight edge
    float angle = 0.5 * atan(2.0 * products.z, products.x - products.y);
    vec2 across = vec2(cos(angle), sin(angle));

    vec3 sum = vec3(0.0), darkest = vec3(1.0), brightest = vec3(0.0);
    float weights = 0.0;
    for (int i = 0; i < 16; i++) {
        vec2 away = vec2(i & 3, i >> 2) - 1.0 - f;
        vec2 turned = vec2(dot(away, across), dot(away, vec2(-across.y, across.x)));
        float weight = lanczos(length(turned * vec2(1.0, 1.0 - 0.3 * strength)));
        sum += around[i] * weight;
        weights += weight;
        if (all(lessThan(abs(away), vec2(1.0)))) {
            darkest = min(darkest, around[i]);
            brightest = max(brightest, around[i]);
        }
    }
    o_colour = vec4(clamp(sum / weights, darkest, brightest), 1.0); // no halos
}
)";

// Draws each pixel away from the mean of its neighbours, within their contrast.
static const char* const sharpen_source = R"(
layout(location = 0) out vec4 o_colour;
void main() {
    ivec2 at = ivec2(gl_FragCoord.xy);
    vec3 c = texel(at), n = texel(at - ivec2(0, 1)), s = texel(at + ivec2(0, 1)), w = texel(at - ivec2(1, 0)),
         e = texel(at + ivec2(1, 0));
    vec3 darkest = min(c, min(min(n, s), min(w, e))), brightest = max(c, max(max(n, s), max(w, e)));
    o_colour = vec4(clamp(c + (c - 0.25 * (n + s + w + e)) * 2.0 * u_sharpness, darkest, brightest), 1.0);
}
)";

// Interpolates along the direction in which the picture changes least, out of four, and sharpens in
// the same step.
static const char* const direction_source = R"(
layout(local_size_x = 16, local_size_y = 16) in;
layout(rgba8, binding = 0) writeonly uniform image2D u_output;

vec4 cubic(float f) { // Catmull-Rom
    return vec4(f * (-0.5 + f * (1.0 - 0.5 * f)), 1.0 + f * f * (-2.5 + 1.5 * f), f * (0.5 + f * (2.0 - 1.5 * f)),
                f * f * (-0.5 + 0.5 * f));
}

void main() {
    ivec2 pixel = ivec2(gl_GlobalInvocationID.xy);
    if (any(greaterThanEqual(pixel, imageSize(u_output)))) return;
    vec2 at = (vec2(pixel) + 0.5) * u_scale - 0.5;
    ivec2 base = ivec2(floor(at));
    vec2 f = at - vec2(base);
    vec4 wx = cubic(f.x), wy = cubic(f.y);
    vec3 around[16], even = vec3(0.0), darkest = vec3(1.0), brightest = vec3(0.0);
    for (int i = 0; i < 16; i++) {
        around[i] = texel(base + ivec2(i & 3, i >> 2) - 1);
        even += around[i] * wx[i & 3] * wy[i >> 2];
        if ((i & 3) % 3 != 0 && (i >> 2) % 3 != 0) darkest = min(darkest, around[i]), brightest = max(brightest, around[i]);
    }
    // The two diagonals of the four texels that the pixel lies between: the flatter one is an edge to follow.
    float falling = abs(luma(around[5]) - luma(around[10])) + 0.5 * (abs(luma(around[1]) - luma(around[6])) +
                    abs(luma(around[9]) - luma(around[14])) + abs(luma(around[4]) - luma(around[9])) + abs(luma(around[6]) - luma(around[11])));
    float rising = abs(luma(around[6]) - luma(around[9])) + 0.5 * (abs(luma(around[2]) - luma(around[5])) +
                    abs(luma(around[10]) - luma(around[13])) + abs(luma(around[5]) - luma(around[8])) + abs(luma(around[7]) - luma(around[10])));
    float lean = (rising - falling) / (rising + falling + 0.02); // 1 = the falling diagonal, -1 = the rising one
    // In the triangle on each side of the diagonal the colours lie on a plane.
    vec3 a = around[5], b = around[6], c = around[9], d = around[10];
    vec3 along_falling = f.x > f.y ? a + (b - a) * f.x + (d - b) * f.y : a + (d - c) * f.x + (c - a) * f.y;
    vec3 along_rising = f.x + f.y < 1.0 ? a + (b - a) * f.x + (c - a) * f.y
                                        : d + (c - d) * (1.0 - f.x) + (b - d) * (1.0 - f.y);
    vec3 followed = lean > 0.0 ? along_falling : along_rising;
    vec3 colour = mix(even, followed, 0.5 * smoothstep(0.3, 0.9, abs(lean)));
    vec3 soft = mix(mix(a, b, f.x), mix(c, d, f.x), f.y); // away from what plain filtering gives
    colour += (colour - soft) * (2.0 + 4.0 * u_sharpness);
    imageStore(u_output, pixel, vec4(clamp(colour, darkest, brightest), 1.0));
}
)";

static i32 available = -1; // not looked yet
static struct {
    decltype(&glDispatchCompute) DispatchCompute;
    decltype(&glBindImageTexture) BindImageTexture;
    decltype(&glMemoryBarrier) MemoryBarrier;
} compute;

struct UpscalerProgram {
    const char* name;
    GLenum kind;
    const char* source;
    GLuint program;
    GLint scale, sharpness;
    bool tried; // a program that didn't build isn't built again
};
// The kernel is a Lanczos of radius 2, negative between distances 1 and 2, so the sum could
// overshoot; the clamp to the nearest texels prevents that. At strength 1, a distance of 1 along
// the edge counts as 0.7, and its texel weighs about 0.3 instead of 0. Exactly on a texel's middle
// only that texel bounds the result, so a picture drawn at its own size passes unchanged.
static UpscalerProgram enlarge_edges = {"edge upscaler", GL_FRAGMENT_SHADER, edge_source, 0, 0, 0, false};
// Runs at the output's size, one texel a pixel, so u_scale goes unused. Sharpness 0 gives the
// pixel back as it was. At 0.5, a value of 0.5 whose neighbours have the mean 0.45 becomes 0.5 +
// 0.05 * 2 * 0.5 = 0.55, if a neighbour is at least that bright.
static UpscalerProgram sharpen = {"sharpening", GL_FRAGMENT_SHADER, sharpen_source, 0, 0, 0, false};
// Starts from bicubic weights and mixes in the plane along a diagonal, by half at most and only
// once lean passes 0.3 either way. With falling 0 and rising 0.18, lean is 0.18 / 0.2 = 0.9, and
// the falling diagonal gets its full half. The 0.02 in the divisor keeps flat areas from dividing
// zero by zero. Sharpness 0 still adds twice the distance from plain filtering; 1 adds six times.
static UpscalerProgram follow_directions = {
    "directional upscaler", GL_COMPUTE_SHADER, direction_source, 0, 0, 0, false};

// The picture at its own size, the edge upscaler's first pass, and the result of either kind. The
// next run draws over output, so a returned texture has to be used before that.
static GlTarget input, enlarged, output;

int gl_init_upscalers() {
    if (available >= 0) return available;
    GLint major = 0, minor = 0;
    gl.GetIntegerv(GL_MAJOR_VERSION, &major);
    gl.GetIntegerv(GL_MINOR_VERSION, &minor);
    // Set before the checks, so that a refusal is remembered and its message printed once.
    available = 0;
    // 4.2 gives 42 and is refused, 4.3 gives 43 and passes.
    if (major * 10 + minor <= 42) {
        printf("vantrel: upscalers need OpenGL 4.3 (have %d.%d); the plain scale is used\n", major, minor);
        return 0;
    }
    compute.DispatchCompute = (decltype(&glDispatchCompute))gl_host.find_function("glDispatchCompute");
    compute.BindImageTexture = (decltype(&glBindImageTexture))gl_host.find_function("glBindImageTexture");
    compute.MemoryBarrier = (decltype(&glMemoryBarrier))gl_host.find_function("glMemoryBarrier");
    available = compute.DispatchCompute && compute.BindImageTexture && compute.MemoryBarrier;
    if (available)
        printf("vantrel: upscalers available (OpenGL %d.%d)\n", major, minor);
    else
        printf("vantrel: upscalers unavailable (missing OpenGL 4.3 entry points)\n");
    return available;
}

// Goes back to the state before gl_init_upscalers: programs may be built again, even those that
// failed, and the functions are looked up anew, as another context may differ. OpenGL ignores the
// deletion of program 0.
void gl_delete_upscalers() {
    for (UpscalerProgram* program : {&enlarge_edges, &sharpen, &follow_directions}) {
        gl.DeleteProgram(program->program);
        program->program = 0;
        program->tried = false;
    }
    for (GlTarget* target : {&input, &enlarged, &output}) gl_delete_target(*target);
    available = -1;
}

static bool build(UpscalerProgram& program) {
    if (program.tried) return program.program != 0;
    program.tried = true;
    // The common head comes first because #version has to open a shader.
    const std::string source = std::string(picture_source) + program.source;
    program.program = program.kind == GL_COMPUTE_SHADER
                          ? gl_build_compute_program(source.c_str())
                          : gl_build_program(full_screen_vertex_source, source.c_str());
    if (!program.program) {
        fprintf(stderr, "vantrel: %s unavailable: its program doesn't build\n", program.name);
        return false;
    }
    // gl.Uniform1i writes to the program in use. Once is enough for the unit, since a program
    // keeps its uniforms.
    gl_use_program(program.program);
    gl.Uniform1i(gl.GetUniformLocation(program.program, "u_picture"), UNIT_PICTURE);
    // A uniform that a source doesn't use may have the location -1, which OpenGL ignores when it
    // is set, so use() can set both for each program.
    program.scale = gl.GetUniformLocation(program.program, "u_scale");
    program.sharpness = gl.GetUniformLocation(program.program, "u_sharpness");
    return true;
}

// On 0 the framebuffer isn't written, so the caller's value stays as it was. gl_run_upscaler later
// compares its input size with the one set here.
GLuint gl_upscaler_input(i32 width, i32 height, GLuint* framebuffer) {
    if (available != 1 || !gl_size_target(input, width, height)) return 0;
    *framebuffer = input.framebuffer;
    return input.texture;
}

static void use(const UpscalerProgram& program, const GlTarget& picture, const GlTarget& to,
                float sharpness) {
    gl_use_texture(UNIT_PICTURE, picture.texture);
    gl_use_program(program.program);
    // Texels of the picture for each output pixel: 640 to 1280 gives 0.5, so pixel 0 looks at 0.5
    // * 0.5 - 0.5 = -0.25, just outside the first texel's middle.
    gl.Uniform2f(program.scale, (float)picture.width / (float)to.width,
                 (float)picture.height / (float)to.height);
    gl.Uniform1f(program.sharpness, sharpness);
}

static void draw(const UpscalerProgram& program, const GlTarget& picture, const GlTarget& to,
                 float sharpness) {
    use(program, picture, to, sharpness);
    gl_set_blend(NO_BLEND);
    gl_set_stencil(NO_STENCIL);
    gl_clip_nothing();
    gl_draw_to(to.framebuffer, {0, 0, to.width, to.height});
    gl_draw_everywhere();
}

GLuint gl_run_upscaler(i32 kind, i32 input_width, i32 input_height, i32 output_width, i32 output_height,
                       float sharpness) {
    if (available != 1 || input_width != input.width || input_height != input.height) return 0;
    sharpness = std::clamp(sharpness, 0.0f, 1.0f);
    if (kind == UPSCALER_EDGES) {
        if (!build(enlarge_edges) || !build(sharpen) ||
            !gl_size_target(enlarged, output_width, output_height) ||
            !gl_size_target(output, output_width, output_height))
            return 0;
        // Two targets, since a pass may not sample the texture it draws into.
        draw(enlarge_edges, input, enlarged, sharpness);
        draw(sharpen, enlarged, output, sharpness);
        return output.texture;
    }
    // Between two texels it looks no further than to the next ones: that is enough up to twice the size.
    const auto fits = [](i32 from, i32 to) { return from <= to && to <= 2 * from; };
    // From 640 columns, 640 to 1280 fit and 1281 don't. The sizes are tested before building, so a
    // ratio that doesn't fit compiles nothing.
    if (kind != UPSCALER_DIRECTIONS || !fits(input_width, output_width) ||
        !fits(input_height, output_height) || !build(follow_directions) ||
        !gl_size_target(output, output_width, output_height))
        return 0;
    use(follow_directions, input, output, sharpness);
    // Image unit 0 and GL_RGBA8 repeat the layout of u_output in the shader and have to change
    // with it.
    compute.BindImageTexture(0, output.texture, 0, GL_FALSE, 0, GL_WRITE_ONLY, GL_RGBA8);
    // Groups of 16 x 16, rounded up: 1290 columns take 1305 / 16 = 81 groups, which reach 1296,
    // and the shader returns early for the six beyond.
    compute.DispatchCompute((GLuint)(output_width + 15) / 16, (GLuint)(output_height + 15) / 16, 1);
    // Without this, later sampling might not see the image writes. The bit covers texture fetches
    // only; reading the result through a framebuffer would need another.
    compute.MemoryBarrier(GL_TEXTURE_FETCH_BARRIER_BIT);
    return output.texture;
}
