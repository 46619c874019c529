// The guarded reader: documents made to break a parser, then a short run of damaged ones
// through every reader.
#include "config/game_option_decls.h"
#include "config/toml_file.h"
#include "config/user_settings.h"
#include "description.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <sys/stat.h>

#include <random>

static std::string repeated(const char* text, u32 count) {
    std::string out;
    while (count--) out += text;
    return out;
}

TEST(TomlFile, RefusesWhatBreaksTheParser) {
    TempFolder folder;
    const std::string documents[] = {
        "a = " + repeated("[", 20000),
        "a = " + repeated("{a=", 20000),
        "a = " + repeated("[\n{a=", 20000),
        "a = '''x''''''" + repeated("[", 20000),
        "a = [ " + repeated("} ] }", 3) + repeated("[", 20000),
        repeated("a.", 20000) + "a = 1",
        "[" + repeated("a . ", 20000) + "a]",
        "a = 'x\n" + repeated("[", 20000),
        "a = 'x\xE9y'",       // read out of bounds while reporting it
        "a = '\xED\xA0\x80'", // a surrogate
        "a = '\xF4\x90\x80\x80'",
        "a = '\xC1\x81'",
    };
    for (const std::string& text : documents)
        EXPECT_THROW(read_toml_file(folder.write("x.toml", text)), TomlSyntaxError) << text.substr(0, 40);
}

// Each of these made the parser search for ever, or until the stack was full, for a place to go on.
TEST(TomlFile, NamesASmallSlip) {
    const std::string slips[] = {
        "# a\r\r\n# b\r\r\n", // an editor that turned line ends twice
        "#\a\n#",
        "x = 1\nb=[1,[n][#",
        "sites = [[\"8001\",5[, # a\n  [\"8002\",6]]\n",
        "a=[1,{\1}{[=",
        "a = \"\\\nb = " + repeated("[", 5000),
    };
    for (const std::string& text : slips) {
        try {
            parse_toml_text(text, "settings.toml");
            ADD_FAILURE() << text.substr(0, 60);
        } catch (const TomlSyntaxError& error) {
            EXPECT_THAT(error.what(), testing::ContainsRegex("settings.toml\n +\\|\n [12] \\| "));
        }
    }
}

TEST(TomlFile, AcceptsBracketsInTextsAndManyLists) {
    TempFolder folder;
    const std::string text = "a = '" + repeated("[", 100) + "' # " + repeated("{", 100) + "\nb = \"\"\"\n" +
                             repeated("[\\\"", 100) + "\"\"\"\nc = [" + repeated("['x', 1.5, 2.5],\n", 1000) +
                             "]\n";
    const toml::value document = read_toml_file(folder.write("x.toml", text));
    EXPECT_EQ(document.at("a").as_string().size(), 100u);
    EXPECT_EQ(document.at("c").as_array().size(), 1000u);
}

TEST(TomlFile, ReadsRegularFilesOfASaneSizeOnly) {
    TempFolder folder;
    const auto pipe = folder.path / "pipe";
    mkfifo(pipe.c_str(), 0600);
    const auto huge = folder.write("huge.toml", "");
    std::filesystem::resize_file(huge, 9 << 20);
    for (const auto& path : {folder.path, folder.path / "none", pipe, huge}) {
        try {
            read_toml_file(path);
            ADD_FAILURE() << path;
        } catch (const TomlSyntaxError&) {
            ADD_FAILURE() << path << " was never parsed";
        } catch (const std::runtime_error&) {
        }
    }
}

// Damaged descriptions, settings and options either read or fail with a message.
TEST(TomlFile, DamagedFilesNeverCrashAReader) {
    const std::string seed =
        "# x\n[game]\nname = 'n'\nexe = \"e\\u00e9\"\nload_address = '0'\ntext_size = '0'\ndiscs = ['a', 'b']\n"
        "[recompiler]\nseeds = '''s'''\npatch = [{id='a', address='0', expected='0', replacement='0'}]\n[video]\n"
        "scanline_strength = 0.5e1\nfullscreen = 2\naspect_ratio = '16:9'\n[widescreen.cull]\nguard_pixels = 0x1F\n"
        "[[option]]\nname = 'o'\naddr = '10'\nsize = 1\nmax = +1_000\nwhen = 1979-05-27T07:32:00Z\n";
    const char letters[] = "[]{}'\"=.,#\n\r\\ \t0-+eExnu_:TZ\a\x80\xff";
    std::mt19937 random(7);
    Description description;
    const auto path = description.folder.path / "game.toml";
    u32 read = 0;
    for (u32 round = 0; round < 3000; round++) {
        std::string text = seed;
        for (u32 change = 0; change <= round % 4; change++) {
            const size_t at = random() % text.size();
            switch (random() % 4) {
            case 0: text[at] = letters[random() % (sizeof letters - 1)]; break;
            case 1: text.insert(at, 1, letters[random() % (sizeof letters - 1)]); break;
            case 2: text.erase(at, random() % 8); break;
            case 3: text.insert(at, text.substr(random() % text.size(), random() % 40)); break;
            }
        }
        description.folder.write("game.toml", text);
        try {
            load_game_config(path);
            read++;
        } catch (const std::exception& error) {
            EXPECT_STRNE(error.what(), "");
        }
        load_user_settings(path);
        try {
            load_game_option_decls(path);
        } catch (const std::exception&) {
        }
    }
    EXPECT_GT(read, 100u);
}
