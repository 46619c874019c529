#include "gpu/opengl/custom_textures.h"

#include "gpu/opengl/pipeline.h"
#include "gpu/opengl/programs.h"
#include "gpu/opengl/surfaces.h"

#include <unordered_map>

ModTexture mod_texture_table[65536];
static ModTextureProvider* mod_texture_provider;
static bool asking; // the provider may look textures up itself

GlCustomTexture gl_custom_texture;
static std::unordered_map<u32, GlCustomTexture> on_card;

void mod_set_texture_provider(ModTextureProvider* provider) { mod_texture_provider = provider; }

const u16* mod_texture_lookup(u32 id, i32* width, i32* height) {
    if (!id || !width || !height) return nullptr;
    const ModTexture& entry = mod_texture_table[id & 0xFFFF];
    if (!entry.pixels && mod_texture_provider && !asking) {
        asking = true;
        mod_texture_provider(id, width, height);
        asking = false;
    }
    *width = entry.width, *height = entry.height;
    return entry.pixels;
}

static GlCustomTexture upload(u32 id) {
    GlCustomTexture made{};
    const u16* const pixels = mod_texture_lookup(id, &made.width, &made.height);
    if (!pixels || made.width < 1 || made.height < 1) return {};
    gl_drain_errors();
    made.texture = gl_create_texture(UNIT_EXTRA, GL_NEAREST);
    gl.PixelStorei(GL_UNPACK_ALIGNMENT, 1);
    gl.TexImage2D(GL_TEXTURE_2D, 0, GL_R16UI, made.width, made.height, 0, GL_RED_INTEGER, GL_UNSIGNED_SHORT,
                  pixels);
    gl.PixelStorei(GL_UNPACK_ALIGNMENT, 4);
    if (gl.GetError() == GL_NO_ERROR) return made;
    gl_use_texture(UNIT_EXTRA, 0);
    gl.DeleteTextures(1, &made.texture);
    return {};
}

int gl_select_custom_texture(u32 id) {
    if (!id) return gl_custom_texture = {}, 1;
    if (!gl_ready || gl_dual_raster) return 0;
    GlCustomTexture& texture = on_card[id & 0xFFFF];
    if (!texture.texture) texture = upload(id);
    if (!texture.texture) return 0;
    gl_custom_texture = texture;
    return 1;
}

void gl_delete_custom_textures() {
    for (const auto& [id, texture] : on_card) gl.DeleteTextures(1, &texture.texture);
    on_card.clear();
    gl_custom_texture = {};
}
