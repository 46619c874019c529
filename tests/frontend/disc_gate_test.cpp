// Which disc a run takes, out of all the places that may name one.
#include "base/host_services.h"
#include "disc/boot_executable.h"
#include "frontend/start/disc_gate.h"
#include "frontend/start/startup.h"
#include "support/small_disc.h"
#include "support/temp_folder.h"

#include <gtest/gtest.h>

#include <functional>

namespace fs = std::filesystem;

struct DiscGate : testing::Test {
    TempFolder folder;
    std::string program = (folder.path / "program").string();
    Startup startup;

    void SetUp() override {
        headless_mode = 1;
        for (const char* name : {"one.iso", "Two.iso", "copies/one.iso", "copies/TWO.iso", "other.iso"})
            folder.write(name, std::string(20 * 2048, 'x')); // opens, and looks like no game
        startup.program = program.c_str();
        startup.description = folder.path / "game.toml";
    }
    std::string chosen() {
        const int status = choose_disc(startup);
        EXPECT_EQ(status, startup.disc.empty() ? 1 : GO_ON);
        return startup.disc.empty() ? "" : fs::relative(startup.disc, folder.path).string();
    }
};

TEST_F(DiscGate, DiscsOfOneGame) {
    const struct {
        std::optional<i32> selected;
        const char* path;
        const char* disc;
        i32 index;
    } cases[] = {
        {{}, "", "one.iso", 1},
        {2, "", "Two.iso", 2},
        {0, "", "one.iso", 1},
        {9, "", "Two.iso", 2},
        {2, "copies/TWO.iso", "copies/TWO.iso", 2}, // the player's copy of that disc
        {2, "copies/one.iso", "Two.iso", 2},
        {{}, "copies/TWO.iso", "copies/TWO.iso", 2},
        {{}, "other.iso", "other.iso", 1},
    };
    startup.game.discs = {folder.path / "one.iso", folder.path / "Two.iso"};
    for (const auto& [selected, path, disc, index] : cases) {
        startup.settings = {};
        startup.disc_index = 1;
        if (selected) startup.settings.disc_selected.take(*selected);
        if (*path) startup.settings.disc_path.take(path);
        EXPECT_EQ(chosen(), disc) << path;
        EXPECT_EQ(disc_number(startup), index) << path;
    }
}

TEST_F(DiscGate, SourcesInTheirOrder) {
    EXPECT_EQ(chosen(), "");
    folder.write("disc.cfg", "other.iso\r\n");
    EXPECT_EQ(chosen(), "other.iso");
    startup.settings.disc_path.take("missing.iso");
    EXPECT_EQ(chosen(), "other.iso");
    startup.settings.disc_path.take("one.iso");
    EXPECT_EQ(chosen(), "one.iso");
    startup.options.disc_path = (folder.path / "Two.iso").string();
    EXPECT_EQ(chosen(), "Two.iso");
    startup.options.disc_path = (folder.path / "missing.iso").string();
    EXPECT_EQ(chosen(), ""); // what the command line says is final

    Startup bios_alone;
    bios_alone.program = program.c_str();
    EXPECT_EQ(choose_disc(bios_alone), GO_ON);
    EXPECT_TRUE(bios_alone.disc.empty());
}

TEST_F(DiscGate, FirstWordsAreThePlayers) {
    static std::string said;
    headless_mode = 0;
    message_window = [](const char*, const char* text, int) { said = text; };
    startup.game.id = "SLUS-12345";
    const struct {
        std::string content;
        const char* words;
    } cases[] = {
        {"PK\3\4" + std::string(20 * 2048, 'x'), "This is a ZIP archive, not a disc image."},
        {std::string(20 * 2048, 'x'), "This file holds no game disc"},
        {small_disc_data("SLUS_123.45", 24, 5 * 2048), "This disc image was copied only in part"},
        {small_disc_data("SLUS_999.99", 24, 4 * 2048), "This is another game's disc."},
        {small_disc_data("SLUS_123.45", 24, 4 * 2048), ""},
    };
    for (const auto& [content, words] : cases) {
        said.clear();
        startup.options.disc_path = folder.write("disc.iso", content);
        EXPECT_EQ(chosen(), "disc.iso");
        EXPECT_EQ(said.substr(0, strlen(words)), words);
        EXPECT_EQ(said.empty(), !*words);
    }
    message_window = nullptr;
}

// Two games that both call their program so.
TEST_F(DiscGate, AGameWithoutASerialIsKnownByItsProgram) {
    static std::string said;
    headless_mode = 0;
    message_window = [](const char*, const char* text, int) { said = text; };
    startup.options.disc_path =
        folder.write("disc.iso", small_program_disc("", "PSX.EXE", std::string(5000, 'p')));
    startup.game.id = disc_serial(startup.options.disc_path);
    ASSERT_NE(startup.game.id, "");
    EXPECT_EQ(chosen(), "disc.iso");
    EXPECT_EQ(said, "");
    folder.write("disc.iso", small_program_disc("", "PSX.EXE", std::string(5000, 'q')));
    EXPECT_EQ(chosen(), "disc.iso");
    EXPECT_EQ(said.find("This is another game's disc."), 0u) << said;
    message_window = nullptr;
}

TEST_F(DiscGate, ChosenImageThatHasGoneIsNamed) {
    static std::string said;
    headless_mode = 0;
    message_window = [](const char*, const char* text, int) { said = text; };
    startup.game.id = "SLUS-12345";
    startup.game.entry_pc = 0x80010000;
    startup.game.discs = {folder.path / "never.iso"};
    EXPECT_EQ(chosen(), "");
    EXPECT_NE(said.find("no disc image was chosen"), std::string::npos) << said;
    startup.settings.disc_path.take("gone.iso");
    messages_shown = 0; // only a first message is shown
    EXPECT_EQ(chosen(), "");
    EXPECT_NE(said.find("isn't there any more:\n" + (folder.path / "gone.iso").string()), std::string::npos)
        << said;
    message_window = nullptr;
}

TEST_F(DiscGate, MusicThatCantBePlayedIsMissedAloud) {
    static std::string said;
    static int messages;
    headless_mode = 0;
    message_window = [](const char*, const char* text, int) { said = text, messages++; };
    startup.game.id = "SLUS-12345";
    folder.write("game.iso", small_disc_data("SLUS_123.45", 24, 4 * 2048));
    const std::string data = " BINARY\nTRACK 01 MODE1/2048\nINDEX 01 00:00:00\n",
                      music = "FILE song.wav WAVE\nTRACK 02 AUDIO\nINDEX 01 00:00:00\n";
    const struct {
        std::string sheet;
        int messages;
    } cases[] = {
        {"FILE game.iso" + data + music, 1},
        {"FILE game.iso" + data, 0},
        {"FILE \"other name.iso\"" + data, 0}, // there is no music to miss
    };
    for (const auto& [sheet, expected] : cases)
        for (const bool from_settings : {false, true}) {
            const std::string path = folder.write("game.cue", sheet);
            startup.options.disc_path = from_settings ? "" : path;
            startup.settings = {};
            if (from_settings) startup.settings.disc_path.take("game.cue");
            messages = 0;
            EXPECT_EQ(chosen().substr(0, 5), "game.");
            EXPECT_EQ(messages, expected) << sheet;
        }
    EXPECT_NE(said.find("CD audio tracks"), std::string::npos) << said;
    message_window = nullptr;
}

TEST_F(DiscGate, ARenamedCueSheetStillBringsItsMusic) {
    folder.write("Game.bin", std::string(20 * 2352, 'x'));
    folder.write("Game (USA).cue", "FILE Game.bin BINARY\nTRACK 01 MODE2/2352\nINDEX 01 00:00:00\n"
                                   "TRACK 02 AUDIO\nINDEX 01 00:00:10\n");
    startup.settings.disc_path.take("Game.cue");
    EXPECT_EQ(chosen(), "Game (USA).cue");
}

TEST(DiscIdentityOfGame, SerialsAndFingerprintsByName) {
    GameConfig game;
    game.id = "GAME";
    EXPECT_EQ(expected_disc_serial(game, "any.cue"), "GAME");
    game.discs = {"/d/one.cue", "/d/two.cue", "/d/three.cue"};
    game.disc_serials = {"A-1", "", "C-3", "D-4"};
    game.required_disc_fps = {"aa"};
    game.required_disc_fp = "zz";
    EXPECT_EQ(expected_disc_serial(game, "/x/ONE.chd"), "A-1");
    EXPECT_EQ(expected_disc_serial(game, "two.cue"), ""); // isn't checked
    EXPECT_EQ(expected_disc_serial(game, "four.cue"), "");
    EXPECT_EQ(required_toc_fingerprint(game, "one.cue"), "aa");
    EXPECT_EQ(required_toc_fingerprint(game, "two.cue"), "zz");
    EXPECT_EQ(find_disc_index(game.discs, ""), -1);
}
