// Which copies the game takes, with the marks of the dumps that it was tested with.
#include "pages/game_sources.h"
#include "pages/pages.h"

#include "dash/drawing.h"

namespace cvf::hub {

using namespace dash;

static const float row_height = 25, gap_height = 10;

// Long values are written smaller.
static float ValueSize(const std::string& value, float width) {
    // Tries 13 down to 9.5 in steps of a half and takes the first that fits. The 150 units taken
    // off are for the label and the margins. If none fits, the value is written at 9, however long
    // it is.
    for (float size = 13; size >= 9.5f; size -= 0.5f)
        if (TextSize(Current().Body(), value, size).x <= Px(width - 150)) return size;
    return 9;
}

void DrawSupportedCard(const GameInfo& game, ImVec2 position, float width) {
    const SupportedCard card = SourcesOf(game).card(game);
    ImFont* body = Current().Body();
    // The box is drawn before its text, so its height is added up first. The 88 are 52 above the
    // rows, 8 before the note and 28 from there down; three rows and a gap add 85. Row heights
    // here and in the drawing loop must stay the same.
    float height = 88 + TextSize(body, card.note, 12, width - 40).y / Px(1);
    for (const SupportedCard::Row& row : card.rows) height += row.label.empty() ? gap_height : row_height;
    // `position` is in pixels, while x, y and `width` are in units.
    const auto at = [&](float x, float y) { return ImVec2(position.x + Px(x), position.y + Px(y)); };
    Current().draw_list->AddRectFilled(position, at(width, height), Black(140),
                                       Px(10)); // the picture is bright there
    DrawHighlight(position, at(width, height), 0.08f);
    DrawText(Current().Emphasis(), white, card.title, at(20, 18), 17);
    float y = 52;
    for (const SupportedCard::Row& row : card.rows) {
        if (!row.label.empty()) {
            const float size = ValueSize(row.value, width);
            DrawText(body, White(140), row.label, at(20, y), 13);
            // Moves a smaller value down by half the difference, to keep it level with its label:
            // 1.5 units at size 10.
            DrawTextRight(body, White(234), row.value, size, at(width - 20, y + (13 - size) / 2));
        }
        y += row.label.empty() ? gap_height : row_height;
    }
    DrawText(body, White(127), card.note, at(20, y + 8), 12, width - 40);
}

} // namespace cvf::hub
