// What the game's code is compiled from: a folder with a description, or a disc.
#include "board/game_addresses.h"
#include "game/sample_code.h"
#include "recompiler/game_description.h"
#include "support/temp_folder.h"

#include <fmt/format.h>
#include <gmock/gmock.h>
#include <gtest/gtest.h>

using namespace sample_code;

TEST(GameFolder, the_samples_names_its_sites) {
    const GameModuleInput game = read_game_folder(SAMPLE_FOLDER);
    EXPECT_THAT(game.emit.function_hooks, testing::UnorderedElementsAre(physical(GAME_FRAME_FUNCTION),
                                                                        physical(function("draw_message"))));
    EXPECT_THAT(game.emit.instruction_hooks, testing::ElementsAre(physical(function("add_rewritten"))));
    EXPECT_THAT(game.emit.prepared_sites, testing::UnorderedElementsAre(physical(function("near_enough")),
                                                                        physical(function("draw_sprite"))));
    EXPECT_EQ(game.emit.widescreen_sites.size(), 2u);
    EXPECT_THAT(game.entries, testing::Contains(function("race_draw")));
}

TEST(GameFolder, is_made_from_a_disc) {
    const TempFolder folder;
    write_game_folder(read_disc_game(SAMPLE_FOLDER "/sample.cue"), folder.path);
    const GameModuleInput from_disc = read_game_folder(folder.path), sample = read_game_folder(SAMPLE_FOLDER);
    EXPECT_EQ(from_disc.bytes, sample.bytes);
    EXPECT_EQ(from_disc.load_address, sample.load_address);
    EXPECT_THAT(from_disc.entries, testing::ElementsAre(function("_start")));
    EXPECT_THROW(read_disc_game(SAMPLE_FOLDER "/SAMPLE.EXE"), std::runtime_error);
}

TEST(GameFolder, patches_only_the_instruction_it_expects) {
    const TempFolder folder;
    write_game_folder(read_disc_game(SAMPLE_FOLDER "/sample.cue"), folder.path);
    const std::string description = folder.read("game.toml");
    const u32 place = function("add_rewritten");
    const auto patch = [&](const char* expected) {
        folder.write("game.toml",
                     description + fmt::format("[[recompiler.patch]]\nid = \"more\"\naddress = \"{:08X}\"\n"
                                               "expected = \"{}\"\nreplacement = \"24820002\"\n",
                                               place, expected));
        return read_game_folder(folder.path);
    };
    const GameModuleInput patched = patch("24820001");
    EXPECT_EQ(patched.patches, (std::map<u32, u32>{{physical(place), 0x24820002}}));
    // The runtime compares the executable on the disc with the compiled one.
    folder.write("game.toml", description);
    const auto checksums = [&](const GameModuleInput& game) {
        write_game_module(game, {folder.path, "module"});
        const std::string text = folder.read("module.c");
        const size_t start = text.find("game_range_checksums[] = {");
        return text.substr(start, text.find("};", start) - start);
    };
    EXPECT_EQ(checksums(patched), checksums(read_game_folder(folder.path)));
    EXPECT_GT(checksums(patched).size(), 1000u);
    EXPECT_THROW(patch("24820003"), std::runtime_error);

    GameModuleInput odd = patched;
    odd.entries.push_back(place + 2);
    EXPECT_THROW(write_game_module(odd, {folder.path, "module"}), std::runtime_error);
}
