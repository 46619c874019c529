#include "gpu/opengl/vram_events.h"

#include "base/host_services.h"
#include "base/trace_ring.h"
#include "gpu/gpu_state.h"
#include "gpu/opengl/vram_copies.h"

#include <iterator>
#include <vector>

static TraceRing<VramEvent, VRAM_EVENTS> vram_op_log;

void gl_log_vram_event(VramEventKind kind, const VramRect& rect) {
    vram_op_log.next() = {(u32)frame_number, kind, (i16)rect.x0, (i16)rect.y0, (i16)rect.x1, (i16)rect.y1};
}

u64 gl_vram_op_count() { return vram_op_log.sequence; }

int gl_vram_op_at(u64 index, VramEvent* out) {
    if (index >= vram_op_log.sequence || vram_op_log.sequence - index > VRAM_EVENTS) return 0;
    *out = vram_op_log.records[index % VRAM_EVENTS];
    return 1;
}

int gl_compare_vram(VramComparison* out) {
    constexpr u32 BETWEEN_SAMPLES = 977;
    *out = {};
    std::vector<u16> words(VRAM_WIDTH * VRAM_HEIGHT);
    if (!gl_read_vram_rect(0, 0, VRAM_WIDTH, VRAM_HEIGHT, words.data())) return 0;
    gl_log_vram_event(VRAM_COMPARED, ALL_OF_VRAM);
    for (u32 i = 0; i < words.size(); i++) {
        if (words[i] == gpu_vram[i]) continue;
        const i32 x = (i32)i % VRAM_WIDTH, y = (i32)i / VRAM_WIDTH;
        const VramRect here = {x, y, x, y};
        out->bounds = out->different ? out->bounds.with(here) : here;
        if (out->different++ % BETWEEN_SAMPLES == 0 && out->sample_count < (i32)std::size(out->samples))
            out->samples[out->sample_count++] = {x, y, gpu_vram[i], words[i]};
    }
    return out->sample_count + 1;
}
