#include "other_launchers/game_screen/screen.h"

#include "dash/drawing.h"

#include <algorithm>
#include <cmath>
#include <cstdio>
#include <cstdlib>
#include <utility>

namespace cvf {

using hub::dash::ColorWithAlpha;

// For tests of a game: it starts by itself after so many frames.
static int AutoplayFrames() {
    const char* text = std::getenv("CVF_LAUNCHER_AUTOPLAY");
    if (!text || !*text || *text == '0') return -1;
    const long frames = std::strtol(text, nullptr, 10);
    return frames >= 2 && frames <= 1000000 ? (int)frames : 120;
}

LauncherScreen::LauncherScreen(LauncherScreenConfig its_config) : config(std::move(its_config)), ui(*this) {
    if (!(config.fonts.size > 0)) config.fonts.size = 18;
    page = std::clamp(config.initial_page, 0, std::max((int)config.pages.size(), 1) - 1);
    values_at_start = TrackedValues();
    autoplay_frames = AutoplayFrames();
}

LauncherScreen::~LauncherScreen() {
    if (navigation_before) ImGui::GetIO().ConfigFlags |= *navigation_before;
}

std::vector<std::string> LauncherScreen::TrackedValues() const {
    std::vector<std::string> values;
    if (config.store)
        for (const std::string& key : config.tracked_keys) values.push_back(config.store->Get(key, ""));
    return values;
}

bool LauncherScreen::ChangedSinceStart() const { return TrackedValues() != values_at_start; }

void LauncherScreen::SetStatus(const std::string& text, double seconds) {
    status = text;
    status_until = ImGui::GetTime() + seconds;
}

void LauncherScreen::SelectPage(int index) {
    if (index < 0 || index >= (int)config.pages.size()) return;
    page = index;
    ui.StopCapturing();
}

int LauncherScreen::FindPage(const std::string& title) const {
    const auto found = std::ranges::find(config.pages, title, &LauncherPage::title);
    return found == config.pages.end() ? -1 : (int)(found - config.pages.begin());
}

bool LauncherScreen::SaveSettings() {
    bool saved = config.store && config.store->Save();
    if (config.save_extra) saved = config.save_extra() && saved;
    SetStatus(saved ? "Settings saved." : "Could not save the settings.", saved ? 3 : 6);
    return saved;
}

bool LauncherScreen::Play() {
    const PlayCheck check = Check();
    if (!check.ok) {
        if (!check.message.empty()) SetStatus(check.message, 5);
        SelectPage(check.page);
        return false;
    }
    if (!skip_prompt && config.play_prompt)
        if (std::optional<LauncherPrompt> asked = config.play_prompt()) {
            ShowPrompt(std::move(*asked));
            return false;
        }
    skip_prompt = false;
    if (config.save_on_play && !SaveSettings())
        std::fputs("[cvf-launcher] could not save the settings\n", stderr);
    return true;
}

// Arrows, Tab and Space can be taken as keys only while they don't move ImGui's cursor.
void LauncherScreen::KeepKeysForCapture() {
    int& flags = ImGui::GetIO().ConfigFlags;
    if (ui.IsCapturing() && !navigation_before) {
        navigation_before = flags & ImGuiConfigFlags_NavEnableKeyboard;
        flags &= ~ImGuiConfigFlags_NavEnableKeyboard;
    } else if (!ui.IsCapturing() && navigation_before) {
        flags |= *navigation_before;
        navigation_before.reset();
    }
}

ScreenResult LauncherScreen::Frame() {
    {
        const ThemedFrame themed(config.theme, config.fonts);
        scale = ui.scale = themed.scale;
        Draw(*ImGui::GetMainViewport());
    }
    KeepKeysForCapture();
    if (quit_requested) {
        quit_requested = play_requested = false;
        return ScreenResult::Quit;
    }
    if (autoplay_frames > 0 && --autoplay_frames == 0) skip_prompt = play_requested = true;
    if (!std::exchange(play_requested, false)) return ScreenResult::Stay;
    return Play() ? ScreenResult::Play : ScreenResult::Stay;
}

void LauncherScreen::Draw(const ImGuiViewport& view) {
    const float s = scale, gap = 22 * s, width = view.Size.x, height = view.Size.y;
    const float header = std::min(190 * s, std::max(120 * s, 0.2f * height)), footer = 78 * s;
    const float sidebar = std::min(230 * s, std::max(170 * s, 0.17f * width));
    const bool keys_taken = KeysAreTaken(); // also when this frame's key ends that
    const float top = header + 0.6f * gap, body = std::max(100 * s, height - top - footer);
    ImGui::SetNextWindowPos(view.Pos);
    ImGui::SetNextWindowSize(view.Size);
    ImGui::PushStyleVar(ImGuiStyleVar_WindowPadding, {0, 0});
    ImGui::Begin("##cvf_launcher", nullptr,
                 ImGuiWindowFlags_NoTitleBar | ImGuiWindowFlags_NoResize | ImGuiWindowFlags_NoMove |
                     ImGuiWindowFlags_NoScrollbar | ImGuiWindowFlags_NoCollapse |
                     ImGuiWindowFlags_NoSavedSettings | ImGuiWindowFlags_NoBringToFrontOnFocus);
    ImGui::PopStyleVar();
    DrawHeader(view.Pos, {width, header});
    ImGui::SetCursorPos({gap, top});
    DrawSidebar({sidebar, body});
    ImGui::SetCursorPos({sidebar + 2 * gap, top});
    DrawPage({width - sidebar - 3 * gap, body});
    DrawFooter({view.Pos.x + gap, view.Pos.y + height - footer}, {width - 2 * gap, footer});
    if (!keys_taken && !KeysAreTaken()) TakeShortcuts();
    DrawPrompt();
    ImGui::End();
}

void LauncherScreen::DrawHeader(ImVec2 from, ImVec2 size) {
    ImDrawList* list = ImGui::GetWindowDrawList();
    const ImVec2 to = from + size;
    const UiTheme& theme = config.theme;
    const ImU32 ground = ColorWithAlpha(theme.window_bg, 1), clear = ColorWithAlpha(theme.window_bg, 0);
    list->PushClipRect(from, to, true);
    if (config.paint_header) {
        config.paint_header({list, from, to, (float)ImGui::GetTime(), scale, &theme});
    } else {
        const ImU32 panel = ColorWithAlpha(theme.panel, 1);
        list->AddRectFilledMultiColor(from, to, panel, ground, ground, panel);
    }
    const ImU32 scrim = ColorWithAlpha(theme.window_bg, 0.82f);
    if (config.header_scrim)
        list->AddRectFilledMultiColor(from, {from.x + 0.65f * size.x, to.y}, scrim, clear, clear, scrim);
    if (config.header_shade)
        list->AddRectFilledMultiColor({from.x, to.y - 0.35f * size.y}, to, clear, clear, ground, ground);
    DrawTitle(list, from, size.y);
    list->PopClipRect();
}

void LauncherScreen::DrawTitle(ImDrawList* list, ImVec2 from, float height) {
    const float s = scale, size = std::min(46 * s, std::max(30 * s, 0.27f * height));
    const auto write = [&](ImFont* font, float letters, ImVec2 at, ImU32 color, const std::string& text) {
        list->AddText(font, letters, at, color, text.data(), text.data() + text.size());
    };
    ImVec2 at = {from.x + 30 * s, from.y + height / 2 - 0.85f * size};
    if (config.logo) {
        const float side = 0.46f * height;
        const ImVec2 corner = {at.x, from.y + (height - side) * 0.45f};
        list->AddImageRounded(config.logo, corner, corner + ImVec2(side, side), {0, 0}, {1, 1},
                              IM_COL32_WHITE, 10 * s);
        at.x += side + 20 * s;
    }
    write(config.fonts.bold, size, at + ImVec2(2 * s, 3 * s), config.title_shadow, config.title);
    write(config.fonts.bold, size, at, IM_COL32_WHITE, config.title);
    write(config.fonts.semibold, 16 * s, at + ImVec2(2 * s, 1.15f * size),
          ColorWithAlpha(config.subtitle_color.value_or(config.theme.accent), 1), config.subtitle);
}

void LauncherScreen::DrawPageName(int index, float width) {
    const float s = scale, height = 46 * s;
    const LauncherPage& shown = config.pages[(size_t)index];
    const UiTheme& theme = config.theme;
    const bool chosen = index == page;
    const ImVec2 at = ImGui::GetCursorScreenPos();
    if (ImGui::InvisibleButton("##page", {width, height})) SelectPage(index);
    ImDrawList* list = ImGui::GetWindowDrawList();
    if (chosen || ImGui::IsItemHovered())
        list->AddRectFilled(at, at + ImVec2(width, height),
                            ColorWithAlpha(chosen ? theme.accent : theme.control, 1), 8 * s);
    list->AddText(at + ImVec2(16 * s, (height - ImGui::GetFontSize()) / 2),
                  ColorWithAlpha(chosen ? theme.accent_text : theme.text, 1), shown.title.c_str());
    if (shown.attention && shown.attention())
        list->AddCircleFilled(at + ImVec2(width - 18 * s, height / 2), 4.5f * s,
                              ColorWithAlpha(chosen ? theme.accent_text : theme.warn, 1));
}

void LauncherScreen::DrawSidebar(ImVec2 size) {
    const float s = scale;
    ImGui::BeginChild("##sidebar", size, 0, ImGuiWindowFlags_NoScrollbar);
    ImGui::Dummy({0, 10 * s - ImGui::GetStyle().ItemSpacing.y});
    ImGui::PushFont(config.fonts.semibold, 0);
    for (int i = 0; i < (int)config.pages.size(); i++) {
        ImGui::SetCursorPosX(10 * s);
        ImGui::PushID(i);
        DrawPageName(i, size.x - 20 * s);
        ImGui::PopID();
        ImGui::Dummy({0, 2 * s});
    }
    ImGui::PopFont();
    ImGui::EndChild();
}

void LauncherScreen::DrawPage(ImVec2 size) {
    const float s = scale;
    ImGui::BeginChild("##content", size, 0, ImGuiWindowFlags_NoScrollbar);
    if (!config.pages.empty()) {
        const LauncherPage& shown = config.pages[(size_t)page];
        ImGui::SetCursorPos({26 * s, 20.8f * s});
        ImGui::BeginGroup();
        ImGui::PushFont(config.fonts.semibold, 1.45f * config.fonts.size);
        ImGui::TextUnformatted(shown.title.c_str());
        ImGui::PopFont();
        if (!shown.subtitle.empty())
            ImGui::TextColored(config.theme.text_muted, "%s", shown.subtitle.c_str());
        ImGui::EndGroup();
        ImGui::SetCursorPos({26 * s, ImGui::GetCursorPosY() + 8 * s});
        ImGui::PushStyleColor(ImGuiCol_ChildBg, {0, 0, 0, 0});
        ImGui::BeginChild("##page_body", {size.x - 52 * s, size.y - ImGui::GetCursorPosY() - 15.6f * s});
        ImGui::PushID(page);
        ui.BeginPage();
        if (shown.draw) shown.draw(ui);
        ui.EndRows();
        ImGui::PopID();
        ImGui::Dummy({0, 8 * s});
        ImGui::EndChild();
        ImGui::PopStyleColor();
    }
    ImGui::EndChild();
}

void LauncherScreen::DrawFooter(ImVec2 from, ImVec2 size) {
    const float s = scale, letters = 0.84f * config.fonts.size * s, middle = from.y + size.y / 2;
    const ImU32 muted = ColorWithAlpha(config.theme.text_muted, 1);
    ImDrawList* list = ImGui::GetWindowDrawList();
    list->AddText(config.fonts.regular, letters, {from.x, middle - 20 * s}, muted,
                  config.footer_hint.c_str());
    const bool told = !status.empty() && ImGui::GetTime() < status_until;
    list->AddText(told ? config.fonts.semibold : config.fonts.regular, letters, {from.x, middle + 2 * s},
                  told ? ColorWithAlpha(config.theme.accent, 1) : muted,
                  told ? status.c_str() : config.footer_note.c_str());
    const ImVec2 button = {130 * s, 48 * s};
    ImGui::SetCursorScreenPos({from.x + size.x - 494 * s, middle - 24 * s});
    ImGui::PushStyleVar(ImGuiStyleVar_FrameRounding, 12 * s);
    if (ImGui::Button(config.quit_label.c_str(), button)) quit_requested = true;
    ImGui::SameLine(0, 12 * s);
    if (ImGui::Button("Save", button)) SaveSettings();
    ImGui::SameLine(0, 12 * s);
    ImGui::PopStyleVar();
    DrawPlayButton(Check().ok, {210 * s, 48 * s});
}

// It can be pressed when the game isn't ready, too: then the screen says why.
void LauncherScreen::DrawPlayButton(bool ready, ImVec2 size) {
    const float s = scale, radius = size.y / 2, letters = 22 * s;
    const UiTheme& theme = config.theme;
    const ImVec2 at = ImGui::GetCursorScreenPos(), end = at + size;
    if (ImGui::InvisibleButton("##play", size)) play_requested = true;
    const bool hovered = ImGui::IsItemHovered();
    ImDrawList* list = ImGui::GetWindowDrawList();
    if (ready) {
        const float pulse = (float)std::sin(ImGui::GetTime() * 3) * 0.5f + 0.5f, out = (4 * pulse + 3) * s;
        const ImVec2 glow = {3 * s, 3 * s}, ring = {out, out};
        list->AddRectFilled(at - glow, end + glow, ColorWithAlpha(theme.accent, hovered ? 0.35f : 0.18f),
                            radius + 3 * s);
        list->AddRect(at - ring, end + ring, ColorWithAlpha(theme.accent, (1 - pulse) * 0.45f), radius + out,
                      0, 2 * s);
    }
    const ImVec4& fill = ready     ? hovered ? theme.accent_hovered : theme.accent
                         : hovered ? theme.control_hovered
                                   : theme.control;
    list->AddRectFilled(at, end, ColorWithAlpha(fill, 1), radius);
    const ImU32 color = ColorWithAlpha(ready ? theme.accent_text : theme.text_muted, 1);
    const ImVec2 text = config.fonts.bold->CalcTextSizeA(letters, 1e6f, 0, "PLAY");
    const ImVec2 label = {at.x + (size.x - text.x - 23 * s) / 2, at.y + (size.y - text.y) / 2};
    list->AddText(config.fonts.bold, letters, label, color, "PLAY");
    const float x = label.x + text.x + 12 * s, y = at.y + size.y / 2;
    list->AddTriangleFilled({x, y - 6.6f * s}, {x + 11 * s, y}, {x, y + 6.6f * s}, color);
}

// By a question, a list that is open, a text or a row that waits for a key.
bool LauncherScreen::KeysAreTaken() const {
    return ui.IsCapturing() || ImGui::GetIO().WantTextInput ||
           ImGui::IsPopupOpen("", ImGuiPopupFlags_AnyPopupId | ImGuiPopupFlags_AnyPopupLevel);
}

void LauncherScreen::TakeShortcuts() {
    const ImGuiIO& io = ImGui::GetIO();
    const auto pressed = [](ImGuiKey key) { return ImGui::IsKeyPressed(key, false); };
    const int count = (int)config.pages.size();
    if (pressed(ImGuiKey_GamepadStart))
        play_requested = true;
    else if (pressed(ImGuiKey_GamepadFaceRight) && !ImGui::IsAnyItemActive())
        quit_requested = true;
    else if (pressed(ImGuiKey_GamepadL1) && count)
        SelectPage((page + count - 1) % count);
    else if (pressed(ImGuiKey_GamepadR1) && count)
        SelectPage((page + 1) % count);
    else if (pressed(ImGuiKey_Enter) || pressed(ImGuiKey_KeypadEnter))
        play_requested |= !io.NavVisible && !ImGui::IsAnyItemActive();
    else if (pressed(ImGuiKey_Escape))
        quit_requested = true;
    else if (io.KeyCtrl && pressed(ImGuiKey_S))
        SaveSettings();
}

} // namespace cvf
