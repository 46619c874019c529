#include "gpu/opengl/present_program.h"

#include "gpu/crt_colours.h"
#include "gpu/opengl/programs.h"
#include "gpu/opengl/state.h"

#include <initializer_list>

static const char* const vertex_source = R"(#version 330 core
uniform vec4 u_uv_rect;
noperspective out vec2 v_uv;
noperspective out float v_down; // 0 at the picture's top, 1 at its bottom
void main() {
    vec2 at = vec2((gl_VertexID << 1) & 2, gl_VertexID & 2);
    v_uv = mix(u_uv_rect.xw, u_uv_rect.zy, at);
    v_down = 1.0 - at.y;
    gl_Position = vec4(at * 2.0 - 1.0, 0.0, 1.0);
}
)";

static const char* const fragment_source = R"(#version 330 core
noperspective in vec2 v_uv;
noperspective in float v_down;
uniform sampler2D u_tex;
uniform sampler3D u_colours; // by red, green and blue in 32 steps each
uniform int u_television;
uniform vec4 u_bounds;
uniform vec2 u_tex_size, u_sharp_scale;
uniform int u_sharp, u_fxaa;
uniform float u_gamma, u_sharpen;
uniform float u_scanline_strength, u_scanline_lines, u_scanline_scale;
layout(location = 0) out vec4 o_colour;

vec4 tap(vec2 uv) { return textureLod(u_tex, clamp(uv, u_bounds.xy, u_bounds.zw), 0.0); }

vec4 sharp_bilinear() {
    vec2 scale = max(u_sharp_scale, 1.0), texel = v_uv * u_tex_size, f = fract(texel) - 0.5;
    vec2 band = 0.5 - 0.5 / scale;
    return tap((floor(texel) + (f - clamp(f, -band, band)) * scale + 0.5) / u_tex_size);
}

// Catmull-Rom; the two middle texels of each axis come from one linear sample between them.
vec4 bicubic() {
    vec2 texel = v_uv * u_tex_size, first = floor(texel - 0.5) + 0.5, f = texel - first;
    vec2 w0 = f * (-0.5 + f * (1.0 - 0.5 * f)), w1 = 1.0 + f * f * (-2.5 + 1.5 * f);
    vec2 w2 = f * (0.5 + f * (2.0 - 1.5 * f)), w3 = f * f * (-0.5 + 0.5 * f);
    vec2 places[3] = vec2[3](first - 1.0, first + w2 / (w1 + w2), first + 2.0);
    vec2 weights[3] = vec2[3](w0, w1 + w2, w3);
    vec4 sum = vec4(0.0);
    for (int row = 0; row < 3; row++)
        for (int column = 0; column < 3; column++)
            sum += tap(vec2(places[column].x, places[row].y) / u_tex_size) * weights[column].x * weights[row].y;
    return clamp(sum, 0.0, 1.0);
}

// The mean of all that a window pixel covers.
vec4 area() {
    vec2 covered = 1.0 / max(u_sharp_scale, 0.000001);
    ivec2 count = ivec2(clamp(ceil(covered / 2.0), 1.0, 8.0));
    vec4 sum = vec4(0.0);
    for (int row = 0; row < count.y; row++)
        for (int column = 0; column < count.x; column++) {
            vec2 at = (vec2(column, row) + 0.5) / vec2(count) - 0.5;
            sum += tap(v_uv + at * covered / u_tex_size);
        }
    return sum / float(count.x * count.y);
}

float luma(vec3 colour) { return dot(colour, vec3(0.299, 0.587, 0.114)); }

vec3 smooth_edges(vec3 centre, vec2 px) {
    vec3 nw = tap(v_uv + vec2(-1.0, -1.0) * px).rgb, ne = tap(v_uv + vec2(1.0, -1.0) * px).rgb;
    vec3 sw = tap(v_uv + vec2(-1.0, 1.0) * px).rgb, se = tap(v_uv + px).rgb;
    float lnw = luma(nw), lne = luma(ne), lsw = luma(sw), lse = luma(se), lm = luma(centre);
    vec2 along = vec2((lsw + lse) - (lnw + lne), (lnw + lsw) - (lne + lse));
    float reduce = max((lnw + lne + lsw + lse) * (0.25 / 8.0), 1.0 / 128.0);
    along = clamp(along / (min(abs(along.x), abs(along.y)) + reduce), -8.0, 8.0) * px;
    vec3 near = 0.5 * (tap(v_uv + along * (1.0 / 3.0 - 0.5)).rgb + tap(v_uv + along * (2.0 / 3.0 - 0.5)).rgb);
    vec3 far = 0.5 * near + 0.25 * (tap(v_uv - along * 0.5).rgb + tap(v_uv + along * 0.5).rgb);
    float lowest = min(lm, min(min(lnw, lne), min(lsw, lse)));
    float highest = max(lm, max(max(lnw, lne), max(lsw, lse)));
    float lf = luma(far);
    return lf < lowest || lf > highest ? near : far;
}

// Sharpens by local contrast: least where a neighbour is already as dark or as bright as it gets.
vec3 sharpen(vec3 centre, vec2 px) {
    vec3 n = tap(v_uv - vec2(0.0, px.y)).rgb, s = tap(v_uv + vec2(0.0, px.y)).rgb;
    vec3 e = tap(v_uv + vec2(px.x, 0.0)).rgb, w = tap(v_uv - vec2(px.x, 0.0)).rgb;
    vec3 darkest = min(centre, min(min(n, s), min(e, w))), brightest = max(centre, max(max(n, s), max(e, w)));
    vec3 amplitude = sqrt(clamp(min(darkest, 1.0 - brightest) / max(brightest, 0.0001), 0.0, 1.0));
    vec3 weight = -amplitude * mix(0.08, 0.2, u_sharpen);
    return clamp((centre + (n + s + e + w) * weight) / (1.0 + 4.0 * weight), 0.0, 1.0);
}

void main() {
    vec4 colour = u_sharp == 1 ? sharp_bilinear() : u_sharp == 2 ? bicubic() : u_sharp == 3 ? area() : tap(v_uv);
    vec2 px = 1.0 / u_tex_size;
    if (u_sharp < 2 && u_fxaa != 0) colour.rgb = smooth_edges(colour.rgb, px);
    if (u_sharp < 2 && u_sharpen > 0.0) colour.rgb = sharpen(colour.rgb, px);
    // VRAM's brightest is 248 of 255: the upper bits are repeated below.
    if (u_television == 1) colour.rgb += floor(colour.rgb * (255.0 / 32.0) + 0.01) / 255.0;
    if (u_television == 2) colour.rgb = texture(u_colours, (colour.rgb * (255.0 / 8.0) + 0.5) / 32.0).rgb;
    // Lines that are no more than a pixel high have no room for a gap.
    float gate = clamp(u_scanline_scale - 1.0, 0.0, 1.0);
    if (u_scanline_strength > 0.0)
        colour.rgb *= 1.0 - u_scanline_strength * gate * (1.0 - sin(3.14159265 * fract(v_down * u_scanline_lines)));
    if (u_gamma != 1.0) colour.rgb = pow(max(colour.rgb, 0.0), vec3(1.0 / u_gamma));
    o_colour = colour;
}
)";

static GLuint program;
static struct {
    GLint uv, bounds, size, scale, filter, gamma, fxaa, sharpen, scanlines, lines, line_height, television;
} at;
static GLuint television_colours;
static const CrtColorTable* television_table; // what the texture holds

bool gl_build_present_program() {
    program = gl_build_program(vertex_source, fragment_source);
    if (!program) return false;
    const auto find = [](const char* name) { return gl.GetUniformLocation(program, name); };
    at = {find("u_uv_rect"),        find("u_bounds"),         find("u_tex_size"),
          find("u_sharp_scale"),    find("u_sharp"),          find("u_gamma"),
          find("u_fxaa"),           find("u_sharpen"),        find("u_scanline_strength"),
          find("u_scanline_lines"), find("u_scanline_scale"), find("u_television")};
    gl_use_program(program);
    gl.Uniform1i(find("u_colours"), UNIT_COLOURS);
    gl_use_program(program);
    gl.Uniform1i(find("u_tex"), UNIT_PICTURE);
    return true;
}

void gl_delete_present_program() {
    gl.DeleteTextures(1, &television_colours);
    television_colours = 0;
    television_table = nullptr;
    gl.DeleteProgram(program);
}

void gl_set_television_colours(const CrtColorTable* table) {
    if (table == television_table) return;
    television_table = table;
    if (!table) return;
    gl_use_texture(UNIT_COLOURS, 0); // makes the unit current
    if (!television_colours) gl.GenTextures(1, &television_colours);
    gl.BindTexture(GL_TEXTURE_3D, television_colours);
    for (const GLenum side : {GL_TEXTURE_WRAP_S, GL_TEXTURE_WRAP_T, GL_TEXTURE_WRAP_R})
        gl.TexParameteri(GL_TEXTURE_3D, side, GL_CLAMP_TO_EDGE);
    for (const GLenum filter : {GL_TEXTURE_MIN_FILTER, GL_TEXTURE_MAG_FILTER})
        gl.TexParameteri(GL_TEXTURE_3D, filter, GL_LINEAR);
    gl.PixelStorei(GL_UNPACK_ALIGNMENT, 1);
    gl.TexImage3D(GL_TEXTURE_3D, 0, GL_RGB8, 32, 32, 32, 0, GL_RGB, GL_UNSIGNED_BYTE, table->entries);
    gl.PixelStorei(GL_UNPACK_ALIGNMENT, 4);
}

void gl_draw_picture(GLuint texture, const GlPicture& p) {
    gl_set_blend(p.transparent ? BLEND_OVER : NO_BLEND);
    gl_set_stencil(NO_STENCIL);
    gl_clip_nothing();
    gl_use_texture(UNIT_PICTURE, texture);
    gl_use_program(program);
    gl.Uniform4f(at.uv, p.uv[0], p.uv[1], p.uv[2], p.uv[3]);
    gl.Uniform4f(at.bounds, p.bounds[0], p.bounds[1], p.bounds[2], p.bounds[3]);
    gl.Uniform2f(at.size, p.texture_size[0], p.texture_size[1]);
    gl.Uniform2f(at.scale, p.scale[0], p.scale[1]);
    gl.Uniform1i(at.filter, p.filter);
    gl.Uniform1f(at.gamma, p.gamma);
    gl.Uniform1i(at.fxaa, p.fxaa);
    gl.Uniform1f(at.sharpen, p.sharpen);
    gl.Uniform1f(at.scanlines, p.scanlines);
    gl.Uniform1f(at.lines, p.lines);
    gl.Uniform1f(at.line_height, p.line_height);
    gl.Uniform1i(at.television, !p.television ? 0 : !television_table ? 1 : 2);
    gl_draw_everywhere();
}
