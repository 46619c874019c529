// Selection of the renderer, once, before the GPU is reset at start-up.
#include "gpu/renderer_backend.h"

#include <cstdio>
#include <cstdlib>

// Software stands here from the start, so backend_call has a table to read even before a choice is
// made.
const RendererBackend* active_backend = &software_backend;
i32 renderer_opengl_selected;

const RendererBackend* select_renderer_backend(int kind) {
    renderer_opengl_selected = kind == 1;
    active_backend = kind == 1 ? &opengl_backend : &software_backend;
    if (kind == 1) std::printf("vantrel: renderer = opengl (%s)\n", active_backend->name);
    if (kind == 2)
        std::printf("vantrel: renderer = vulkan requested but unavailable — falling back to software\n");
    return active_backend;
}

// Flag and table change together, so renderer_is_opengl keeps agreeing with the table that draws.
void fall_back_to_software() {
    renderer_opengl_selected = 0;
    active_backend = &software_backend;
}
