#include "other_launchers/game_screen/theme.h"

namespace cvf {

UiTheme NavyLimeTheme() {
    return {
        .window_bg = {0.027f, 0.039f, 0.086f, 1},
        .panel = {0.055f, 0.082f, 0.165f, 1},
        .control = {0.09f, 0.129f, 0.247f, 1},
        .control_hovered = {0.125f, 0.176f, 0.325f, 1},
        .control_active = {0.153f, 0.212f, 0.384f, 1},
        .popup_bg = {0.075f, 0.11f, 0.212f, 0.99f},
        .accent = {0.545f, 0.835f, 0.314f, 1},
        .accent_hovered = {0.651f, 0.91f, 0.416f, 1},
        .accent_text = {0.035f, 0.09f, 0.031f, 1},
        .text = {0.95f, 0.97f, 1, 1},
        .text_muted = {0.58f, 0.659f, 0.8f, 1},
        .good_bg = {0.118f, 0.42f, 0.239f, 1},
        .warn_bg = {0.49f, 0.318f, 0.09f, 1},
        .good = {0.55f, 0.95f, 0.7f, 1},
        .warn = {1, 0.7f, 0.3f, 1},
    };
}

UiTheme BlueGoldTheme() {
    return {
        .window_bg = {0.035f, 0.1f, 0.2f, 1},
        .panel = {0.07f, 0.17f, 0.32f, 1},
        .control = {0.12f, 0.27f, 0.49f, 1},
        .control_hovered = {0.18f, 0.37f, 0.64f, 1},
        .control_active = {0.22f, 0.43f, 0.72f, 1},
        .popup_bg = {0.08f, 0.19f, 0.36f, 0.98f},
        .accent = {1, 0.79f, 0.24f, 1},
        .accent_hovered = {1, 0.62f, 0.2f, 1},
        .accent_text = {0.08f, 0.12f, 0.22f, 1},
        .text = {1, 1, 1, 1},
        .text_muted = {0.66f, 0.76f, 0.91f, 1},
        .good_bg = {0.11f, 0.431f, 0.282f, 1},
        .warn_bg = {0.588f, 0.322f, 0.078f, 1},
        .good = {0.47f, 0.9f, 0.63f, 1},
        .warn = {1, 0.78f, 0.35f, 1},
    };
}

UiTheme CharcoalRedTheme() {
    return {
        .window_bg = {0.055f, 0.047f, 0.051f, 1},
        .panel = {0.098f, 0.082f, 0.086f, 1},
        .control = {0.157f, 0.129f, 0.133f, 1},
        .control_hovered = {0.212f, 0.173f, 0.176f, 1},
        .control_active = {0.255f, 0.204f, 0.208f, 1},
        .popup_bg = {0.12f, 0.1f, 0.104f, 0.99f},
        .accent = {0.91f, 0.3f, 0.24f, 1},
        .accent_hovered = {0.97f, 0.42f, 0.34f, 1},
        .accent_text = {1, 1, 1, 1},
        .text = {0.97f, 0.95f, 0.94f, 1},
        .text_muted = {0.7f, 0.63f, 0.62f, 1},
        .good_bg = {0.118f, 0.4f, 0.239f, 1},
        .warn_bg = {0.52f, 0.3f, 0.08f, 1},
        .good = {0.55f, 0.95f, 0.7f, 1},
        .warn = {1, 0.7f, 0.3f, 1},
    };
}

static ImVec4 Mix(const ImVec4& from, const ImVec4& to, float share) {
    const auto mix = [=](float a, float b) { return a + (b - a) * share; };
    return {mix(from.x, to.x), mix(from.y, to.y), mix(from.z, to.z), mix(from.w, to.w)};
}

UiTheme AccentTheme(const UiTheme& base, const ImVec4& accent) {
    const ImVec4 black = {0, 0, 0, 1}, white = {1, 1, 1, 1};
    const float luminance = 0.2126f * accent.x + 0.7152f * accent.y + 0.0722f * accent.z;
    UiTheme theme = base;
    theme.accent = accent;
    theme.accent_hovered = Mix(accent, white, 0.18f);
    theme.accent_text = luminance > 0.45f ? Mix(accent, black, 0.88f) : white;
    return theme;
}

static void SetSizes(ImGuiStyle& style, float s) {
    style.WindowPadding = {14 * s, 12 * s};
    style.WindowRounding = style.WindowBorderSize = 0;
    style.ChildBorderSize = style.PopupBorderSize = style.FrameBorderSize = 0;
    style.ChildRounding = 12 * s;
    style.PopupRounding = style.ScrollbarRounding = 8 * s;
    style.FrameRounding = style.GrabRounding = style.TabRounding = 7 * s;
    style.FramePadding = {12 * s, 8 * s};
    style.ItemSpacing = {10 * s, 10 * s};
    style.ItemInnerSpacing = {8 * s, 6 * s};
    style.CellPadding = {0, 12 * s};
    style.ScrollbarSize = 10 * s;
    style.GrabMinSize = 14 * s;
    style.SelectableTextAlign = {0, 0.5f};
}

static void SetColors(ImGuiStyle& style, const UiTheme& theme) {
    const struct {
        const ImVec4& color;
        std::initializer_list<ImGuiCol> slots;
    } colors[] = {
        {theme.text, {ImGuiCol_Text}},
        {theme.text_muted, {ImGuiCol_TextDisabled}},
        {theme.window_bg, {ImGuiCol_WindowBg}},
        {theme.panel, {ImGuiCol_ChildBg}},
        {theme.popup_bg, {ImGuiCol_PopupBg}},
        {theme.control, {ImGuiCol_FrameBg, ImGuiCol_Button, ImGuiCol_Header}},
        {theme.control_hovered,
         {ImGuiCol_FrameBgHovered, ImGuiCol_ButtonHovered, ImGuiCol_HeaderHovered, ImGuiCol_ScrollbarGrab}},
        {theme.control_active,
         {ImGuiCol_FrameBgActive, ImGuiCol_ButtonActive, ImGuiCol_HeaderActive, ImGuiCol_ScrollbarGrabHovered,
          ImGuiCol_ScrollbarGrabActive}},
        {theme.accent, {ImGuiCol_CheckMark, ImGuiCol_SliderGrab, ImGuiCol_PlotHistogram, ImGuiCol_NavCursor}},
        {theme.accent_hovered, {ImGuiCol_SliderGrabActive, ImGuiCol_PlotHistogramHovered}},
        {{theme.accent.x, theme.accent.y, theme.accent.z, 0.35f}, {ImGuiCol_TextSelectedBg}},
        {{0, 0, 0, 0}, {ImGuiCol_ScrollbarBg, ImGuiCol_TableRowBg, ImGuiCol_TableRowBgAlt}},
        {{1, 1, 1, 0.07f}, {ImGuiCol_Separator}},
        {{1, 1, 1, 0.08f}, {ImGuiCol_TableBorderStrong}},
        {{1, 1, 1, 0.06f}, {ImGuiCol_TableBorderLight}},
        {{0, 0, 0, 0.6f}, {ImGuiCol_ModalWindowDimBg}},
    };
    for (const auto& [color, slots] : colors)
        for (const ImGuiCol slot : slots) style.Colors[slot] = color;
}

ThemedFrame::ThemedFrame(const UiTheme& theme, UiFonts& fonts) : before(ImGui::GetStyle()) {
    if (!fonts.regular) fonts.regular = ImGui::GetFont();
    if (!fonts.bold) fonts.bold = fonts.semibold ? fonts.semibold : fonts.regular;
    if (!fonts.semibold) fonts.semibold = fonts.bold;
    ImGui::PushFont(fonts.regular, fonts.size);
    scale = ImGui::GetFontSize() / fonts.size;
    SetSizes(ImGui::GetStyle(), scale);
    SetColors(ImGui::GetStyle(), theme);
}

ThemedFrame::~ThemedFrame() {
    ImGui::PopFont();
    ImGui::GetStyle() = before;
}

} // namespace cvf
