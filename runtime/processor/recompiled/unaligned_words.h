// LWL and LWR merge an aligned word into the register's old value, SWL and SWR the register into memory.
// Whoever includes this says first, with load_word_delayed, how a word is loaded.
#pragma once

#include "base/compiler_hints.h"
#include "board/cpu_context.h"

SUPPORT_ROUTINE u32 merge_left(u32 address, u32 old, u32 word) {
    const u32 shift = 24 - 8 * (address & 3);
    return (old & ((1u << shift) - 1)) | word << shift;
}

SUPPORT_ROUTINE u32 merge_right(u32 address, u32 old, u32 word) {
    const u32 shift = 8 * (address & 3);
    return (old & ~(0xFFFFFFFFu >> shift)) | word >> shift;
}

FORM_ROUTINE u32 load_word_left(CpuContext* ctx, u32 address, u32 old, u32 rt, u32 mask) {
    return merge_left(address, old, load_word_delayed(ctx, address & ~3u, rt, mask));
}

FORM_ROUTINE u32 load_word_right(CpuContext* ctx, u32 address, u32 old, u32 rt, u32 mask) {
    return merge_right(address, old, load_word_delayed(ctx, address & ~3u, rt, mask));
}

FORM_ROUTINE void store_word_left(CpuContext* ctx, u32 address, u32 value) {
    const u32 aligned = address & ~3u;
    const u32 shift = 24 - 8 * (address & 3);
    ctx->write32(aligned, (ctx->read32(aligned) & ~(0xFFFFFFFFu >> shift)) | value >> shift);
}

FORM_ROUTINE void store_word_right(CpuContext* ctx, u32 address, u32 value) {
    const u32 aligned = address & ~3u;
    const u32 shift = 8 * (address & 3);
    ctx->write32(aligned, (ctx->read32(aligned) & ((1u << shift) - 1)) | value << shift);
}
