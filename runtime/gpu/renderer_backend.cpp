// Selection of the renderer, once, before the GPU is reset at start-up.
#include "gpu/renderer_backend.h"

#include "gpu/later_services.h"

#include <cstdio>
#include <cstdlib>

const RendererBackend* active_backend = &software_backend;
i32 renderer_opengl_selected;

const RendererBackend* select_renderer_backend(int kind) {
    const RendererBackend* opengl = kind == 1 ? opengl_renderer() : nullptr;
    if (opengl)
        std::printf("vantrel: renderer = opengl (%s)\n", opengl->name);
    else if (kind == 1 || kind == 2)
        std::printf("vantrel: renderer = %s requested but unavailable — falling back to software\n",
                    kind == 1 ? "opengl" : "vulkan");
    renderer_opengl_selected = opengl != nullptr;
    active_backend = opengl ? opengl : &software_backend;
    return active_backend;
}

int renderer_is_opengl() { return renderer_opengl_selected; }

static u64 dirty_rows[8];

void vram_dirty_rows_mark(u32 row) { dirty_rows[row >> 6 & 7] |= 1ull << (row & 63); }
u64* vram_dirty_rows_bitmap() { return dirty_rows; }
int vram_dirty_row_count() { return 512; }
int vram_dirty_rows_pending() { return 0; }

int vram_dirty_verify_enabled() {
    static const char* const text = std::getenv("PSX_NET_VRAM_DIRTY_VERIFY");
    return text && *text && *text != '0';
}
