// The page of one game: play it, or go to all that belongs to it. Two rows of items, buttons above
// and panels below.
#include "pages/other_games.h"
#include "pages/pages.h"

#include "dash/bars.h"
#include "dash/drawing.h"
#include "dash/sounds.h"
#include "work/desktop.h"

#include <algorithm>

namespace cvf::hub {

using namespace dash;

// An item can be chosen; its row is 0 for buttons, 1 for panels.
struct GamePageItem {
    Rect place;
    std::function<void()> activate;
};

static struct {
    int row = 0, column = 0;
    int visit = -1;
    Backdrop backdrop;
    std::vector<GamePageItem> rows[2]; // of the frame before, too, so that keys know how many there are
} page;

static bool Downloads(const App& app) {
    const GameJobKind kind = app.games[(size_t)app.current_game]->jobs.kind;
    return app.JobRuns(app.current_game) &&
           (kind == GameJobKind::Download || kind == GameJobKind::UpdateCheck);
}

static void Navigate(App& app) {
    if (page.visit != app.visit) page.row = page.column = 0;
    page.visit = app.visit;
    if (Pressed(NavAction::up)) page.row = 0;
    if (Pressed(NavAction::down) && !page.rows[1].empty()) page.row = 1;
    page.column += Pressed(NavAction::right) - Pressed(NavAction::left);
    page.column = std::clamp(page.column, 0, std::max((int)page.rows[page.row].size(), 1) - 1);
    if (Pressed(NavAction::x) && Downloads(app)) app.games[(size_t)app.current_game]->jobs.task.cancel = true;
}

static ImVec2 DrawHeading(const App& app) {
    const TextureRef& logo = app.art.games[(size_t)app.current_game].logo;
    ImVec2 at = Current().At(48, 88);
    if (logo.texture)
        at.y += DrawImageInside(logo, at, 340, 180).y + Px(26);
    else {
        DrawText(Current().Heavy(), white, Catalog()[(size_t)app.current_game].title, at, 54);
        at.y += Px(84);
    }
    return at;
}

static void DrawButtons(App& app, ImVec2 at) {
    const int game = app.current_game;
    const auto button = [&](const std::string& label, bool primary, std::function<void()> activate) {
        const bool focused = page.row == 0 && page.column == (int)page.rows[0].size();
        const Rect place = PillButton(label, primary, focused, label == "Play", at, 48);
        page.rows[0].push_back({place, std::move(activate)});
        at.x = place.max.x + Px(14);
    };
    button(app.Texts(game).button, true, [&app, game] { app.PrimaryAction(game); });
    button("Settings", false, [&app, game] { app.OpenGameSettings(game, ""); });
    button("Saves and install", false, [&app, game] { app.OpenGameSettings(game, "Saves and install"); });
}

void DrawPanel(const Rect& panel, const std::string& label, const std::string& value,
               const std::string& note) {
    const DashFrame& f = Current();
    const auto at = [&](float x, float y) { return ImVec2(panel.min.x + Px(x), panel.min.y + Px(y)); };
    DrawHighlight(panel.min, panel.max, 0.08f);
    DrawText(f.Body(), White(158), label, at(18, 16), 13);
    DrawText(f.Emphasis(), white, value, at(18, 34), 26);
    DrawText(f.Body(), White(153), note, at(18, 80), 14, (panel.max.x - panel.min.x) / f.scale - 36);
}

static void DrawDiscPanel(const App& app, const Rect& panel) {
    const DiscVariant* disc = app.games[(size_t)app.current_game]->disc.variant;
    if (!disc) return DrawPanel(panel, "Your disc", "Not yet", "Play asks for your disc image.");
    DrawPanel(panel, "Your disc", disc->region,
              disc->serial + std::string("  ·  memory cards are shared by every region"));
}

static void DrawSavesPanel(const App& app, const Rect& panel) {
    const GameState& game = *app.games[(size_t)app.current_game];
    const size_t count = game.backups.size();
    DrawPanel(panel, "Saves",
              count == 0 ? "No backups" : std::to_string(count) + (count == 1 ? " backup" : " backups"),
              count == 0 ? "Back up your saves from here." : "Last backup " + game.backups[0].label);
    if (game.backup_task.state == Running)
        DrawText(Current().Body(), White(216), game.backup_task.Status(),
                 {panel.min.x + Px(18), panel.min.y + Px(104)}, 14);
}

static void DrawNewsPanel(const App& app, const Rect& panel) {
    const DashFrame& f = Current();
    f.draw_list->AddRectFilled(panel.min, panel.max, IM_COL32(20, 20, 24, 255), Px(10));
    DrawImageCover(app.art.games[(size_t)app.current_game].hero, panel.min, panel.max, 0.75f, 0.15f, 10);
    const float top = panel.min.y + 0.3f * (panel.max.y - panel.min.y);
    f.draw_list->AddRectFilledMultiColor({panel.min.x, top}, {panel.max.x, panel.max.y - Px(10)}, Black(0),
                                         Black(0), Black(224), Black(224));
    f.draw_list->AddRectFilled({panel.min.x, panel.max.y - Px(10)}, panel.max, Black(224), Px(10),
                               ImDrawFlags_RoundCornersBottom);
    DrawText(f.Body(), White(178), "What's new", {panel.min.x + Px(18), panel.max.y - Px(66)}, 13);
    DrawText(f.Emphasis(), white, "Version " + Hub().version + " release notes",
             {panel.min.x + Px(18), panel.max.y - Px(46)}, 17);
}

static void DrawPanels(App& app) {
    struct Panel {
        std::function<void(App&, const Rect&)> draw;
        std::function<void()> activate;
    };
    const int game = app.current_game;
    const auto open_saves = [&app, game] { app.OpenGameSettings(game, "Saves and install"); };
    std::vector<Panel> panels = {{DrawDiscPanel, open_saves}};
    if (other_games && Catalog()[(size_t)game].kind != PlayStationDisc)
        panels = {{[game](App& its, const Rect& place) { other_games->panel(its, game, place); },
                   [&app, game] { app.OpenGameSettings(game, "Achievements"); }}};
    if (!Hub().release_repo.empty())
        panels.push_back(
            {DrawNewsPanel, [] { OpenUrl("https://github.com/" + Hub().release_repo + "/releases"); }});
    panels.push_back({DrawSavesPanel, open_saves});
    const DashFrame& f = Current();
    const float top = f.corner.y - Px(268), bottom = f.corner.y - Px(78);
    const float unit = (f.size.x - Px(124)) / 3.1f;
    float x = f.origin.x + Px(48);
    for (const Panel& panel : panels) {
        const int column = (int)page.rows[1].size();
        const Rect place = {{x, top}, {x + unit * (column == 0 ? 1.1f : 1.0f), bottom}};
        panel.draw(app, place);
        if (page.row == 1 && page.column == column) DrawFocusRing(place.min, place.max, 10);
        page.rows[1].push_back({place, panel.activate});
        x = place.max.x + Px(14);
    }
}

// The mouse moves the focus; what is clicked or pressed acts once the whole page stands.
static void TakeChoice() {
    std::function<void()> chosen;
    for (int row = 0; row < 2; row++)
        for (int column = 0; column < (int)page.rows[row].size(); column++) {
            const GamePageItem& item = page.rows[row][(size_t)column];
            if (Hovered(item.place.min, item.place.max) && MouseMoved() &&
                (row != page.row || column != page.column)) {
                page.row = row;
                page.column = column;
                PlayUiSound(UiSound::Move);
            }
            if (Clicked(item.place.min, item.place.max)) chosen = item.activate;
        }
    if (Pressed(NavAction::a)) chosen = page.rows[page.row].at((size_t)page.column).activate;
    if (Pressed(NavAction::start)) chosen = page.rows[0].at(0).activate;
    if (chosen) chosen();
}

void DrawGamePage(App& app) {
    if (Pressed(NavAction::b)) return app.GoHome(app.current_game);
    const int step = Pressed(NavAction::rb) - Pressed(NavAction::lb);
    if (step && GameCount() > 1)
        return app.OpenGamePage((app.current_game + step + GameCount()) % GameCount());
    Navigate(app);
    for (auto& row : page.rows) row.clear();
    DrawGameBackdrop(page.backdrop, app.art.games[(size_t)app.current_game].hero, 1);
    TopBar({"Home", Catalog()[(size_t)app.current_game].title}, false);
    const ImVec2 at = DrawHeading(app);
    DrawButtons(app, at);
    DrawStateLine(app, app.current_game, app.Texts(app.current_game).page_line, {at.x, at.y + Px(72)}, 15);
    DrawPanels(app);
    std::vector<Hint> hints = {{NavAction::a, "Select"}, {NavAction::b, "Back"}};
    if (Downloads(app)) hints.push_back({NavAction::x, "Cancel download"});
    if (GameCount() > 1) hints.insert(hints.end(), {{NavAction::lb, ""}, {NavAction::rb, "Switch game"}});
    HintBar(hints);
    TakeChoice();
}

} // namespace cvf::hub
