// Declared options on their way from the file into guest memory and back.
#include "board/guest_memory.h"
#include "bus/memory_bus.h"
#include "frontend/start/game_options.h"
#include "processor/game_entry.h"
#include "processor/hooks.h"
#include "processor/power_on.h"
#include "support/json.h"
#include "support/temp_folder.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

using testing::HasSubstr;

constexpr u32 STORE_PC = 0x80010040;

struct GameOptions : testing::Test {
    TempFolder folder;
    std::filesystem::path file = folder.path / "game.options";
    CpuContext ctx;

    void SetUp() override {
        current_ctx = &ctx;
        cpu_context_init(&ctx);
        game_entry_reached_flag = 1;
    }
    std::vector<GameOptionDecl> declare(const std::string& text) {
        return load_game_option_decls(folder.write("game_options.toml", text));
    }
    std::string saved() {
        game_options_save();
        return std::filesystem::exists(file) ? folder.read("game.options") : "(none)";
    }
};

static const char* HEADER = "# Persistent game options. Written by the runtime on exit.\nformat_version=1\n";
static const GameOptionDecl MUSIC = {"music", 0x80020000, 2, STORE_PC};
static const GameOptionDecl LEVEL = {"level", 0x80020002, 1, STORE_PC, true, 1, 9};

TEST_F(GameOptions, Declarations) {
    EXPECT_TRUE(load_game_option_decls("").empty());
    EXPECT_TRUE(load_game_option_decls(folder.path / "none").empty());
    EXPECT_TRUE(declare("title = 'x'\n").empty());
    const auto options =
        declare("[[option]]\nname='a'\naddr='0x80020000'\nsize=2\nmin=5\n"
                "[[option]]\nname='b'\naddr='10'\nsize=1\nmax=3\ninit_store_pc='80010040'\n");
    EXPECT_FALSE(options[0].has_range);
    EXPECT_EQ(options[1].max, 3);
    EXPECT_EQ(options[1].init_store_pc, STORE_PC);

    const struct {
        const char* rest;
        const char* message;
    } cases[] = {
        {"name='a'\naddr='0'\nsize=4", "game_options [[option]] 'a' size must be 1 or 2: 4"},
        {"name='a'\naddr='0'\nsize=1\nmax=5\nmin=9", "game_options 'a' max (5) < min (9)"},
        {"name='a'\naddr='x'\nsize=1",
         "config field 'game_options [[option]] 'a' addr': expected hex string, got 'x' (stoul)"},
        {"name='a=b'\naddr='0'\nsize=1", "game_options [[option]] name 'a=b' can't be saved"},
        {"name='#a'\naddr='0'\nsize=1", "game_options [[option]] name '#a' can't be saved"},
        {"name=\"a\\nb\"\naddr='0'\nsize=1", "game_options [[option]] name 'a\nb' can't be saved"},
        {"name='format_version'\naddr='0'\nsize=1",
         "game_options [[option]] name 'format_version' can't be saved"},
        {"name='a'\naddr='0'\nsize=1\n[[option]]\nname='a'\naddr='1'\nsize=1",
         "game_options [[option]] 'a' is named twice"},
    };
    for (const auto& [rest, message] : cases) {
        try {
            declare(std::string("[[option]]\n") + rest + "\n");
            ADD_FAILURE() << rest;
        } catch (const std::exception& error) {
            EXPECT_STREQ(error.what(), message);
        }
    }
    EXPECT_EQ(game_options_path("/cards", ""), "/cards/game.options");
    EXPECT_THROW(game_options_path("/cards", "../x"), std::runtime_error);
}

TEST_F(GameOptions, SavesWhatTheGameHolds) {
    game_options_arm(file, {MUSIC, LEVEL});
    EXPECT_EQ(saved(), "(none)"); // a game that set nothing leaves no file
    psx_write8(0x80020000, 0x34);
    psx_write8(0x80020001, 0x12);
    game_entry_reached_flag = 0;
    EXPECT_EQ(saved(), "(none)"); // still in the BIOS: that memory isn't the game's yet
    game_entry_reached_flag = 1;
    EXPECT_EQ(saved(), std::string(HEADER) + "music=4660\nlevel=0\n");

    std::filesystem::remove(file);
    std::filesystem::create_directory(file);
    testing::internal::CaptureStderr();
    game_options_save();
    EXPECT_THAT(testing::internal::GetCapturedStderr(), HasSubstr("vantrel: game options not saved to "));
}

TEST_F(GameOptions, RestoresAfterTheGamesOwnStore) {
    folder.write("game.options", "# x\r\nformat_version=1\nmusic=0x1234\nlevel=7\nlevel =8\nother=1\n");
    game_options_arm(file, {MUSIC, LEVEL});
    game_options_restore_into(&ctx);
    // The game never came so far: the file keeps what it held.
    EXPECT_EQ(saved(), std::string(HEADER) + "music=4660\nlevel=7\n");

    store_pc = STORE_PC - 4;
    ctx.write32(0x80020000, 0); // clearing memory isn't the store that counts
    store_pc = STORE_PC;
    ctx.write32(0x80030000, 0);
    EXPECT_EQ(psx_read32(0x80020000), 0u);
    ctx.write32(0x00020000, 0x00050001); // both defaults in one store, through another segment
    EXPECT_EQ(psx_read32(0x80020000), 0x00071234u);
    ctx.write16(0x80020000, 3); // the player's next choice stands
    EXPECT_EQ(psx_read16(0x80020000), 3u);
    EXPECT_EQ(ctx.write16, psx_write16);
    EXPECT_EQ(saved(), std::string(HEADER) + "music=3\nlevel=7\n");
}

TEST_F(GameOptions, ALoadedStateBringsItsOwn) {
    folder.write("game.options", "music=4660\nlevel=7\n");
    game_options_arm(file, {MUSIC, LEVEL});
    game_options_restore_into(&ctx);
    game_entry_reached_flag = 0;
    tell_state_loaded(); // one from the BIOS: the game's own store is still to come
    game_entry_reached_flag = 1;
    EXPECT_EQ(saved(), std::string(HEADER) + "music=4660\nlevel=7\n");
    tell_state_loaded();
    ctx.write16(0x80020000, 3);
    EXPECT_EQ(saved(), std::string(HEADER) + "music=3\nlevel=0\n");
}

TEST_F(GameOptions, RefusedValuesAndNewerFiles) {
    const GameOptionDecl signed_option = {"tilt", 0x80020004, 1, STORE_PC, true, -5, 5};
    folder.write("game.options", "level=0\nmusic=65536\nlevel=x\ntilt=253\ntilt=250\n");
    game_options_arm(file, {MUSIC, LEVEL, signed_option});
    char report[2000];
    game_options_status_json(report, sizeof report);
    EXPECT_THAT(report, HasSubstr("\"have_file\":1,\"fopen\":1,\"matched\":1,\"rejected\":4,"));

    const std::string newer = "format_version=2\nmusic=5\n";
    folder.write("game.options", newer);
    psx_write8(0x80020000, 1);
    game_options_arm(file, {MUSIC});
    EXPECT_EQ(saved(), newer);
}

TEST_F(GameOptions, LimitsAndReport) {
    std::vector<GameOptionDecl> options;
    for (u32 i = 0; i < 40; i++)
        options.push_back({std::string(1, (char)('A' + i)) + std::string(39, 'x'), 0x80020000 + i, 1});
    options[0].name = "say \"hi\"";
    psx_write8(0x80020000, 200);
    game_options_arm(folder.path / "a\"b", options);
    char report[8000];
    const int length = game_options_status_json(report, sizeof report);
    EXPECT_EQ(length, (int)strlen(report));
    EXPECT_THAT(report, testing::StartsWith("{\"count\":32,\"have_file\":0,\"fopen\":0,"));
    EXPECT_THAT(
        report,
        HasSubstr(
            "a\\\"b\",\"fields\":[{\"name\":\"say \\\"hi\\\"\",\"addr\":\"0x80020000\",\"size\":1,\"min\":-2147483648,\"max\":2147483647,\"loaded\":0,\"valid\":0,\"cur\":200},"));
    EXPECT_THAT(report, HasSubstr("\"B" + std::string(30, 'x') + "\""));
    std::string texts;
    for (int size = 128; size <= length + 1; size++) {
        std::string text((size_t)size, '#');
        text.resize((size_t)game_options_status_json(text.data(), size));
        texts += text + "\n";
    }
    EXPECT_TRUE(json_lines_hold(folder.write("texts", texts),
                                "d['count'] == 32 and d['fields'] == last['fields'][:len(d['fields'])]"));
}
