// The page of other projects: a grid of tiles on the right, and on the left what is known of the chosen one.
#include "pages/pages.h"

#include "dash/bars.h"
#include "dash/drawing.h"
#include "dash/sounds.h"
#include "work/desktop.h"

#include <algorithm>

namespace cvf::hub {

using namespace dash;

// Used for moving and for placing alike. DrawTile fits three: the last tile of a row ends at 556 +
// 2 * 230 + 216 = 1232 units, so a fourth would need other sizes.
static const int columns = 3;

// Lives as long as the program, so the page opens again at the tile chosen last.
static struct {
    int selected = 0;
    int button = 0;                // which of the two has the ring
    std::vector<float> highlights; // 0 to 1: a tile grows when it is chosen
    Backdrop backdrop;
} page;

// Needs a count above zero, as the shoulder buttons divide by it. Left and right stay in their
// row, up and down in their column; the shoulder buttons go through all tiles and wrap around.
static void Navigate(int count) {
    int& selected = page.selected;
    if (Pressed(NavAction::left) && selected % columns > 0) selected--;
    // Two limits: the end of a row, and the last tile when the last row isn't full. With 7 tiles,
    // index 6 is alone in its row and right does nothing there.
    if (Pressed(NavAction::right) && selected % columns < columns - 1 && selected + 1 < count) selected++;
    if (Pressed(NavAction::up) && selected >= columns) selected -= columns;
    // Down needs a tile directly below. With 7 tiles, index 3 goes to 6, while 4 stays, since 7 is
    // past the end.
    if (Pressed(NavAction::down) && selected + columns < count) selected += columns;
    // Adding the count first keeps the number from going below zero: from 0 with 7 tiles it is (0
    // + 7 - 1) % 7 = 6.
    if (Pressed(NavAction::lb)) selected = (selected + count - 1) % count;
    if (Pressed(NavAction::rb)) selected = (selected + 1) % count;
}

static void DrawBehind(const ProjectInfo& info) {
    // One number for both kinds of picture: odd for a hero, even for a card. Texture 5 gives 11 as
    // hero and 10 as card, so the key also changes when the hero arrives after the card was
    // already shown.
    const uint64_t key = info.hero.texture ? info.hero.texture * 2 + 1 : info.card.texture * 2;
    DrawBackdrop(page.backdrop, key, 1, [&] {
        const DashFrame& f = Current();
        f.draw_list->AddRectFilled(f.origin, f.corner, IM_COL32(8, 8, 10, 255));
        if (info.hero.texture)
            DrawPageImage(info.hero, 1, 0.6f);
        else
            DrawPageImage(info.card, 0.5f, 0.5f);
        DrawBackdropShade();
        // The colors go clockwise from the top left, so this darkens towards the right, behind the
        // tiles, and leaves the left edge as it is.
        f.draw_list->AddRectFilledMultiColor(f.origin, f.corner, Black(0), Black(140), Black(140), Black(0));
    });
}

static std::string Description(const ProjectFacts& facts) {
    if (facts.state == ProjectFacts::Loading) return "Loading...";
    if (facts.state == ProjectFacts::Known) return facts.description;
    return "Could not reach GitHub. Check your internet connection.";
}

static std::string Figures(const ProjectRow& row, const ProjectFacts& facts) {
    std::string line;
    // The separator goes only between parts, so whatever is left out leaves no stray dot.
    const auto add = [&](const std::string& part) { line += (line.empty() ? "" : "  ·  ") + part; };
    // A negative count means that the stars aren't known and leaves them out; 0 is still written,
    // as "0 stars".
    if (facts.stars >= 0) add(std::to_string(facts.stars) + (facts.stars == 1 ? " star" : " stars"));
    if (!facts.updated.empty()) add("Updated " + facts.updated);
    if (row.shows_channel) add("Stable channel");
    return line;
}

// Answers the address that the player wants to see, if any.
static std::string DrawProject(const ProjectRow& row, const ProjectFacts& facts) {
    const DashFrame& f = Current();
    const std::string place = std::string("github.com/") + row.owner + "/" + row.repo;
    ImVec2 at = f.At(48, 96);
    // Each text moves `at` down by its wrapped height and a gap, so a long title or description
    // pushes down the figures and buttons below it.
    const auto write = [&](ImFont* font, int alpha, const std::string& text, float size, float gap) {
        DrawText(font, White(alpha), text, at, size, 470);
        at.y += TextSize(font, text, size, 470).y + Px(gap);
    };
    write(f.Heavy(), 255, row.title, 32, 6);
    write(f.Body(), 140, place, 15, 14);
    write(f.Body(), 216, Description(facts), 16, 12);
    DrawText(f.Body(), White(140), Figures(row, facts), at, 14);
    at.y += Px(36);
    const Rect download = PillButton("Download page", true, page.button == 0, false, at, 48);
    const Rect view =
        PillButton("View on GitHub", false, page.button == 1, false, {download.max.x + Px(14), at.y}, 48);
    DrawText(f.Body(), White(127), "Download page opens the project's newest release on GitHub.",
             {at.x, at.y + Px(68)}, 14);
    // The ring follows the pointer only while it moves. It is just for show: A opens the download
    // page and Y the project, whichever button has it.
    if (MouseMoved() && Hovered(download.min, download.max)) page.button = 0;
    if (MouseMoved() && Hovered(view.min, view.max)) page.button = 1;
    if (Clicked(download.min, download.max) || Pressed(NavAction::a))
        return "https://" + place + "/releases/latest";
    return Clicked(view.min, view.max) || Pressed(NavAction::y) ? "https://" + place : "";
}

static Rect DrawTile(int index, const ProjectRow& row, const TextureRef& card) {
    const DashFrame& f = Current();
    // 215 / 460 is the shape of a card, which makes a tile about 101 units high. A fully
    // highlighted one grows by 3 units on every side. DrawTiles must have sized `highlights`
    // before this reads it.
    const float grown = 3 * page.highlights[(size_t)index], width = 216, height = width * 215 / 460;
    // Integer division gives the row and the remainder the column: index 4 is in column 1 of row
    // 1, at x = 786 and y = about 265.
    const float x = 556 + 230 * (float)(index % columns), y = 150 + (height + 14) * (float)(index / columns);
    const Rect r = {f.At(x - grown, y - grown), f.At(x + width + grown, y + height + grown)};
    f.draw_list->AddRectFilled({r.min.x + Px(4), r.min.y + Px(6)}, {r.max.x + Px(4), r.max.y + Px(6)},
                               Black(114), Px(10));
    f.draw_list->AddRectFilled(r.min, r.max, IM_COL32(44, 46, 54, 255), Px(8));
    if (card.texture)
        DrawImageFill(card, r.min, r.max, 8);
    else
        DrawText(f.Emphasis(), white, row.title, {r.min.x + Px(12), r.min.y + Px(12)}, 15,
                 (r.max.x - r.min.x) / f.scale - 24);
    if (index == page.selected) DrawFocusRing(r.min, r.max, 8);
    // The grown rectangle, so that clicks and hovering match what is seen.
    return r;
}

static void DrawTiles(const App& app) {
    const std::vector<ProjectRow>& rows = Hub().project_rows;
    // The share of the remaining way that a highlight goes in this frame: at 60 frames a second
    // about 0.23. The cap of 1 keeps a slow frame from overshooting. For a screenshot it is 1, so
    // the tiles are at their final size at once.
    const float step = app.options.screenshot.empty() ? std::min(ImGui::GetIO().DeltaTime * 14, 1.0f) : 1;
    // All highlights of this frame go by the same selection, even if a click or the pointer
    // changes it halfway through the loop.
    const int before = page.selected;
    page.highlights.resize(rows.size());
    for (int i = 0; i < (int)rows.size(); i++) {
        float& highlight = page.highlights[(size_t)i];
        highlight += ((i == before ? 1.0f : 0.0f) - highlight) * step;
        const Rect tile = DrawTile(i, rows[(size_t)i], app.projects.infos[(size_t)i].card);
        if (Clicked(tile.min, tile.max)) page.selected = i;
        // A pointer at rest must not take the selection back from the controller. A tile clicked
        // just above is already selected, so it is passed over here without the move sound.
        if (!MouseMoved() || !Hovered(tile.min, tile.max) || i == page.selected) continue;
        page.selected = i;
        PlayUiSound(UiSound::Move);
    }
}

void DrawProjects(App& app) {
    if (Pressed(NavAction::b)) return app.GoHome(GameCount()); // its tile comes after the games
    // Moves before the row is looked up, so the left side already shows the new tile. A tile
    // chosen by mouse in DrawTiles shows there one frame later.
    Navigate((int)Hub().project_rows.size());
    const ProjectRow& row = Hub().project_rows[(size_t)page.selected];
    const ProjectInfo& info = app.projects.infos[(size_t)page.selected];
    DrawBehind(info);
    TopBar({"Home", "Other CVF Projects"}, false);
    const std::string address = DrawProject(row, info.facts);
    DrawTiles(app);
    HintBar({{NavAction::a, "Download page"}, {NavAction::y, "View on GitHub"}, {NavAction::b, "Back"}});
    // Opened last, when the whole page has been drawn.
    if (!address.empty()) OpenUrl(address);
}

} // namespace cvf::hub
