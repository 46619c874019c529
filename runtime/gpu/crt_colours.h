// The colours of 15-bit pixels on a television tube: one table for all of them.
#pragma once

#include "base/types.h"

enum CrtMode { CRT_RAW, CRT_PLAIN, CRT_COMPOSITE, CRT_TRINITRON };

struct CrtColorParams {
    i32 mode;
    double strength; // negative = the mode's own
    i32 primaries;   // of the screen: 1 Display P3, else sRGB
};

struct CrtColorTable {
    u8 entries[32768][3]; // red, green, blue by 15-bit colour
    u8 raw;               // plain expansion to 8 bits
};

int crt_mode_from_name(const char* name, i32* out);                 // "raw", "crt", "composite", "trinitron"
CrtColorTable* crt_color_table_build(const CrtColorParams* params); // null without memory
void crt_color_table_free(CrtColorTable* table);
void crt_color_table_lookup(const CrtColorTable* table, u32 colour, u8* r, u8* g, u8* b);
