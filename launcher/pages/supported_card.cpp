// Which discs the game takes, with the marks of the dumps that it was tested with.
#include "pages/pages.h"

#include "dash/drawing.h"

namespace cvf::hub {

using namespace dash;

struct CardRow {
    std::string label, value; // both empty: a gap
};

static const float row_height = 25, gap_height = 10;

static std::vector<CardRow> CardRows(const GameInfo& game) {
    std::vector<CardRow> rows = {{"Game", game.title}};
    const auto add = [&](const std::string& label, const std::string& value) {
        if (!value.empty()) rows.push_back({label, value});
    };
    add("Made by", Hub().developer_year);
    add("Console", Hub().platform);
    for (const DiscVariant& disc : game.variants) {
        rows.push_back({});
        add(disc.region + std::string(" disc"), disc.serial);
        add("Tested image", disc.cue_name);
        add("Track size", disc.size_text);
        add("SHA1", disc.sha1);
        add("CRC32", disc.crc32);
    }
    return rows;
}

// Long values are written smaller.
static float ValueSize(const std::string& value, float width) {
    for (float size = 13; size >= 9.5f; size -= 0.5f)
        if (TextSize(Current().Body(), value, size).x <= Px(width - 150)) return size;
    return 9;
}

void DrawSupportedCard(const GameInfo& game, ImVec2 position, float width) {
    const std::vector<CardRow> rows = CardRows(game);
    float height = 58 + 64;
    for (const CardRow& row : rows) height += row.label.empty() ? gap_height : row_height;
    const auto at = [&](float x, float y) { return ImVec2(position.x + Px(x), position.y + Px(y)); };
    ImFont* body = Current().Body();
    Current().draw_list->AddRectFilled(position, at(width, height), Black(140),
                                       Px(10)); // the picture is bright there
    DrawHighlight(position, at(width, height), 0.08f);
    DrawText(Current().Emphasis(), white, game.variants.size() == 1 ? "Supported disc" : "Supported discs",
             at(20, 18), 17);
    float y = 52;
    for (const CardRow& row : rows) {
        if (!row.label.empty()) {
            const float size = ValueSize(row.value, width);
            DrawText(body, White(140), row.label, at(20, y), 13);
            DrawTextRight(body, White(234), row.value, size, at(width - 20, y + (13 - size) / 2));
        }
        y += row.label.empty() ? gap_height : row_height;
    }
    DrawText(body, White(127),
             "Make the image (.cue and .bin) from your own disc. Another good dump of a supported disc works "
             "too, as only its serial is checked.",
             at(20, y + 8), 12, width - 40);
}

} // namespace cvf::hub
