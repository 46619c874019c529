// Textures that a mod's code brings along: while one is selected, primitives are textured from it and not
// from VRAM. Its texels are VRAM words; u and v count them from its upper left corner, and its edge goes on
// for ever.
#pragma once

#include "gpu/opengl/functions.h"

#include "base/types.h"

// By their numbers, 1 to 65535. The provider is asked for one that isn't here yet, and puts it here.
struct ModTexture {
    const u16* pixels; // rows from the top; they stay where they are
    i32 width, height;
};
extern ModTexture mod_texture_table[65536];
typedef void ModTextureProvider(u32 id, i32* width, i32* height);
void mod_set_texture_provider(ModTextureProvider* provider);    // null: nobody
const u16* mod_texture_lookup(u32 id, i32* width, i32* height); // null: there is none

// For the primitives from now on; 0 = VRAM again. Answers 0 when it can't be had, and nothing changes.
int gl_select_custom_texture(u32 id);

struct GlCustomTexture {
    GLuint texture; // 0 = none
    i32 width, height;
};
extern GlCustomTexture gl_custom_texture; // the selected one
void gl_delete_custom_textures();
