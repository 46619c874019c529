// One texture for each element that was ever shown.
#include "frontend/window/osd_overlay.h"

#include "base/osd.h"
#include "frontend/window/host_window.h"

#include <SDL3/SDL_render.h>

static struct {
    SDL_Texture* texture;
    i32 width, height;
} caches[OSD_ELEMENTS];

static void draw(const OsdElement& element, u32 index) {
    auto& [texture, width, height] = caches[index];
    if (!texture || width != element.width || height != element.height) {
        SDL_DestroyTexture(texture);
        width = element.width;
        height = element.height;
        texture = SDL_CreateTexture(sdl_renderer, SDL_PIXELFORMAT_ARGB8888, SDL_TEXTUREACCESS_STREAMING,
                                    width, height);
        if (!texture) return;
        SDL_SetTextureBlendMode(texture, SDL_BLENDMODE_BLEND);
        SDL_SetTextureScaleMode(texture, SDL_SCALEMODE_NEAREST);
    }
    SDL_UpdateTexture(texture, nullptr, element.pixels, width * 4);
    const SDL_FRect place = {element.place.x, element.place.y, element.place.width, element.place.height};
    SDL_RenderTexture(sdl_renderer, texture, nullptr, &place);
}

void osd_compose() {
    i32 width = 0, height = 0;
    SDL_RendererLogicalPresentation ignored;
    if (!SDL_GetRenderLogicalPresentation(sdl_renderer, &width, &height, &ignored) || width <= 0 ||
        height <= 0)
        SDL_GetRenderOutputSize(sdl_renderer, &width, &height);
    OsdElement elements[OSD_ELEMENTS];
    const u32 count = osd_arrange(width, height, elements);
    for (u32 i = 0; i < count; i++) draw(elements[i], i);
}

void close_osd_overlay() {
    for (auto& cache : caches) {
        SDL_DestroyTexture(cache.texture);
        cache = {};
    }
}
