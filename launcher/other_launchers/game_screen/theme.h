// How a launcher's screen for a single game looks: fifteen colours and the letters, brought into Dear ImGui's
// style for as long as a frame of it is drawn.
#pragma once

#include "dash/fonts.h"

#include <imgui.h>

namespace cvf {

inline ImVec2 operator+(ImVec2 a, ImVec2 b) { return {a.x + b.x, a.y + b.y}; }
inline ImVec2 operator-(ImVec2 a, ImVec2 b) { return {a.x - b.x, a.y - b.y}; }

struct UiTheme {
    ImVec4 window_bg, panel, control, control_hovered, control_active, popup_bg;
    ImVec4 accent, accent_hovered, accent_text; // of what is chosen, and of PLAY
    ImVec4 text, text_muted;
    ImVec4 good_bg, warn_bg, good, warn; // of messages and their icons
};

UiTheme NavyLimeTheme();
UiTheme BlueGoldTheme();
UiTheme CharcoalRedTheme();
UiTheme AccentTheme(const UiTheme& base, const ImVec4& accent); // text on it stays readable

// From its making to its end, ImGui draws with this theme and these fonts. Missing fonts are filled in.
class ThemedFrame {
  public:
    ThemedFrame(const UiTheme& theme, UiFonts& fonts);
    ~ThemedFrame();
    ThemedFrame(const ThemedFrame&) = delete;

    float scale; // pixels a design unit

  private:
    ImGuiStyle before;
};

} // namespace cvf
