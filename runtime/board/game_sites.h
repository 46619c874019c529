// What a game's description says of the places in its code that compute for a picture of 4:3 and for the view
// that the console can draw.
#pragma once

#include "base/types.h"
#include "board/game_addresses.h"

// Each record below names an instruction by its address and the word expected there.
struct SignedXBoundDecl {
    u32 address;
    u32 expected; // LUI, or ADDIU/ORI rt,$zero,imm
};

struct CullKeepDecl {
    u32 address;
    u32 expected; // SLT, SLTU, SLTI or SLTIU
    u32 result;   // 0 or 1
};

struct CullAngleDecl {
    u32 address;
    u32 expected; // ADDI/ADDIU rt,$zero,1..1023
};

struct MaskedRejectDecl {
    u32 address;
    u32 expected; // BNE rs,$zero
    u32 reject_mask;
};

struct AspectConeSiteDecl {
    u32 address;
    u32 expected; // SLTI or SLT
    u32 cosine_threshold;
    u32 object_reg, x_reg, z_reg, y_reg;
    bool queue_guard;
};

// The game's view cone and the three queues of the objects that passed it.
struct AspectConeDecl {
    u32 forward_addr;
    u32 object_type_offset;
    u32 object_reg, x_reg, z_reg, y_reg;
    u32 hysteresis_pixels;
    u32 queue_reserve;
    u32 queue_count_addrs[3];
    u32 queue_capacities[3];
    u32 queue_type_masks[3];
};

// The scrolling tile background: seven instruction sites, then where the game keeps its layers.
struct Bg2dDecl {
    u32 count_site = 0, startcol_site = 0, startx_site = 0;
    u32 stream_left_site = 0, stream_right_site = 0;
    u32 bufbase_site = 0, cap_site = 0;
    u32 layer_base = GAME_BG2D_LAYERS;
    u32 ring_base = GAME_BG2D_RINGS;
    u32 map_size_addr = GAME_BG2D_MAP_SIZE;
    u32 layer_stride_addr = GAME_BG2D_LAYER_STRIDE;
    u32 ring_cols = 64; // a power of two
    u32 layer_count = 3;
    u32 layer_struct_stride = 84;
    u32 init_func = 0;
    u32 packet_cap = 1000;
};

// An instruction that reads a distance from `reg`, which may hold at most `max` there.
struct DrawDistanceClampSite {
    u32 address;
    u32 expected;
    i32 reg;
    i32 max;
};
