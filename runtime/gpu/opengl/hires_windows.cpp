/*
 * Keeps up to four sharp surfaces, each covering a range of VRAM's columns at full height, for
 * what is displayed. gl_hires_window_for_span looks for one that holds the wanted columns and
 * otherwise makes one, merging it with existing windows where limits allow. A new window is filled
 * from the VRAM surface and the old windows before those it replaces are deleted. Null means that
 * the display stays at 1x.
 */
#include "gpu/opengl/hires_windows.h"

#include "gpu/gpu.h"
#include "gpu/opengl/batch.h"
#include "gpu/opengl/pipeline.h"
#include "gpu/opengl/vram_copies.h"

#include <algorithm>
#include <cstdio>

// The used ones lie at the front without gaps. Making a window may move them, so a pointer into
// the array lasts only until then.
GlSurface gl_hires_windows[4];
i32 gl_hires_window_count;
u32 gl_hires_window_created;
// Silences the messages, not the attempts: each call that finds no window tries again.
static bool refused; // said once

struct Span {
    i32 x0, x1; // columns [x0, x1)

    bool holds(const Span& s) const { return x0 <= s.x0 && x1 >= s.x1; }
    bool meets(const Span& s) const { return x0 < s.x1 && x1 > s.x0; }
    Span with(const Span& s) const { return {std::min(x0, s.x0), std::max(x1, s.x1)}; }
};
static Span span_of(const GlSurface& window) {
    return {window.first_column, window.first_column + window.columns};
}

// Colour, depth and stencil.
static u64 cost(Span span) {
    // 640 columns at 4x are 640 * 4096 * 16 bytes, or 40 MiB. The first cast keeps the product
    // from overflowing 32 bits.
    return (u64)(span.x1 - span.x0) * 4096 * (u64)gl_internal_scale * (u64)gl_internal_scale;
}

u64 gl_hires_window_memory() {
    u64 total = 0;
    for (i32 i = 0; i < gl_hires_window_count; i++) total += cost(span_of(gl_hires_windows[i]));
    return total;
}

// A set bit i in `replaced` means that window i will go, so it takes up neither a place nor memory
// here. A limit or budget of 0 means none.
static bool fits(Span span, u32 replaced) {
    u64 total = cost(span);
    i32 kept = 0;
    for (i32 i = 0; i < gl_hires_window_count; i++)
        if (!(replaced >> i & 1)) kept++, total += cost(span_of(gl_hires_windows[i]));
    const i32 longest = std::max(span.x1 - span.x0, +VRAM_HEIGHT) * gl_internal_scale;
    return kept < 4 && (!gl_max_texture_dim || longest <= gl_max_texture_dim) &&
           (!gl_vram_budget || total <= gl_vram_budget);
}

// What was drawn so far, as sharp as any surface has it.
static void fill_from(const GlSurface& source, const GlSurface& window) {
    // The shared columns, which each surface counts from its own first one: of [0,640) and
    // [320,1024) they are [320,640), read from 320 on and written from 0 on, times the scale.
    const Span a = span_of(source), b = span_of(window), both = {std::max(a.x0, b.x0), std::min(a.x1, b.x1)};
    if (both.x0 >= both.x1) return;
    gl_read_from(source.framebuffer);
    gl.BlitFramebuffer((both.x0 - a.x0) * source.scale, 0, (both.x1 - a.x0) * source.scale,
                       VRAM_HEIGHT * source.scale, (both.x0 - b.x0) * window.scale, 0,
                       (both.x1 - b.x0) * window.scale, VRAM_HEIGHT * window.scale, GL_COLOR_BUFFER_BIT,
                       GL_NEAREST);
}

static const GlSurface* gl_create_hires_window(Span span, u32 replaced) {
    if (!fits(span, replaced)) return nullptr;
    GlSurface window;
    if (!gl_create_surface(window, span.x0, span.x1 - span.x0, gl_internal_scale)) {
        if (!refused)
            printf(
                "vantrel: GL high-resolution window %dx%d failed to allocate; that display presents at 1x\n",
                (span.x1 - span.x0) * gl_internal_scale, VRAM_HEIGHT * gl_internal_scale);
        refused = true;
        return nullptr;
    }
    gl_clip_nothing();
    window.draw_to();
    // VRAM first, since it covers everything; the windows then put their sharper pixels over it.
    fill_from(gl_vram_surface, window);
    for (i32 i = 0; i < gl_hires_window_count; i++) fill_from(gl_hires_windows[i], window);

    i32 kept = 0;
    // kept never passes i, so no window is overwritten before it has been looked at.
    for (i32 i = 0; i < gl_hires_window_count; i++) {
        if (replaced >> i & 1)
            gl_delete_surface(gl_hires_windows[i]);
        else
            gl_hires_windows[kept++] = gl_hires_windows[i];
    }
    gl_hires_windows[kept] = window;
    gl_hires_window_count = kept + 1;
    gl_hires_window_created++;
    // The blits carried colour only, so the new window's stencil doesn't match what was drawn.
    gl_forget_stencil();
    printf("vantrel: GL high-resolution window x=[%d,%d) at %dx: %dx%d (%llu MiB; %d tile%s)\n", span.x0,
           span.x1, gl_internal_scale, window.columns * window.scale, VRAM_HEIGHT * window.scale,
           (unsigned long long)(cost(span) >> 20), gl_hires_window_count,
           gl_hires_window_count == 1 ? "" : "s");
    return &gl_hires_windows[kept];
}

static Span displayed;

static const GlSurface* holder_of(const Span& span) {
    for (i32 i = 0; i < gl_hires_window_count; i++)
        if (span_of(gl_hires_windows[i]).holds(span)) return &gl_hires_windows[i];
    return nullptr;
}

const GlSurface* gl_displayed_hires_window() {
    const GlSurface* const window = holder_of(displayed);
    // Without a window for the displayed columns, the first one stands in.
    return window || !gl_hires_window_count ? window : &gl_hires_windows[0];
}

const GlSurface* gl_hires_window_for_span(i32 x0, i32 x1) {
    const Span wanted = {std::max(x0, 0), std::min(x1, +VRAM_WIDTH)};
    if (!gl_hires_window || !gl_ready || wanted.x0 >= wanted.x1) return nullptr;
    // Noted before the search, so it holds even when no window can be made.
    displayed = wanted;
    gl_flush_batch(); // what was drawn so far must be on all surfaces
    if (const GlSurface* const window = holder_of(wanted)) return window;

    // One window over all is best, since games show one part while they draw the next; else one over those
    // that meet the span, else one of its own.
    const Span aligned = {wanted.x0 & ~63, (wanted.x1 + 63) & ~63};
    Span all = aligned, meeting = aligned;
    u32 all_mask = 0, meeting_mask = 0;
    for (i32 i = 0; i < gl_hires_window_count; i++) {
        const Span span = span_of(gl_hires_windows[i]);
        all = all.with(span), all_mask |= 1u << i;
        if (span.meets(aligned)) meeting = meeting.with(span), meeting_mask |= 1u << i;
    }
    const GlSurface* window = gl_create_hires_window(all, all_mask);
    // With the same mask it would be the attempt that has just failed.
    if (!window && meeting_mask && meeting_mask != all_mask)
        window = gl_create_hires_window(meeting, meeting_mask);
    // Replaces nothing, so it needs a free place. Without any windows the first attempt was
    // already this one.
    if (!window && all_mask) window = gl_create_hires_window(aligned, 0);
    if (!window && !refused)
        printf(
            "vantrel: GL high-resolution window [%d,%d) at %dx does not fit beside %d tile%s (GPU limit %d, %llu MiB budget); that display presents at 1x\n",
            aligned.x0, aligned.x1, gl_internal_scale, gl_hires_window_count,
            gl_hires_window_count == 1 ? "" : "s", gl_max_texture_dim,
            (unsigned long long)(gl_vram_budget >> 20));
    refused |= !window;
    return window;
}

void gl_delete_hires_windows() {
    for (i32 i = 0; i < gl_hires_window_count; i++) gl_delete_surface(gl_hires_windows[i]);
    gl_hires_window_count = 0, gl_hires_window_created = 0;
    // After a fresh start, a failure is worth a message again.
    refused = false;
}
