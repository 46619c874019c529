// The decoder against the assembler's own disassembler.
#include "recompiler/mips.h"

#include <cstdio>
#include <fstream>
#include <gtest/gtest.h>
#include <random>
#include <vector>

namespace {

// Every opcode and function with fields of all kinds, and words that are no code at all.
std::vector<u32> words() {
    std::mt19937 random(1);
    std::vector<u32> out;
    for (u32 opcode = 0; opcode < 64; opcode++)
        for (u32 function = 0; function < 64; function++)
            for (const u32 fields : {0u, 0x1Fu << 11, 0x3FFu << 16, (u32)random() & 0x3FFFFC0})
                out.push_back(opcode << 26 | fields | function);
    for (int i = 0; i < 20000; i++) out.push_back((u32)random());
    return out;
}

// Instructions of other processors and of coprocessors that the console lacks.
bool not_here(const std::string& text) {
    for (const char* name : {"lwc0", "lwc1", "lwc3", "swc0", "swc1",  "swc3", "ldc",  "sdc",  "cop",  "c0",
                             "c1",   "c3",   "mfc1", "mtc1", "cfc0",  "cfc1", "ctc0", "ctc1", "bc0",  "bc1",
                             "bc2",  "bc3",  "tlb",  "sync", "cache", "mfc3", "mtc3", "cfc3", "ctc3", "jalx"})
        if (text.rfind(name, 0) == 0) return true;
    return text.find(".s ") != std::string::npos || text.find(".d ") != std::string::npos ||
           text.find(".w ") != std::string::npos;
}

} // namespace

TEST(Mips, AgreesWithTheAssemblersDisassembler) {
    const std::string file = OUT_FOLDER "/words.bin";
    const std::vector<u32> code = words();
    std::ofstream(file, std::ios::binary).write((const char*)code.data(), (std::streamsize)code.size() * 4);
    FILE* const tool = popen(
        ("mipsel-linux-gnu-objdump -D -z -b binary -m mips:3000 -EL -M no-aliases,reg-names=32,cp0-names=numeric --adjust-vma=0x80010000 " +
         file)
            .c_str(),
        "r");
    ASSERT_NE(tool, nullptr);
    char line[200], text[160];
    u32 pc, word, compared = 0, decoded = 0;
    while (fgets(line, sizeof line, tool)) {
        if (sscanf(line, " %x: %x %159[^\n]", &pc, &word, text) != 3) continue;
        ASSERT_EQ(word, code[(pc - 0x80010000) / 4]);
        std::string expected = text;
        while (!expected.empty() && expected.back() == ' ') expected.pop_back();
        for (char& c : expected) c = c == '\t' ? ' ' : c;
        std::string ours = disassemble(pc, word);
        if (expected.rfind("neg", 0) == 0) // its one alias that can't be switched off
            ours = "neg" + ours.substr(3).erase(ours.find(',') - 3, 5);
        compared++;
        decoded += decode(word).valid();
        if (!decode(word).valid() && not_here(expected)) continue;
        ASSERT_EQ(ours, expected) << std::hex << word;
    }
    EXPECT_EQ(pclose(tool), 0);
    EXPECT_EQ(compared, code.size());
    EXPECT_GT(decoded, 9000u);
}
