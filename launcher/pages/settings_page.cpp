/*
 * Runs a page of settings for one frame. Navigate moves between sections and passes on what can't
 * be done until the page is drawn, then the list of sections and the rows of the chosen one are
 * drawn, and either may move the focus by mouse. PageState carries section, focus and list
 * positions from frame to frame; in_rows decides whether the section list or the rows answer the
 * controller.
 */
#include "pages/settings_page.h"

#include "dash/bars.h"
#include "dash/input.h"

#include <algorithm>

namespace cvf::hub {

using namespace dash;

struct Wishes {
    bool leave = false, enter_rows = false;
};

static Wishes Navigate(PageState& state, int count) {
    // The sections are built anew and may be fewer than before. There must be at least one, for
    // the clamp and for the division below.
    state.section = std::clamp(state.section, 0, count - 1);
    // The shoulder buttons work in the rows as well, and wrap: from section 0 of 3, lb gives (0 +
    // 3 - 1) % 3 = 2.
    state.section = (state.section + count + Pressed(NavAction::rb) - Pressed(NavAction::lb)) % count;
    const bool back = Pressed(NavAction::b);
    // In the rows, back only returns to the list, and leaving takes a second press. Up, down and
    // the rest are left to the rows.
    if (state.in_rows) {
        state.in_rows = !back;
        return {};
    }
    state.section += Pressed(NavAction::down) - Pressed(NavAction::up);
    state.section = std::clamp(state.section, 0, count - 1);
    return {back, Pressed(NavAction::right) || Pressed(NavAction::a)};
}

static void DrawSectionList(PageState& state, const std::vector<Section>& sections) {
    const DashFrame& f = Current();
    for (int i = 0; i < (int)sections.size(); i++) {
        const float y = 96 + 54 * (float)i;
        const ImVec2 from = f.At(48, y), to = f.At(328, y + 48);
        if (Clicked(from, to)) {
            state.section = i;
            state.in_rows = false;
        }
        const bool chosen = i == state.section, focused = chosen && !state.in_rows;
        const int alpha = focused ? 255 : chosen ? 40 : Hovered(from, to) ? 20 : 0;
        f.draw_list->AddRectFilled(from, to, White(alpha), Px(8));
        ImFont* font = focused ? f.Emphasis() : f.Body();
        const ImU32 color = focused ? IM_COL32(17, 17, 20, 255) : White(chosen ? 255 : 183);
        const char* title = sections[(size_t)i].title;
        DrawText(font, color, title, {from.x + Px(20), (from.y + to.y - TextSize(font, title, 17).y) / 2},
                 17);
    }
}

static void DrawHelp(const std::string& label, const std::string& help) {
    const DashFrame& f = Current();
    // The panel takes what is left beside the rows, with 48 units free at the right edge: 1280
    // units of width give 260, and 224 for the text. On narrower screens it keeps 200.
    const float width = std::max(f.size.x / f.scale - 1020, 200.0f), wrap = width - 36;
    const float below = 170 + TextSize(f.Emphasis(), label, 16, wrap).y / f.scale;
    // The panel starts at 146 and leaves 18 units above the label and below the help, hence 146 -
    // 18 = 128.
    const float height = below - 128 + TextSize(f.Body(), help, 15, wrap).y / f.scale;
    DrawHighlight(f.At(972, 146), f.At(972 + width, 146 + height), 0.07f);
    DrawText(f.Emphasis(), white, label, f.At(990, 164), 16, wrap);
    DrawText(f.Body(), White(168), help, f.At(990, below), 15, wrap);
}

static void DrawRows(PageState& state, const Section& section, SettingsStore* store) {
    const DashFrame& f = Current();
    DrawText(f.Emphasis(), white, section.title, f.At(396, 90), 28);
    std::string label, help;
    {
        // Lists are kept by section, so each remembers its own position. PageState has room for 12
        // of them, and a page must not have more sections. The block ends the life of `rows`
        // before the help is drawn, so label and help are taken out first.
        Rows rows(state.lists[(size_t)state.section], state.in_rows, store, f.At(372, 146),
                  {f.At(940, 0).x, f.corner.y - Px(70)});
        section.draw(rows);
        label = rows.selected_label;
        help = rows.selected_help;
        if (rows.mouse_selected) state.in_rows = true;
        // Comes after the mouse check, so going left wins when both happen in one frame.
        if (rows.left_pending) state.in_rows = false;
    }
    if (state.in_rows && !label.empty() && !help.empty()) DrawHelp(label, help);
}

bool DrawSettingsPage(PageState& state, const std::vector<std::string>& crumbs,
                      const std::vector<Section>& sections, SettingsStore* store,
                      const TextureRef& backdrop) {
    const Wishes wishes = Navigate(state, (int)sections.size());
    DrawSettingsBackdrop(backdrop);
    TopBar(crumbs, false);
    DrawSectionList(state, sections);
    DrawRows(state, sections[(size_t)state.section], store);
    // Done after the rows were drawn without focus, so the press that enters them doesn't also
    // change the first row. A section with no rows to select can't take the focus.
    if (wishes.enter_rows) state.in_rows = state.lists[(size_t)state.section].count > 0;
    std::vector<Hint> hints = {{NavAction::a, "Select"}};
    if (state.in_rows) hints = {{NavAction::a, "Change"}, {NavAction::x, "Default"}};
    hints.insert(hints.end(), {{NavAction::b, "Back"}, {NavAction::lb, ""}, {NavAction::rb, "Section"}});
    HintBar(hints);
    return wishes.leave;
}

} // namespace cvf::hub
