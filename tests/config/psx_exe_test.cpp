// Executables that are accepted or refused, and what a description takes from their headers.
#include "config/psx_exe.h"
#include "description.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <cstring>

static PsxExeHeader header_of(u32 load, u32 entry, u32 size, u32 bss = 0, u32 bss_size = 0) {
    PsxExeHeader header = {};
    memcpy(header.magic, "PS-X EXE", 8);
    header.load_address = load;
    header.initial_pc = entry;
    header.code_size = size;
    header.bss_address = bss;
    header.bss_size = bss_size;
    return header;
}

static std::string file_of(const PsxExeHeader& header, const std::string& code) {
    return std::string((const char*)&header, sizeof header) + code;
}

TEST(PsxExe, Headers) {
    const struct {
        PsxExeHeader header;
        bool valid;
        const char* message;
    } cases[] = {
        {header_of(0x80010000, 0x80010000, 0x7F0000), true, ""},
        {header_of(0xA07FF000, 0xA07FF000, 0x1000), true, ""},
        {header_of(0x80010000, 0x80020000, 0x10000), true,
         "Warning: Entry point 0x80020000 is outside loaded range [0x80010000, 0x80020000). This may indicate overlay-based loading."},
        {header_of(0x80010000, 0x80010000, 0x7F0004), false,
         "Load region overflows RAM: 0x80010000-0x80800004 (beyond 0x80800000)"},
        {header_of(0x1F000000, 0, 4), false,
         "Invalid load address 0x1F000000. Must be in main RAM: KUSEG 0x00000000-0x007FFFFF, KSEG0 0x80000000-0x807FFFFF or KSEG1 0xA0000000-0xA07FFFFF"},
        {header_of(0x80010000, 0x80010000, 0), false, "Invalid file size: 0 bytes"},
        {header_of(0x80000000, 0, 0x800001), false,
         "Suspicious file size: 8388609 bytes (> 8 MiB main-RAM window)"},
        {header_of(0x80000000, 0xC0000000, 4), false,
         "Invalid entry point 0xC0000000. Must be in main RAM (KUSEG, KSEG0 or KSEG1)"},
        {header_of(0x00010000, 0x80010000, 4), false,
         "Entry point 0x80010000 (KSEG0) and load address 0x00010000 (KUSEG) are in different segments; an image has one link segment"},
        {{}, false, "Invalid magic identifier. Expected 'PS-X EXE', got ''"},
    };
    for (const auto& [header, valid, expected] : cases) {
        std::string message;
        EXPECT_EQ(psx_exe_validate_header(header, message), valid);
        EXPECT_EQ(message, expected);
    }
}

TEST(PsxExe, Files) {
    const u32 load = 0x80010000;
    const std::string code = std::string(16, 'x') + std::string(16, '\0');
    const struct {
        std::string content;
        const char* message; // empty = accepted
    } cases[] = {
        {std::string(2051, 'x'), "File too small: 2051 bytes (minimum 2052 bytes)"},
        {file_of(header_of(load, load, 4), "abcd"), ""},
        {file_of(header_of(load, load, 8), "abcd"),
         "File size mismatch: header specifies 2056 bytes total (2048 + 8), got 2052"},
        {file_of(header_of(load, load, 32, load + 32, 4), code), ""},
        {file_of(header_of(load, load, 32, 0x00010010, 4), code), ""}, // another segment, over zeros
        {file_of(header_of(load, load, 32, load + 15, 4), code),
         "BSS section [0x8001000F, 0x80010013) overlaps non-zero code/data [0x80010000, 0x80010020)"},
        {file_of(header_of(load, load, 32, load + 16, 4), std::string(31, '\0') + "x"),
         "BSS section [0x80010010, 0x80010014) overlaps non-zero code/data [0x80010000, 0x80010020)"},
        {file_of(header_of(load, load, 32, load - 4, 4), code),
         "BSS section [0x8000FFFC, 0x80010000) begins before code [0x80010000, 0x80010020)"},
    };
    TempFolder folder;
    for (const auto& [content, expected] : cases) {
        std::string message;
        PsxExeImage image = psx_exe_load(folder.write("GAME.EXE", content), message);
        EXPECT_EQ(message, expected);
        EXPECT_EQ(image.ok, message.empty());
        EXPECT_TRUE(!image.ok || std::string(image.code.begin(), image.code.end()) == content.substr(2048));
    }
    std::string message;
    EXPECT_FALSE(psx_exe_load(folder.path, message).ok);
    EXPECT_EQ(message, "Failed to open file: " + folder.path.string());
}

TEST(PsxExe, FillsWhatADescriptionLeavesOut) {
    PsxExeHeader header = header_of(0x80010000, 0x80010010, 0x2345);
    Description description;
    description.folder.write("GAME.EXE", file_of(header, std::string(0x2345, 'x')));
    description.game = "name = 'n'\nexe = 'GAME.EXE'\n";
    GameConfig config = description.load();
    EXPECT_EQ(config.load_address, 0x80010000);
    EXPECT_EQ(config.entry_pc, 0x80010010);
    EXPECT_EQ(config.text_size, 0x3000);
    EXPECT_EQ(config.stack_base, 0x801FFFF0);

    header.code_size = 0x1000;
    header.stack_word = 0x801FFF00;
    description.folder.write("GAME.EXE", file_of(header, std::string(0x1000, 'x')));
    description.game += "load_address = '90000000'\n";
    config = description.load();
    EXPECT_EQ(config.load_address, 0x90000000); // the file's own value wins, unchecked
    EXPECT_EQ(config.text_size, 0x1000);
    EXPECT_EQ(config.stack_base, 0x801FFF00);
}
