// CRC-32 by slicing-by-8 (guest RAM images are megabytes) and SHA-256 as FIPS 180-4 has it.
#include "base/checksums.h"

#include <array>
#include <bit>
#include <cstring>
#include <fstream>
#include <vector>

using CrcTables = std::array<std::array<u32, 256>, 8>;

static constexpr CrcTables make_crc_tables() {
    CrcTables tables{};
    for (u32 i = 0; i < 256; i++) {
        u32 value = i;
        for (int bit = 0; bit < 8; bit++) value = (value >> 1) ^ (value & 1 ? 0xEDB88320 : 0);
        tables[0][i] = value;
    }
    for (u32 k = 1; k < 8; k++)
        for (u32 i = 0; i < 256; i++)
            tables[k][i] = (tables[k - 1][i] >> 8) ^ tables[0][tables[k - 1][i] & 0xFF];
    return tables;
}

static constexpr CrcTables crc_tables = make_crc_tables();

u32 crc32_update(u32 crc, const u8* data, u64 length) {
    const CrcTables& t = crc_tables;
    for (; length >= 8; data += 8, length -= 8) {
        crc = t[7][(crc ^ data[0]) & 0xFF] ^ t[6][((crc >> 8) ^ data[1]) & 0xFF] ^
              t[5][((crc >> 16) ^ data[2]) & 0xFF] ^ t[4][(crc >> 24) ^ data[3]] ^ t[3][data[4]] ^
              t[2][data[5]] ^ t[1][data[6]] ^ t[0][data[7]];
    }
    for (; length; data++, length--) crc = (crc >> 8) ^ t[0][(crc ^ *data) & 0xFF];
    return crc;
}

u32 crc32(const u8* data, u64 length) { return ~crc32_update(0xFFFFFFFF, data, length); }

static constexpr u32 sha256_constants[64] = {
    0x428a2f98, 0x71374491, 0xb5c0fbcf, 0xe9b5dba5, 0x3956c25b, 0x59f111f1, 0x923f82a4, 0xab1c5ed5,
    0xd807aa98, 0x12835b01, 0x243185be, 0x550c7dc3, 0x72be5d74, 0x80deb1fe, 0x9bdc06a7, 0xc19bf174,
    0xe49b69c1, 0xefbe4786, 0x0fc19dc6, 0x240ca1cc, 0x2de92c6f, 0x4a7484aa, 0x5cb0a9dc, 0x76f988da,
    0x983e5152, 0xa831c66d, 0xb00327c8, 0xbf597fc7, 0xc6e00bf3, 0xd5a79147, 0x06ca6351, 0x14292967,
    0x27b70a85, 0x2e1b2138, 0x4d2c6dfc, 0x53380d13, 0x650a7354, 0x766a0abb, 0x81c2c92e, 0x92722c85,
    0xa2bfe8a1, 0xa81a664b, 0xc24b8b70, 0xc76c51a3, 0xd192e819, 0xd6990624, 0xf40e3585, 0x106aa070,
    0x19a4c116, 0x1e376c08, 0x2748774c, 0x34b0bcb5, 0x391c0cb3, 0x4ed8aa4a, 0x5b9cca4f, 0x682e6ff3,
    0x748f82ee, 0x78a5636f, 0x84c87814, 0x8cc70208, 0x90befffa, 0xa4506ceb, 0xbef9a3f7, 0xc67178f2};

static u32 big_endian_word(const u8* bytes) {
    return (u32)bytes[0] << 24 | (u32)bytes[1] << 16 | (u32)bytes[2] << 8 | bytes[3];
}

void sha256_transform(Sha256Context* ctx, const u8 block[64]) {
    u32 w[64];
    for (int i = 0; i < 16; i++) w[i] = big_endian_word(block + 4 * i);
    for (int i = 16; i < 64; i++) {
        const u32 s0 = std::rotr(w[i - 15], 7) ^ std::rotr(w[i - 15], 18) ^ (w[i - 15] >> 3);
        const u32 s1 = std::rotr(w[i - 2], 17) ^ std::rotr(w[i - 2], 19) ^ (w[i - 2] >> 10);
        w[i] = w[i - 16] + s0 + w[i - 7] + s1;
    }
    auto [a, b, c, d, e, f, g, h] = std::to_array(ctx->state);
    for (int i = 0; i < 64; i++) {
        const u32 s1 = std::rotr(e, 6) ^ std::rotr(e, 11) ^ std::rotr(e, 25);
        const u32 t1 = h + s1 + ((e & f) ^ (~e & g)) + sha256_constants[i] + w[i];
        const u32 s0 = std::rotr(a, 2) ^ std::rotr(a, 13) ^ std::rotr(a, 22);
        const u32 t2 = s0 + ((a & b) ^ (a & c) ^ (b & c));
        h = g, g = f, f = e, e = d + t1, d = c, c = b, b = a, a = t1 + t2;
    }
    const u32 sums[8] = {a, b, c, d, e, f, g, h};
    for (int i = 0; i < 8; i++) ctx->state[i] += sums[i];
}

void sha256_init(Sha256Context* ctx) {
    *ctx = {{0x6a09e667, 0xbb67ae85, 0x3c6ef372, 0xa54ff53a, 0x510e527f, 0x9b05688c, 0x1f83d9ab, 0x5be0cd19},
            0,
            {},
            0};
}

void sha256_update(Sha256Context* ctx, const u8* data, u64 length) {
    ctx->total += length;
    if (ctx->block_len) {
        const u64 taken = length < 64 - ctx->block_len ? length : 64 - ctx->block_len;
        memcpy(ctx->block + ctx->block_len, data, taken);
        ctx->block_len += taken, data += taken, length -= taken;
        if (ctx->block_len < 64) return;
        sha256_transform(ctx, ctx->block);
        ctx->block_len = 0;
    }
    for (; length >= 64; data += 64, length -= 64) sha256_transform(ctx, data);
    if (length) memcpy(ctx->block, data, length);
    ctx->block_len = length;
}

void sha256_final(Sha256Context* ctx, u8 out[32]) {
    const u64 bits = ctx->total * 8;
    const u8 padding[64] = {0x80};
    sha256_update(ctx, padding, 1 + (119 - ctx->block_len) % 64);
    u8 length[8];
    for (int i = 0; i < 8; i++) length[i] = (u8)(bits >> (56 - 8 * i));
    sha256_update(ctx, length, 8);
    for (int i = 0; i < 32; i++) out[i] = (u8)(ctx->state[i / 4] >> (24 - 8 * (i % 4)));
}

void sha256(const u8* data, u64 length, u8 out[32]) {
    Sha256Context ctx;
    sha256_init(&ctx);
    sha256_update(&ctx, data, length);
    sha256_final(&ctx, out);
}

std::string sha256_text(const u8 digest[32]) {
    std::string text;
    for (int i = 0; i < 32; i++) {
        text += "0123456789abcdef"[digest[i] >> 4];
        text += "0123456789abcdef"[digest[i] & 15];
    }
    return text;
}

std::string sha256_of(const void* bytes, u64 length) {
    u8 digest[32];
    sha256((const u8*)bytes, length, digest);
    return sha256_text(digest);
}

std::string sha256_of_file(const std::filesystem::path& path) {
    std::ifstream file(path, std::ios::binary);
    Sha256Context context;
    sha256_init(&context);
    std::vector<char> bytes(1 << 16);
    while (file.read(bytes.data(), (std::streamsize)bytes.size()) || file.gcount())
        sha256_update(&context, (const u8*)bytes.data(), (u64)file.gcount());
    if (!file.eof()) return {};
    u8 digest[32];
    sha256_final(&context, digest);
    return sha256_text(digest);
}

u64 quick_hash(const void* bytes, u64 length) {
    u64 hash = 0x14650FB0739D0383;
    for (u64 i = 0; i < length; i++) hash = (hash ^ ((const u8*)bytes)[i]) * QUICK_HASH_PRIME;
    return hash;
}
