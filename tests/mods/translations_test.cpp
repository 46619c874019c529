// Translation files, and what becomes of texts in a console's memory. Python's shift_jis codec is the
// judge of letters.
#include "base/checksums.h"
#include "base/diagnostics.h"
#include "board/guest_memory.h"
#include "gpu/gpu.h"
#include "gpu/renderer_backend.h"
#include "mods/translations/glyphs.h"
#include "mods/translations/tables.h"
#include "mods/translations/translations.h"
#include "processor/hooks.h"
#include "processor/power_on.h"
#include "support/temp_folder.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <cstring>
#include <fstream>
#include <functional>
#include <thread>

#include <fmt/format.h>

enum : u32 { TEXT = 0x80020000, STACK = 0x801FFF00, FUNCTION = 0x80030000, CALLER = 0x80031000 };

static std::string hex(const std::string& bytes) {
    std::string text;
    for (u8 byte : bytes) text += fmt::format("{:02x}", byte);
    return text;
}

struct Translations : testing::Test {
    TempFolder folder;
    CpuContext machine = {};

    Translations() {
        guest_memory_reset();
        active_backend->init(gpu_vram);
        machine.gpr[29] = STACK;
        machine.gpr[31] = CALLER;
        unsetenv("PSX_LANG");
    }
    ~Translations() override {
        xlate_capture = false;
        xlate_init(folder.path / "none", "en");
        xlate_set_language("en");
    }

    std::string load(const std::string& rows, const char* language = "en") {
        folder.write("translations/rows.toml", rows);
        return load_all(language);
    }
    std::string load_all(const char* language = "en") { // answers what it printed
        testing::internal::CaptureStderr();
        xlate_init(folder.path, "en");
        xlate_set_language(language);
        return testing::internal::GetCapturedStderr();
    }
    void put(u32 address, const std::string& bytes) {
        memcpy(guest_ram + (address & guest_ram_mask), bytes.data(), bytes.size());
    }
    std::string memory(u32 address, size_t length) {
        return {(const char*)guest_ram + (address & guest_ram_mask), length};
    }
    // Calls the function with a text in one argument and answers what it would read, with its end.
    std::string call(const std::string& text, u32 reg = 4) {
        put(TEXT, text + std::string(4, '\0'));
        machine.gpr[reg] = TEXT;
        if (function_entry_watcher) function_entry_watcher(&machine, FUNCTION);
        const std::string seen = memory(machine.gpr[reg], 600);
        const size_t ffff = seen.find("\xFF\xFF"), nul = seen.find('\0');
        return seen.substr(0, ffff < nul ? ffff + 2 : nul + 1);
    }
    std::string command(const char* name) {
        char text[4096];
        const int length = xlate_command(name, text, sizeof text);
        EXPECT_EQ((size_t)length, strlen(text));
        return text;
    }
    bool python(const std::string& script) {
        const std::string path = folder.write("script.py", script);
        return std::system(("cd " + folder.path.string() + " && python3 " + path).c_str()) == 0;
    }
};

TEST_F(Translations, LettersAsPythonKnowsThem) {
    std::string codes;
    for (u32 letter = 0; letter < 256; letter++) codes += fmt::format("{:04x}\n", xlate_glyph_code(letter));
    folder.write("codes", codes);
    EXPECT_TRUE(python(R"(
codes = open('codes').read().split()
known = [chr(c) for c in range(256) if codes[c] != '8140']
assert set(known) == set(map(chr, range(0x21, 0x7F))) - set('#\\^`{|}~'), known
wide = {letter: chr(ord(letter) + 0xFEE0) for letter in known} | {'-': '\u2212', '"': '\u201D', "'": '\u2019'}
for letter, form in wide.items():
    assert codes[ord(letter)] == form.encode('shift_jis').hex(), letter
)"));
}

TEST_F(Translations, TextsOfPythonThereAndBack) {
    ASSERT_TRUE(python(R"(
import os
texts = {'スタート': 'Start!', 'かいがんコース': 'Coast: 3 laps', '最後の周回': 'Final lap (100%)'}
os.makedirs('translations', exist_ok=True)
with open('translations/python.toml', 'w') as file:
    for text, english in texts.items():
        file.write(f"[[entry]]\nsrc_hex = '{text.encode('shift_jis').hex()}'\nen = '{english}'\n")
open('texts', 'wb').write(b'\0'.join(text.encode('shift_jis') for text in texts))
open('expected', 'w').write('\n'.join(texts.values()))
)"));
    EXPECT_EQ(
        load_all(),
        "[xlate] loaded 3 entries + 0 glyph-labels + 0 vram-patches + 0 msg-inplace from 1 file(s) in " +
            (folder.path / "translations").string() + " (lang=en apply=on)\n");
    std::ifstream texts(folder.path / "texts");
    std::string shown;
    for (std::string text; std::getline(texts, text, '\0');) shown += call(text);
    folder.write("shown", shown);
    EXPECT_TRUE(python(R"(
import unicodedata
shown = open('shown', 'rb').read().decode('shift_jis').split('\0')[:-1]
assert unicodedata.normalize('NFKC', '\n'.join(shown)) == open('expected').read(), shown
)"));
}

static const std::string AB = "8260 8261"; // for comparing: as the game writes "AB"
static const std::string SOURCE = "\x83\x41\x83\x42", SOURCE_HEX = "83418342";

static std::string spaced(const std::string& bytes) {
    std::string text = hex(bytes);
    for (size_t at = 4; at < text.size(); at += 5) text.insert(at, " ");
    return text;
}

TEST_F(Translations, WhatAnEntryDoes) {
    const std::string entry = "[[entry]]\nsrc_hex = '" + SOURCE_HEX + "'\n";
    const struct {
        std::string rows;
        const char* language;
        std::string text, seen; // with their ends
    } cases[] = {
        {entry + "en = 'AB'", "en", SOURCE + '\0', AB + " 00"},
        {entry + "en = 'AB'", "fr", SOURCE + '\0', AB + " 00"},
        {entry + "en = 'XY'\nfr = 'AB'", "fr", SOURCE + '\0', AB + " 00"},
        {entry + "en = 'AB'", "jp", SOURCE + '\0', "8341 8342 00"},
        {entry + "en = ''", "en", SOURCE + '\0', "8341 8342 00"},
        {entry + "en = \"A\\nB\"", "en", SOURCE + '\0', AB + " 00"},
        {entry + "en = \"A\\nB\"", "en", SOURCE + "\xFF\xFF", "8260 feff 8261 ffff"},
        {entry + "en = \"A\\r\\fB\"", "en", SOURCE + '\0', "8260 10fc 30fc 8261 00"},
        {entry + "en = 'AB'\nterm = 'FFFF'", "en", SOURCE + '\0', AB + " ffff"},
        {entry + "en = 'AB'\nterm = 'none'", "en", SOURCE + "\xFF\xFF", AB + " 00"},
        {entry + "en = 'Ａ\u3000é'", "en", SOURCE + '\0', "8260 8140 8285 00"},
        {entry + "en = 'жA'", "en", SOURCE + '\0', "8140 8260 00"},
        {"entry = [{src_hex = '8341 8342', en = 'AB'}]", "en", SOURCE + '\0', "8341 8342 00"},
        {"entry = [{src_hex = '834183428', en = 'AB'}]", "en", SOURCE + '\0', AB + " 00"},
        {"entry = [{src_hex = '83418342', en = 5}, {en = 'AB'}, {src_hex = 3, en = 'AB'}]", "en",
         SOURCE + '\0', "8341 8342 00"},
    };
    for (const auto& row : cases) {
        SCOPED_TRACE(row.rows + " in " + row.language);
        load(row.rows, row.language);
        EXPECT_EQ(spaced(call(row.text)), row.seen);
    }
}

TEST_F(Translations, OneByteLettersStayOneByte) {
    const std::string entry = "[[entry]]\nsrc_hex = '" + hex("Start") + "'\n";
    const std::pair<const char*, const char*> rows[] = {
        {"Café à Noël", "Cafe a Noel"},
        {"L’œuf «Cafe\u0301»…", "L'oeuf \"Cafe\"..."},
        {"a\\nb", "a\nb"},
        {"Старт", "Start"}, // the game has no such letters: its own text stays, and a line says so
    };
    for (const auto& [translation, seen] : rows) {
        const std::string printed = load(entry + "fr = \"" + translation + '"', "fr");
        EXPECT_EQ(call("Start"), seen + std::string(1, '\0'));
        EXPECT_EQ(printed.find("rows.toml: the game lacks letters of 1 text(s), as of \"Старт\"") !=
                      printed.npos,
                  seen == std::string("Start"))
            << printed;
    }
}

TEST_F(Translations, FilesAreReadOnceTheLanguageIsKnown) {
    folder.write("translations/rows.toml", "[[vram_patch]]\nx = 0\ny = 0\nw = 1\nh = 1\nsrc_hex = '0100'\n"
                                           "en_hex = '0200'\nnote = '" +
                                               std::string(9 << 20, 'x') +
                                               "'\n"); // pictures make large files
    testing::internal::CaptureStderr();
    xlate_init(folder.path, "en");
    for (int time = 0; time < 2; time++) xlate_set_language("fr");
    const std::string printed = testing::internal::GetCapturedStderr();
    EXPECT_EQ(std::count(printed.begin(), printed.end(), '\n'), 1) << printed;
    EXPECT_NE(printed.find("1 vram-patches"), printed.npos) << printed;
}

TEST_F(Translations, EveryArgumentAndOnlyOfCalls) {
    load("[[entry]]\nsrc_hex = '" + SOURCE_HEX + "'\nen = 'AB'");
    for (u32 reg : {4, 5, 6, 7}) {
        machine.gpr[4] = machine.gpr[5] = machine.gpr[6] = 24;
        EXPECT_EQ(spaced(call(SOURCE, reg)), AB + " 00") << reg;
    }
    const u32 copy = machine.gpr[7];
    function_entry_watcher(&machine, FUNCTION); // which hands it on
    EXPECT_EQ(machine.gpr[7], copy);

    machine.gpr[4] = TEXT;
    function_entry_watcher(&machine, CALLER); // a function has returned
    EXPECT_EQ(machine.gpr[4], TEXT);
    machine.gpr[29] = 0x80000FF8;
    function_entry_watcher(&machine, FUNCTION);
    EXPECT_EQ(machine.gpr[4], TEXT);
}

TEST_F(Translations, CopiesLeaveEachOtherAlone) {
    load("entry = [{src_hex = '" + SOURCE_HEX +
         "', en = 'A long caption'}, {src_hex = '83438344', en = 'Its value'}]");
    put(TEXT + 64, "\x83\x43\x83\x44");
    machine.gpr[5] = TEXT + 64;
    const std::string caption = call(SOURCE), value = memory(machine.gpr[5], 19);
    EXPECT_EQ(caption.size(), 29u);
    EXPECT_EQ(hex(value.substr(0, 4)), "82688294");

    CpuContext inner = machine; // while the function still needs both, it calls others with the same texts
    for (int depth = 1; depth < 5; depth++) {
        inner.gpr[29] -= 32;
        inner.gpr[4] = inner.gpr[6] = TEXT;
        inner.gpr[5] = TEXT + 64;
        function_entry_watcher(&inner, FUNCTION + 64);
        EXPECT_EQ(memory(inner.gpr[4], 29), caption);
        EXPECT_EQ(memory(inner.gpr[5], 19), value);
        EXPECT_EQ(memory(machine.gpr[4], 29), caption);
        EXPECT_EQ(memory(machine.gpr[5], 19), value);
    }
}

TEST_F(Translations, LongestTexts) {
    for (u32 letters : {256, 257}) {
        load("[[entry]]\nsrc_hex = '" + SOURCE_HEX + "'\nen = '" + std::string(letters, 'A') + "'");
        EXPECT_EQ(call(SOURCE).size(), letters == 256 ? 513u : 5u);
    }
}

TEST_F(Translations, WrittenOverInMemory) {
    const std::string label = "\x41\x83\x42\x83\x43\x83";
    const struct {
        std::string rows, before, after;
    } cases[] = {
        {"glyph_label = [{addr = 0x80020000, width = 7, src_hex = '4183', en = 'Ab'}]", label + "\x11\x22",
         "6082 8282 4081 1122"},
        {"glyph_label = [{addr = 0x80020000, width = 4, src_hex = '4183', en = \"A\\nbc\"}]", label,
         "6082 4081 4383"},
        {"glyph_label = [{addr = 0x80020000, width = 4, src_hex = '4283', en = 'Ab'}]", label,
         "4183 4283 4383"},
        {"glyph_label = [{addr = 0x80020000, width = 1, src_hex = '4183', en = 'Ab'}]", label,
         "4183 4283 4383"},
        {"msg_sep = [{addr = 0x80020002}]", "\x41\x83\x40\x81\x43\x83", "4183 ffff 4383"},
        {"msg_sep = [{addr = 0x80020002}]", "\x41\x83\x81\x40\x43\x83", "4183 8140 4383"},
        {"entry = [{ram_addr = 0x80020000, src_hex = '418342834383', en = 'A'}]",
         label + std::string(2, '\0'), "6082 4081 4081 0000"},
        {"entry = [{ram_addr = 0x80020000, src_hex = '418342834383', en = 'ABCD'}]", label + "\xFF\xFF",
         "6082 6182 6282 ffff"},
        {"entry = [{ram_addr = 0x80020000, src_hex = '41834283', en = 'A', term = 'none'}]", label,
         "6082 4283 4383"},
        {"entry = [{ram_addr = 0x80020000, src_hex = '41834283', en = 'A', term = 'nul'}]",
         "\x41\x83\x42\x83\xFF\xFF", "6082 4081 00ff"},
        {"entry = [{ram_addr = 0x80020000, src_hex = '5374617274', en = 'Été'}]",
         "Start" + std::string(1, '\0'), "4574 6520 2000"},
    };
    for (const auto& row : cases) {
        SCOPED_TRACE(row.rows);
        load(row.rows);
        for (int load = 0; load < 2; load++) { // the game may load its data once more
            put(TEXT, row.before);
            write_over_game_memory();
            if (row.rows.starts_with("msg_sep") && load) break;
            EXPECT_EQ(spaced(memory(TEXT, row.before.size())), row.after);
        }
    }
}

TEST_F(Translations, PicturesWhereTheyAppear) {
    load(
        "vram_patch = [{x = 1022, y = 5, w = 2, h = 2, src_hex = '0100020003000400', en_hex = '0500060007000800'}, {x = 1023, y = 5, w = 2, h = 1, src_hex = '01000200', en_hex = '05000600'}, {x = 0, y = 0, w = 1, h = 1, src_hex = '010', en_hex = '0500'}]");
    const auto pixels = [] {
        return std::vector<u16>{gpu_vram[6142], gpu_vram[6143], gpu_vram[7166], gpu_vram[7167]};
    };
    const auto show = [] { gpu_vram[6142] = 1, gpu_vram[6143] = 2, gpu_vram[7166] = 3, gpu_vram[7167] = 4; };
    ASSERT_TRUE(vram_uploaded);
    show();
    vram_uploaded(1022, 6, 2, 1);
    EXPECT_EQ(pixels(), std::vector<u16>({1, 2, 3, 4}));
    for (int time = 0; time < 2; time++) {
        show();
        vram_uploaded(1000, 5, 24, 2);
        EXPECT_EQ(pixels(), std::vector<u16>({5, 6, 7, 8}));
    }
    show();
    EXPECT_EQ(command("vpatch"),
              "{\"applied_now\":1,\"patches\":[{\"x\":1022,\"y\":5,\"w\":2,\"h\":2,\"applied\":3}]}");
}

TEST_F(Translations, RowsWithASlipAreTold) {
    const std::pair<const char*, const char*> rows[] = {
        {"[[entry]]\nsrc_hex = '8341 8342'\nen = 'AB'", "src_hex"},
        {"[[entry]]\nsource = '83418342'\nen = 'AB'", "src_hex"},
        {"[[entry]]\nsrc_hex = '83418342'\nen = 5", "quotes"},
        {"[[glyph_label]]\naddr = 0x80020000\nwidth = 4\nen = 'AB'", "src_hex"},
        {"[[glyph_label]]\nwidth = 4\nsrc_hex = '8341'\nen = 'AB'", "addr"},
        {"[[glyph_label]]\naddr = 0x80020000\nwidth = 1\nsrc_hex = '8341'\nen = 'AB'", "width"},
        {"[[vram_patch]]\nx = 1023\ny = 0\nw = 2\nh = 1\nsrc_hex = '00000000'\nen_hex = '00000000'", "VRAM"},
        {"[[vram_patch]]\nx = 0\ny = 0\nw = 2\nh = 1\nsrc_hex = '00000000'\nen_hex = '000000'", "pixels"},
        {"[[msg_sep]]\nadr = 0x80020000", "addr"},
    };
    const std::string good = "[[entry]]\nsrc_hex = '83418342'\nen = 'AB'\n";
    for (const auto& [row, reason] : rows) {
        const std::string printed = load(good + row + "\n" + good + row);
        const size_t told = printed.find("rows.toml: 2 row(s) left out, the first in line 4: ");
        EXPECT_NE(told, printed.npos) << printed;
        EXPECT_LT(printed.find(reason, told), printed.find('\n', told)) << printed;
        EXPECT_NE(printed.find("loaded 2 entries"), printed.npos) << printed;
    }
    // Not yet translated, or in another language.
    for (const char* row : {"[[entry]]\nsrc_hex = 'x'\nen = ''", "[[entry]]\nsrc_hex = 'x'\nfr = 'AB'",
                            "[[vram_patch]]\nx = 0\nfr_hex = '00'"})
        EXPECT_EQ(load(row).find("left out"), std::string::npos) << row;
    EXPECT_EQ(load(rows[0].first, "jp").find("left out"), std::string::npos);
}

TEST_F(Translations, BrokenFilesAreLeftOut) {
    const std::string good = "[[entry]]\nsrc_hex = '" + SOURCE_HEX + "'\nen = '";
    folder.write("translations/z.toml", good + "AB'");
    folder.write("translations/a.toml", good + "XY'");
    folder.write("translations/other.txt", "no table");
    folder.write("translations/inner.toml/rows.toml", good + "XY'");
    const std::string deep(100000, '[');
    for (const std::string& broken :
         {std::string("entry = 5"), std::string("entry = [5]\n"), good + "XY'\n[glyph_label]\nx = 1",
          good + "XY'\n[[vram_patch]]\nw =", std::string("\xFF\xFE"), "x = " + deep,
          std::string("[[entry]]\nsrc_hex = \"\\")}) {
        folder.write("translations/zz.toml", broken);
        const std::string printed = load_all();
        EXPECT_NE(printed.find("zz.toml ignored: "), std::string::npos) << printed;
        EXPECT_NE(printed.find("loaded 2 entries"), std::string::npos) << printed;
        EXPECT_EQ(spaced(call(SOURCE)), AB + " 00");
    }
}

TEST_F(Translations, WhatTranslatorsSee) {
    setenv("PSX_XLATE_CAPTURE", "1", 1);
    load("[[entry]]\nsrc_hex = '" + SOURCE_HEX +
         "'\nen = 'AB'\n[[glyph_label]]\naddr = 1\nwidth = 2\nsrc_hex = '00'\n"
         "en = '\"'");
    unsetenv("PSX_XLATE_CAPTURE");
    const std::string unknown = "\x83\x43\x83\x44\x82\xA0";
    call(SOURCE);
    call(unknown + "\xFF\xFF");
    call(unknown);
    for (const char* other : {"plain ASCII", "\x83\x43", "\x88\x9F\x88\x9F\x88\x9F"}) call(other);
    put(TEXT - 1, "x"); // the tail of something else
    call("\x83\x45\x83\x46");
    put(TEXT - 1, std::string(1, '\0'));
    const auto listed = [&](const std::string& bytes, const char* count, const char* end, const char* known) {
        return fmt::format(
            "{{\"hash\":\"{:016x}\",\"addr\":\"80020000\",\"pc\":\"80030000\",\"ra\":\"80031000\",\"len\":{},\"count\":{},\"term\":\"{}\",\"xl\":{},\"hex\":\"{}\"}}",
            quick_hash(bytes.data(), bytes.size()), bytes.size(), count, end, known, hex(bytes));
    };
    EXPECT_EQ(command("todo"), "[" + listed(unknown, "2", "ffff", "false") + "]");
    EXPECT_NE(command("all").find(listed(SOURCE, "1", "nul", "true")), std::string::npos);
    write_over_game_memory();
    EXPECT_EQ(command("glyph"), "[{\"addr\":\"00000001\",\"width\":2,\"patched\":true,\"en\":\"\\\"\"}]");
    EXPECT_EQ(command("reload"), "{\"reloaded\":true,\"entries\":1}");
    EXPECT_NE(command("stats").find("\"table_entries\":1,\"distinct_captured\":2,"), std::string::npos);
    xlate_save_untranslated();
    EXPECT_EQ(folder.read("translations/untranslated.json"), command("todo") + "\n");
    char small[100];
    EXPECT_EQ(xlate_command("all", small, sizeof small), 2); // a record whole or not at all
    EXPECT_STREQ(small, "[]");
}

// A graphics driver that never comes back from a picture's upload must not cost the diagnostics.
TEST_F(Translations, StatisticsDontWaitForAGameThatHangs) {
    const std::lock_guard held_by_the_game(xlate_mutex);
    Diagnostics out;
    std::thread(mods_diagnostics, std::ref(out)).join();
    EXPECT_NE(out.text.find("\"texts\":null"), std::string::npos) << out.text;
}
