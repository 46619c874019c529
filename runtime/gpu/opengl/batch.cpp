/*
 * Collects triangles in one vertex array and draws them together for as long as they share the
 * same state. gl_emit works out the state a primitive needs, flushes what is waiting when that
 * differs or the array is full, and appends the vertices. gl_flush_batch then draws them on each
 * surface and, if they reach that far, on the wide one. The waiting vertices, their kind and their
 * horizontal extent are shared by all functions here and belong together.
 */
#include "gpu/opengl/batch.h"

#include "gpu/gpu.h"
#include "gpu/opengl/hires_windows.h"
#include "gpu/opengl/programs.h"
#include "gpu/opengl/vram_copies.h"
#include "gpu/opengl/vram_events.h"
#include "gpu/opengl/wide_surfaces.h"
#include "gpu/software/backend.h"

#include <algorithm>
#include <cstddef>

// A multiple of 3, so a full array holds 2730 whole triangles.
static constexpr i32 BATCH_VERTICES = 8190;
enum { DIFFERENCE = 3 }; // the only blending that OpenGL can't mix with others

static GlVertex vertices[BATCH_VERTICES];
static i32 vertex_count;
static GLuint vertex_array, vertex_buffer;

// What all triangles of a batch have in common.
struct BatchKind {
    // Compared with the rest of the kind, so a new drawing area ends the batch; the flush clips
    // all its triangles to this one.
    VramRect area;
    bool respects_mask, sets_mask; // sets_mask matters only to the stencil
    bool difference;
    bool two_passes; // holds one primitive
    i32 filter;
    i32 stretched;
    GlCustomTexture texture;
    bool operator==(const BatchKind&) const = default;
};
// Describes the vertices that are waiting; it means nothing while there are none.
static BatchKind kind;
static float leftmost, rightmost; // of the vertices

bool gl_create_batch() {
    gl.GenVertexArrays(1, &vertex_array);
    gl.GenBuffers(1, &vertex_buffer);
    gl_use_vertices(vertex_array);
    gl.BindBuffer(GL_ARRAY_BUFFER, vertex_buffer);
    const auto floats = [](GLuint location, GLint count, size_t offset) {
        gl.EnableVertexAttribArray(location);
        gl.VertexAttribPointer(location, count, GL_FLOAT, GL_FALSE, sizeof(GlVertex), (void*)offset);
    };
    const auto integers = [](GLuint location, GLint count, GLenum type, size_t offset) {
        gl.EnableVertexAttribArray(location);
        gl.VertexAttribIPointer(location, count, type, sizeof(GlVertex), (void*)offset);
    };
    floats(0, 2, offsetof(GlVertex, x));
    floats(1, 2, offsetof(GlVertex, u));
    floats(2, 1, offsetof(GlVertex, depth));
    floats(3, 3, offsetof(GlVertex, colour));
    integers(4, 4, GL_UNSIGNED_BYTE, offsetof(GlVertex, limits));
    integers(5, 2, GL_UNSIGNED_INT, offsetof(GlVertex, texture));
    vertex_count = 0;
    return vertex_array && vertex_buffer;
}

void gl_delete_batch() {
    gl.DeleteBuffers(1, &vertex_buffer);
    gl.DeleteVertexArrays(1, &vertex_array);
    // Vertices still waiting are dropped, not drawn.
    vertex_count = 0;
}

// Sets a uniform of the program for the batch's filter, so that program must already be in use, as
// gl_flush_batch sees to.
static void draw_pass(GlTexels texels, GlBlend blend, GlStencil stencil) {
    gl_set_blend(blend);
    gl_set_stencil(stencil);
    gl.Uniform1i(gl_programs.draw[kind.filter].texels, texels);
    gl.DrawArrays(GL_TRIANGLES, 0, vertex_count);
}

static void draw_passes() {
    const GlBlend blend = kind.difference ? BLEND_DIFFERENCE : BLEND_SUM;
    // With the mask check on and mask setting off, the first pass respects protected pixels
    // without adding any, and the second also protects what it draws, since its texels carry the
    // mask bit. With both on, either pass protects. Without the check, the stencil is left out.
    const GlStencil protect = kind.respects_mask ? STENCIL_RESPECT_AND_PROTECT : NO_STENCIL;
    const GlStencil keep = kind.respects_mask && !kind.sets_mask ? STENCIL_RESPECT : protect;
    if (!kind.two_passes) return draw_pass(ALL_TEXELS, blend, keep);
    draw_pass(UNMASKED_TEXELS, BLEND_SUM, keep);
    draw_pass(MASKED_TEXELS, blend, protect);
}

static void draw_on(const GlSurface& surface, const GlRect& clip, const DrawProgram& program,
                    GlWideStretch stretch = {1, 0}) {
    if (!clip.w || !clip.h) return;
    surface.draw_to();
    gl_clip(clip);
    // Sampling lies just inside the upper left corner of a console pixel, as the console's own does.
    const float shift = 0.5f / (float)surface.scale - 0.015625f;
    // Stretches around the centre, which stays put: with centre 160 and factor 0.75, column 0
    // lands at 40 and column 160 at 160. The division below cancels the factor that is also in the
    // scale.
    const float moved = shift - (float)surface.first_column + stretch.centre * (1 - stretch.factor);
    gl.Uniform4f(program.place, moved / stretch.factor, shift, 2 * stretch.factor / (float)surface.columns,
                 2 / (float)VRAM_HEIGHT);
    gl.Uniform1f(program.shift, shift);
    draw_passes();
}

static bool reaches_margins() {
    // Spares the wide surface a draw when all vertices lie within its centre, unless the batch is
    // of stretched kind 1, which always counts.
    const GlWideCentre centre = gl_wide_centre();
    return kind.stretched == 1 || leftmost < (float)centre.x0 || rightmost > (float)centre.x1;
}

void gl_flush_batch() {
    if (!vertex_count) return;
    const DrawProgram& program = gl_programs.draw[kind.filter];
    gl_use_program(program.program);
    gl_use_vertices(vertex_array);
    const GlCustomTexture custom = kind.texture;
    custom.texture ? gl_use_texture(UNIT_WORDS, custom.texture) : gl_use_vram_words();
    // A custom texture takes the unit where the VRAM words usually are, so a palette from VRAM
    // needs the second unit.
    if (custom.vram_palette) gl_use_vram_words(UNIT_EXTRA), gl.Uniform1i(program.palettes, UNIT_EXTRA);
    // Fills whatever is bound to GL_ARRAY_BUFFER. The vertex array doesn't restore that binding,
    // so it has to be the batch's own buffer.
    gl.BufferData(GL_ARRAY_BUFFER, vertex_count * (GLsizeiptr)sizeof(GlVertex), vertices, GL_STREAM_DRAW);
    const VramRect& area = kind.area;
    gl_for_surfaces([&](const GlSurface& surface) {
        draw_on(surface, surface.place(area.x0, area.y0, area.width(), area.height()), program);
    });
    if (gl_wide_target && reaches_margins())
        for (const GlWidePart& part : gl_wide_parts(kind.stretched, area.y0, area.height()))
            draw_on(*gl_wide_target, part.clip, program, part.stretch);
    // The program keeps its uniforms, so without this a later batch would look for its palettes in
    // the wrong unit.
    if (custom.vram_palette) gl.Uniform1i(program.palettes, UNIT_WORDS);
    vertex_count = 0;
    gl_stats.batches++;
}

// Counts only the first difference found, in this order. It needs the old kind, so it must run
// before gl_emit replaces it. If nothing differs, the array was full.
static BatchEnd why_it_ends(const BatchKind& wanted) {
    if (wanted.two_passes || wanted.texture != kind.texture) return END_ALONE;
    if (wanted.area != kind.area) return END_AREA;
    if (wanted.difference != kind.difference) return END_BLENDING;
    if (wanted.respects_mask != kind.respects_mask || wanted.sets_mask != kind.sets_mask) return END_MASK;
    if (wanted.filter != kind.filter) return END_FILTER;
    return wanted.stretched != kind.stretched ? END_WIDE : END_FULL;
}

// Needs at least one vertex and at most BATCH_VERTICES, because the space is not tested again
// after the flush.
void gl_emit(const GlPrimitive& primitive, const GlVertex* added, i32 count) {
    const bool check = sw_mask_check != 0, protect = check && sw_mask_set;
    const bool difference = primitive.blending == DIFFERENCE;
    // The texel's mask bit decides whether it blends, and whether the pixel is protected afterwards.
    const bool two_passes = primitive.textured && (difference || (check && !protect));
    const BatchKind wanted = {{sw_area_x1, sw_area_y1, sw_area_x2, sw_area_y2},
                              check,
                              protect,
                              difference,
                              two_passes,
                              primitive.filter,
                              primitive.stretched,
                              primitive.texture};
    if (two_passes || wanted != kind || vertex_count + count > BATCH_VERTICES) {
        if (vertex_count) gl_stats.ended_by[why_it_ends(wanted)]++;
        gl_flush_batch();
    }
    // Only now, since the flush above still draws the old vertices by the old kind.
    kind = wanted;
    if (check) gl_renew_stencil();
    gl_note_drawn(primitive.covered, check);
    gl_log_vram_event(VRAM_DRAWN, primitive.covered);
    if (!vertex_count) leftmost = rightmost = added->x;
    for (i32 i = 0; i < count; i++)
        leftmost = std::min(leftmost, added[i].x), rightmost = std::max(rightmost, added[i].x);
    std::copy_n(added, count, vertices + vertex_count);
    vertex_count += count;
    gl_stats.blended_alone += two_passes && primitive.blending;
    // Drawn at once: with several triangles in the batch, the second pass of an early one would
    // land on top of the first pass of a later one and upset their order.
    if (two_passes) gl_flush_batch();
}
