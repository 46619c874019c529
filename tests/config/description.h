// A smallest game.toml, to which each test adds the lines it is about.
#pragma once

#include "config/game_config.h"
#include "support/temp_folder.h"

struct Description {
    TempFolder folder;
    std::string game = "name = 'Sample'\nexe = 'GAME.EXE'\nload_address = '80010000'\nentry_pc = '80010000'\n"
                       "text_size = '1000'\nstack_base = '801FFFF0'\n";
    std::string recompiler = "seeds = 'seeds.txt'\n";

    Description() { folder.write(".gitignore", ""); }

    // `sections` may begin with keys of [recompiler].
    GameConfig load(const std::string& sections = "") {
        return load_game_config(
            folder.write("game.toml", "[game]\n" + game + "[recompiler]\n" + recompiler + sections));
    }

    // The message of the first broken rule, with the description's path as "{}"; empty when all is well.
    std::string message(const std::string& sections = "") {
        try {
            load(sections);
        } catch (const std::exception& error) {
            std::string text = error.what(), path = (folder.path / "game.toml").string();
            for (size_t at; (at = text.find(path)) != std::string::npos;) text.replace(at, path.size(), "{}");
            return text;
        }
        return "";
    }
};
