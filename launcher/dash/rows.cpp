#include "dash/rows.h"

#include "dash/input.h"
#include "dash/sounds.h"

#include <algorithm>
#include <cmath>
#include <fmt/format.h>

namespace cvf::hub::dash {

static bool Take(NavAction action) {
    const bool pressed = Pressed(action);
    if (pressed) ConsumePress(action);
    return pressed;
}

Rows::Rows(ListState& list, bool is_active, SettingsStore* settings, ImVec2 from, ImVec2 to)
    : state(list), store(settings), min(from), max(to), scale(Current().scale), active(is_active) {
    const int last = std::max(state.count, 1) - 1;
    if (active) {
        press_up = Take(NavAction::up);
        press_down = Take(NavAction::down);
        press_left = left_pending = Take(NavAction::left);
        press_right = Take(NavAction::right);
        press_a = Take(NavAction::a);
        press_x = Take(NavAction::x);
        // Beyond the first and the last row lies text that comes into view by pages.
        at_end = (press_up && state.selected == 0) || (press_down && state.selected == last);
        if (at_end) state.scroll += (float)(press_down - press_up) * (max.y - min.y);
        state.selected += press_down - press_up;
    }
    state.selected = std::clamp(state.selected, 0, last);
    if (Hovered(min, max)) state.scroll -= ImGui::GetIO().MouseWheel * 90 * scale;
    state.scroll = std::clamp(state.scroll, 0.0f, std::max(state.content_height - (max.y - min.y), 0.0f));
    cursor_y = min.y - state.scroll;
    const float margin = 8 * scale;
    Current().draw_list->PushClipRect({min.x - margin, min.y - margin}, {max.x + margin, max.y + margin},
                                      true);
}

void Rows::TakeMouse(int index) {
    row_clicked = false;
    const ImVec2 top = {min.x, std::max(min.y, row_top)},
                 bottom = {max.x, std::min(max.y, row_top + row_height)};
    if (top.y >= bottom.y || !Hovered(top, bottom)) return;
    if (MouseMoved() && state.selected != index) {
        state.selected = index;
        mouse_selected = true;
        PlayUiSound(UiSound::Move);
    }
    if (!Clicked(top, bottom)) return;
    state.selected = index;
    row_clicked = mouse_selected = true;
}

void Rows::DrawSelection() {
    if (state.highlight_y < 0) state.highlight_y = selected_top;
    state.highlight_y += (selected_top - state.highlight_y) * std::min(ImGui::GetIO().DeltaTime * 22, 1.0f);
    if (std::abs(selected_top - state.highlight_y) < 0.5f) state.highlight_y = selected_top;
    const float top = min.y - state.scroll + state.highlight_y;
    Current().draw_list->AddRectFilled({min.x, top}, {max.x, top + row_height}, White(35), 8 * scale);
    Current().draw_list->AddRect({min.x, top}, {max.x, top + row_height}, white, 8 * scale, 0, 2 * scale);
}

bool Rows::Row(const std::string& label, const std::string& help, float height) {
    const int index = row_index++;
    row_top = cursor_y;
    row_height = height * scale;
    TakeMouse(index);
    row_selected = index == state.selected;
    // The player can't mean a row that he doesn't see: a press only shows it.
    const bool seen = (Middle() > min.y && Middle() < max.y) || ((press_up || press_down) && !at_end);
    if (row_selected) {
        selected_label = seen ? label : "";
        selected_help = seen ? help : "";
        selected_top = row_top - (min.y - state.scroll);
        selected_bottom = selected_top + row_height;
        wanted_in_view =
            !at_end && (press_up || press_down || (!seen && (press_a || press_x || press_right)));
    }
    const float bottom = row_top + row_height - 0.5f, inset = 4 * scale;
    if (row_selected && (active || mouse_selected))
        DrawSelection();
    else
        Current().draw_list->AddLine({min.x + inset, bottom}, {max.x - inset, bottom}, White(17));
    ImFont* font = Current().Body();
    if (!label.empty())
        DrawText(font, white, label, {min.x + 24 * scale, Middle() - TextSize(font, label, 17).y / 2}, 17);
    return active && row_selected && seen;
}

void Rows::KeepSelectionInView(float view) {
    if (!wanted_in_view) return;
    if (state.scroll > selected_top) state.scroll = selected_top - 8 * scale;
    if (selected_bottom > view + state.scroll) state.scroll = selected_bottom - view + 8 * scale;
}

void Rows::DrawScrollBar(float view) {
    if (state.content_height <= view + 1) return;
    const float thumb = view * view / state.content_height;
    const float top = min.y + (view - thumb) * state.scroll / (state.content_height - view);
    Current().draw_list->AddRectFilled({max.x + 14 * scale, top}, {max.x + 17 * scale, top + thumb},
                                       White(89), 2 * scale);
}

Rows::~Rows() {
    Current().draw_list->PopClipRect();
    state.count = row_index;
    state.content_height = cursor_y - (min.y - state.scroll);
    const float view = max.y - min.y;
    KeepSelectionInView(view);
    state.scroll = std::clamp(state.scroll, 0.0f, std::max(state.content_height - view, 0.0f));
    DrawScrollBar(view);
}

void Rows::Header(const std::string& text) {
    DrawText(Current().Emphasis(), White(140), text, {min.x + 24 * scale, cursor_y + 14 * scale}, 14);
    Finish(46 * scale);
}

void Rows::Paragraph(const std::string& text, ImU32 color) {
    const float wrap = std::max((max.x - min.x) / scale - 48, 0.0f);
    ImFont* font = Current().Body();
    DrawText(font, color, text, {min.x + 24 * scale, cursor_y + 6 * scale}, 15, wrap);
    Finish(TextSize(font, text, 15, wrap).y + 18 * scale);
}

void Rows::Note(const std::string& text, bool dim) { Paragraph(text, White(dim ? 158 : 229)); }
void Rows::Failure(const std::string& text) { Paragraph(text, failure_red); }

void Rows::Info(const std::string& label, const std::string& value) {
    ImFont* font = Current().Body();
    const float middle = cursor_y + 22 * scale, room = max.x - min.x - 220 * scale;
    DrawText(font, White(153), label, {min.x + 24 * scale, middle - TextSize(font, label, 15).y / 2}, 15);
    float size = 15;
    while (size > 10 && TextSize(font, value, size).x > room) size--;
    DrawTextRight(font, White(234), value, size, {Right(24), middle - TextSize(font, value, size).y / 2});
    Finish(44 * scale);
}

void Rows::Progress(const std::string& label, float fraction) {
    ImFont* font = Current().Body();
    const float y = cursor_y + 8 * scale;
    DrawText(font, White(216), label, {min.x + 24 * scale, y}, 15);
    if (fraction >= 0)
        DrawTextRight(font, White(153), fmt::format("{:.0f}%", fraction * 100), 15, {Right(24), y});
    DrawProgressBar(white, {min.x + 24 * scale, cursor_y + 36 * scale}, {Right(24), cursor_y + 42 * scale},
                    fraction);
    Finish(58 * scale);
}

bool Rows::Link(const std::string& label, const std::string& help, const std::string& value) {
    const bool selected = Row(label, help, 60);
    DrawChevron({Right(26), Middle()}, 6, White(153));
    ImFont* font = Current().Body();
    if (!value.empty())
        DrawTextRight(font, White(183), value, 16, {Right(44), Middle() - TextSize(font, value, 16).y / 2});
    Finish(row_height);
    if (row_clicked) CountView(); // a folder that a double click opens is wanted once
    return (selected && press_a) || row_clicked;
}

bool Rows::KeyRow(const std::string& label, const std::string& key_name) {
    const bool selected = Row(label, "Press A, or click, then press the key to use.", 60);
    ImFont* font = Current().Emphasis();
    const ImVec2 text = TextSize(font, key_name, 14);
    const ImVec2 from = {Right(48) - text.x, Middle() - 15 * scale}, to = {Right(24), Middle() + 15 * scale};
    Current().draw_list->AddRectFilled(from, to, White(25), 6 * scale);
    Current().draw_list->AddRect(from, to, White(89), 6 * scale, 0, 1.2f * scale);
    DrawText(font, White(234), key_name, {from.x + 12 * scale, Middle() - text.y / 2}, 14);
    Finish(row_height);
    return (selected && press_a) || row_clicked;
}

void Rows::Achievement(const TextureRef& icon, const AchievementEntry& entry) {
    const bool hidden = !entry.unlocked && !entry.locked_description.empty();
    const std::string& text = hidden ? entry.locked_description : entry.description;
    Row("", text, 76);
    const DashFrame& f = Current();
    const ImVec2 from = {min.x + 16 * scale, row_top + 12 * scale},
                 to = {from.x + 52 * scale, from.y + 52 * scale};
    const ImU32 tint = entry.unlocked ? white : IM_COL32(80, 80, 80, 110);
    if (icon.texture)
        f.draw_list->AddImageRounded(icon.texture, from, to, {0, 0}, {1, 1}, tint, 6 * scale);
    else
        f.draw_list->AddRectFilled(from, to, White(25), 6 * scale);
    const float x = to.x + 16 * scale;
    DrawText(f.Emphasis(), White(entry.unlocked ? 255 : 153), entry.name, {x, from.y + 2 * scale}, 16);
    DrawText(f.Body(), White(140), text, {x, from.y + 26 * scale}, 14,
             std::max((max.x - x) / scale - 110, 0.0f));
    if (entry.points > 0)
        DrawTextRight(f.Emphasis(), White(entry.unlocked ? 229 : 102), std::to_string(entry.points) + " G",
                      15, {Right(24), from.y + 16 * scale});
    if (entry.unlocked)
        f.draw_list->AddCircleFilled({to.x - 2 * scale, to.y - 2 * scale}, 8 * scale,
                                     IM_COL32(93, 194, 30, 255));
    Finish(row_height);
}

} // namespace cvf::hub::dash
