/*
 * Turns a mod's 16-bit pixels into VRAM-sized textures when they are first selected.
 * mod_texture_lookup finds the pixels, upload puts them on the card, and select keeps the texture
 * by number and makes it the current one.
 */
#include "gpu/opengl/custom_textures.h"

#include "gpu/gpu.h"
#include "gpu/opengl/pipeline.h"
#include "gpu/opengl/programs.h"
#include "gpu/opengl/surfaces.h"

#include <algorithm>
#include <unordered_map>
#include <vector>

ModTexture mod_texture_table[65536];
static ModTextureProvider* mod_texture_provider;
// Set during the call, so that a lookup from within the provider doesn't call it again.
static bool asking; // the provider may look textures up itself

GlCustomTexture gl_custom_texture;
static std::unordered_map<u32, GLuint> on_card;

void mod_set_texture_provider(ModTextureProvider* provider) { mod_texture_provider = provider; }

const u16* mod_texture_lookup(u32 id, i32* width, i32* height) {
    if (!id || !width || !height) return nullptr;
    // A reference, so that what the provider puts into the table is seen below.
    const ModTexture& entry = mod_texture_table[id & 0xFFFF];
    if (!entry.pixels && mod_texture_provider && !asking) {
        asking = true;
        mod_texture_provider(id, width, height);
        asking = false;
    }
    *width = entry.width, *height = entry.height;
    return entry.pixels;
}

// As large as VRAM, so that the shader finds its words where it finds VRAM's. 0 = there is none.
static GLuint upload(u32 id) {
    i32 width, height;
    const u16* const pixels = mod_texture_lookup(id, &width, &height);
    if (!pixels || width < 1 || height < 1) return 0;
    // Starts as zeros, which is what remains beyond a smaller picture's edges.
    std::vector<u16> words(VRAM_WIDTH * VRAM_HEIGHT);
    for (i32 row = 0; row < std::min(height, +VRAM_HEIGHT); row++)
        std::copy_n(pixels + (size_t)row * (size_t)width, std::min(width, +VRAM_WIDTH),
                    &words[(size_t)row * VRAM_WIDTH]);
    // Older errors would otherwise be taken for a failed upload.
    gl_drain_errors();
    const GLuint texture = gl_create_texture(UNIT_EXTRA, GL_NEAREST);
    gl.TexImage2D(GL_TEXTURE_2D, 0, GL_R16UI, VRAM_WIDTH, VRAM_HEIGHT, 0, GL_RED_INTEGER, GL_UNSIGNED_SHORT,
                  words.data());
    if (gl.GetError() == GL_NO_ERROR) return texture;
    gl_delete_texture(texture);
    return 0;
}

static int select(u32 id, bool vram_palette) {
    if (!id) return gl_custom_texture = {}, 1;
    if (!gl_ready || gl_dual_raster) return 0;
    // A failed upload leaves 0 here, so the next selection tries again; a finished one isn't read
    // from the table again.
    GLuint& texture = on_card[id & 0xFFFF];
    if (!texture) texture = upload(id);
    if (!texture) return 0;
    gl_custom_texture = {texture, vram_palette};
    return 1;
}

int gl_select_custom_texture(u32 id) { return select(id, false); }
int gl_select_custom_texture_flagged(u32 id) { return select(id, true); }

static bool mod_custom_texture_switch;
int mod_set_custom_texture_switch(int on) { return mod_custom_texture_switch = on != 0; }

int mod_custom_texture_test(u32 selected, int flagged, int mode) {
    return mod_custom_texture_switch && selected && !flagged && (mode == 0 || mode == 1 || mode == 3);
}

void gl_delete_custom_textures() {
    for (const auto& [id, texture] : on_card) gl_delete_texture(texture);
    on_card.clear();
    // The selection must not name a deleted texture.
    gl_custom_texture = {};
}
