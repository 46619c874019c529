// What the install page says of each kind of game, and where its copies come from. The discs of this
// launcher's catalogue are there from the start; other kinds bring their own.
#pragma once

#include "app/app.h"
#include "work/desktop.h"

#include <string>
#include <vector>

namespace cvf::hub {

struct FoundCopy {
    std::string label, path;
    long long size = -1; // bytes; -1: not shown
};

struct SourceTexts {
    const char *choose, *choose_help, *choosing;
    const char *searching, *none_found, *search_help;
};

// The copies that the game takes, with the marks of those that it was tested with.
struct SupportedCard {
    struct Row {
        std::string label, value; // both empty: a gap
    };
    std::string title, note;
    std::vector<Row> rows;
};

struct GameSources {
    SourceTexts texts;
    FileFilter files;
    std::string (*explanation)(const GameInfo& game);
    std::string (*chooser_title)(const GameInfo& game);
    SupportedCard (*card)(const GameInfo& game);
    std::vector<FoundCopy> (*found)(App& app, const GameInfo& game); // begins a search when there was none
    bool (*searches)(App& app);
    void (*search_again)(App& app);
};

extern const GameSources playstation_discs;

void AddGameSources(GameKind kind, const GameSources* sources);
const GameSources& SourcesOf(const GameInfo& game);

} // namespace cvf::hub
