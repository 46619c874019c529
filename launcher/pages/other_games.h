// Games that are no discs of a PlayStation: what their pages show of their own. A catalogue with such games
// sets this before the launcher starts.
#pragma once

#include "app/app.h"
#include "dash/drawing.h"
#include "pages/settings_page.h"

namespace cvf::hub {

struct OtherGames {
    std::vector<Section> (*settings)(App& app, int game); // above those that every game has
    void (*about)(const GameInfo& game, dash::Rows& rows);
    void (*panel)(App& app, int game, const dash::Rect& place); // on the game page; opens "Achievements"
    std::string (*progress)(App& app, int game);                // for the home page; may be empty
};
extern const OtherGames* other_games;

// One of the panels along the bottom of the game page.
void DrawPanel(const dash::Rect& panel, const std::string& label, const std::string& value,
               const std::string& note);

} // namespace cvf::hub
