// CRC-32 (IEEE 802.3, as zlib), SHA-256 and a quick hash for the whole program. C++ linkage keeps crc32 apart
// from zlib's own.
#pragma once

#include "base/types.h"

#include <filesystem>
#include <string>

// No inversion: start with 0xFFFFFFFF, chain over buffers, invert the end.
u32 crc32_update(u32 crc, const u8* data, u64 length);
u32 crc32(const u8* data, u64 length);

struct Sha256Context {
    u32 state[8];
    u64 total;
    u8 block[64];
    u64 block_len;
};

void sha256_init(Sha256Context* ctx);
void sha256_update(Sha256Context* ctx, const u8* data, u64 length);
void sha256_transform(Sha256Context* ctx, const u8 block[64]);
void sha256_final(Sha256Context* ctx, u8 out[32]);
void sha256(const u8* data, u64 length, u8 out[32]);
std::string sha256_text(const u8 digest[32]);                  // 64 lower-case digits
std::string sha256_of(const void* bytes, u64 length);          // the same
std::string sha256_of_file(const std::filesystem::path& path); // the same; empty when it can't be read

// For finding equal texts and packets again, not against anybody who wants them to look equal.
constexpr u64 QUICK_HASH_PRIME = 0x100000001B3;
u64 quick_hash(const void* bytes, u64 length);
