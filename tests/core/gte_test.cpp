// The geometry coprocessor against a second model in whole numbers of any size, and what programs see of its
// registers.
#include "core/gte.h"
#include "core/cycle_clock.h"
#include "core/pipeline_timing.h"
#include "support/scratch_folder.h"
#include <array>
#include <cstring>
#include <random>

// One case: 32 data registers, 32 control registers, command word.
using Case = std::array<u32, 65>;

class CaseWriter {
  public:
    explicit CaseWriter(u32 seed) : random(seed) {}

    Case next(u32 operation) {
        Case words;
        // Whole cases of one kind each: at the edges, small enough not to saturate, or anything.
        const u32 kind = pick(4);
        for (u32& word : words)
            word = kind == 0 ? edge() << 16 | edge() : kind == 1 ? small() << 16 | small() : mixed();
        if (kind == 1)
            for (u32 n : {5, 6, 7, 13, 14, 15, 21, 22, 23, 24, 25}) words[32 + n] = (u32)(i16)words[32 + n] << pick(16);
        words[64] = (u32)random() << 6 | operation;
        return words;
    }

  private:
    std::mt19937 random;
    u32 pick(u32 count) { return random() % count; }
    u32 edge() {
        static const u16 values[] = {0, 1, 2, 0x7F, 0x80, 0xFFF, 0x1000, 0x3FF, 0x400, 0x7FFE, 0x7FFF, 0x8000, 0x8001, 0xFFFF};
        return values[pick(std::size(values))];
    }
    u32 small() { return (u16)((i32)pick(0x1000) - 0x400); }
    u32 mixed() { return pick(2) ? (u32)random() : pick(2) ? edge() << 16 | edge() : small() << 16 | small(); }
};

static const u32 operations[] = {0x01, 0x06, 0x0C, 0x10, 0x11, 0x12, 0x13, 0x14, 0x16, 0x1B, 0x1C,
                                 0x1E, 0x20, 0x28, 0x29, 0x2A, 0x2D, 0x2E, 0x30, 0x3D, 0x3E, 0x3F};

struct Gte : testing::Test {
    CpuContext ctx;
    Gte() { cpu_context_init(&ctx); }
    u32 command(u32 word) {
        psx_gte_command(&ctx, word);
        return ctx.gte_ctrl[GTE_FLAG];
    }
};

TEST_F(Gte, EveryCommandLikeTheSecondModel) {
    const ScratchFolder folder;
    CaseWriter writer(7);
    std::vector<Case> cases;
    for (int round = 0; round < 1000; round++)
        for (const u32 operation : operations) cases.push_back(writer.next(operation));
    const auto source = folder.write("cases", {(const char*)cases.data(), cases.size() * sizeof(Case)});
    const std::string results = folder.path / "results";
    ASSERT_EQ(std::system(("python3 " SOURCE_FOLDER "/tests/geometry_reference/gte_reference.py " +
                           source.string() + " " + results)
                              .c_str()),
              0);

    std::ifstream judge(results, std::ios::binary);
    int wrong = 0;
    for (const Case& words : cases) {
        u32 expected[64];
        ASSERT_TRUE(judge.read((char*)expected, sizeof expected));
        memcpy(ctx.gte_data, words.data(), sizeof expected);
        command(words[64]);
        for (u32 n = 0; n < 64 && wrong < 20; n++) {
            const u32 got = n < 32 ? ctx.gte_data[n] : ctx.gte_ctrl[n - 32];
            if (got == expected[n]) continue;
            ADD_FAILURE() << std::hex << "command " << words[64] << " (" << (words[64] & 63) << "): register "
                          << std::dec << n << std::hex << " is " << got << ", not " << expected[n];
            wrong++;
        }
    }
}
