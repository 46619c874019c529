// Textures that a mod's code brings along: while one is selected, it stands in VRAM's place for whatever is
// textured. Its words lie from VRAM's upper left corner on, and a primitive's page, colour depth and palette
// mean the same places as ever; beyond its edges everything is transparent.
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

// For the primitives from now on; 0 = VRAM again. Answers 0 when it can't be had, and nothing changes. The
// flagged one leaves palettes to VRAM.
int gl_select_custom_texture(u32 id);
int gl_select_custom_texture_flagged(u32 id);

// 1 while the switch is on, for a selected texture that isn't flagged and each blending but the difference
// (mode 2).
int mod_custom_texture_test(u32 selected, int flagged, int mode);
int mod_set_custom_texture_switch(int on); // answers what it is now

struct GlCustomTexture {
    GLuint texture; // 0 = none
    bool vram_palette;
    bool operator==(const GlCustomTexture&) const = default;
};
extern GlCustomTexture gl_custom_texture; // the selected one
void gl_delete_custom_textures();
