// The program's checksums against zlib and the published SHA-256 digests, at every awkward length and split.
#include "base/checksums.h"

#include <gtest/gtest.h>
#include <zlib.h>

#include <algorithm>
#include <random>
#include <string>
#include <vector>

// The fixed seed gives the same bytes in each run, so a failure can be repeated.
static std::vector<u8> random_bytes(size_t count) {
    std::mt19937 random(1);
    std::vector<u8> bytes(count);
    for (u8& byte : bytes) byte = (u8)random();
    return bytes;
}

TEST(Checksums, Crc32EqualsZlibForAnyLengthAndSplit) {
    const std::vector<u8> bytes = random_bytes(300);
    for (size_t length = 0; length <= 40; length++) {
        // Two overloads meet here: the one with two arguments is the program's, the one with three
        // is zlib's.
        EXPECT_EQ(crc32(bytes.data(), (u64)length), crc32(0L, bytes.data(), (uInt)length));
        // The update works on the bare register, so the caller starts with all ones and inverts
        // the end result. Length 0 also tries an empty first piece.
        const u32 first = crc32_update(0xFFFFFFFF, bytes.data(), length);
        EXPECT_EQ(~crc32_update(first, bytes.data() + length, 300 - length),
                  crc32(0L, bytes.data(), (uInt)300));
    }
}

TEST(Checksums, Sha256PublishedDigests) {
    // The text of 56 bytes no longer fits one block of 64 with its padding: 56 + 1 + 8 = 65.
    const std::pair<std::string, const char*> cases[] = {
        {"", "e3b0c44298fc1c149afbf4c8996fb92427ae41e4649b934ca495991b7852b855"},
        {"abc", "ba7816bf8f01cfea414140de5dae2223b00361a396177a9cb410ff61f20015ad"},
        {"abcdbcdecdefdefgefghfghighijhijkijkljklmklmnlmnomnopnopq",
         "248d6a61d20638b8e5c026930c3e6039a33ce45964ff2167f6ecedd419db06c1"},
        {std::string(1000000, 'a'), "cdc76e5c9914fb9281a1c7e284d73e67f1809a48a497200e046d39ccc7112cd0"},
    };
    for (const auto& [text, expected] : cases) {
        u8 digest[32];
        sha256((const u8*)text.data(), text.size(), digest);
        EXPECT_EQ(sha256_text(digest), expected);
    }
}

TEST(Checksums, Sha256InPiecesEqualsOneCall) {
    const std::vector<u8> bytes = random_bytes(300);
    // 55 and 119 are the longest lengths whose padding still fits the last block; 56 and 120 need
    // one more.
    for (size_t length : {55, 56, 63, 64, 119, 120, 300}) {
        u8 whole[32], pieces[32];
        sha256(bytes.data(), length, whole);
        // Pieces of 63 leave a block one byte short, and pieces of 65 run one byte into the next,
        // so the context must carry a rest between calls.
        for (size_t step : {1, 63, 65}) {
            Sha256Context ctx;
            sha256_init(&ctx);
            for (size_t at = 0; at < length; at += step)
                sha256_update(&ctx, bytes.data() + at, std::min(step, length - at));
            sha256_final(&ctx, pieces);
            EXPECT_EQ(sha256_text(pieces), sha256_text(whole)) << length << " in steps of " << step;
        }
    }
}
