// A launcher's screen for a single game: a header, pages beside each other in a sidebar, and a footer
// with PLAY. Whoever shows it calls Frame once for each frame of ImGui's, and starts the game or ends
// when that says so.
#pragma once

#include "other_launchers/game_screen/ui.h"

#include <functional>
#include <optional>
#include <string>
#include <vector>

namespace cvf {

struct HeaderPaint {
    ImDrawList* draw_list;
    ImVec2 min, max; // pixels
    float time;      // seconds
    float scale;     // pixels a design unit
    const UiTheme* theme;
};

struct LauncherPage {
    std::string title, subtitle;
    std::function<void(Ui&)> draw;
    std::function<bool()> attention = {}; // puts a dot beside the page's name
};

struct PlayCheck {
    bool ok = true;
    std::string message; // why not
    int page = -1;       // where that can be mended
};

struct PromptButton {
    std::string label;
    bool accent = false;
    bool plays = false; // goes on to the game
    std::function<void()> action = {};
};

// A question on the way to the game.
struct LauncherPrompt {
    std::string title;
    std::vector<std::string> lines;
    std::string note;
    std::vector<PromptButton> buttons;
};

struct LauncherScreenConfig {
    std::string title, subtitle;
    ImTextureID logo = 0;
    std::function<void(const HeaderPaint&)> paint_header; // in place of a plain one
    bool header_scrim = false;                            // darkens it below the title
    bool header_shade = false;                            // and towards the page
    std::optional<ImVec4> subtitle_color;                 // else the accent
    ImU32 title_shadow = IM_COL32(0, 0, 0, 160);
    UiTheme theme = NavyLimeTheme();
    UiFonts fonts;
    SettingsStore* store = nullptr; // not owned
    std::vector<LauncherPage> pages;
    int initial_page = 0;
    std::function<PlayCheck()> play_check; // asked every frame
    std::function<bool()> save_extra;      // with every save
    std::function<void()> on_reset;
    std::function<std::optional<LauncherPrompt>()> play_prompt;
    std::vector<std::string> tracked_keys; // for ChangedSinceStart
    std::string footer_hint, quit_label = "Quit", footer_note;
    bool save_on_play = true;
};

enum class ScreenResult { Stay, Play, Quit };

class LauncherScreen {
  public:
    explicit LauncherScreen(LauncherScreenConfig its_config);
    ~LauncherScreen();
    LauncherScreen(const LauncherScreen&) = delete;

    ScreenResult Frame();
    bool SaveSettings();
    void Quit() { quit_requested = true; } // at the next frame
    void SetStatus(const std::string& text, double seconds);
    void SelectPage(int index);                   // passes over one that isn't there
    int FindPage(const std::string& title) const; // -1: there is none
    bool ChangedSinceStart() const;
    void ShowPrompt(LauncherPrompt shown);

    LauncherScreenConfig config;
    int page = 0;

  private:
    void Draw(const ImGuiViewport& view);
    void DrawHeader(ImVec2 from, ImVec2 size);
    void DrawTitle(ImDrawList* list, ImVec2 from, float height);
    void DrawSidebar(ImVec2 size);
    void DrawPageName(int index, float width);
    void DrawPage(ImVec2 size);
    void DrawFooter(ImVec2 from, ImVec2 size);
    void DrawPlayButton(bool ready, ImVec2 size);
    void DrawPrompt();
    int DrawPromptButtons(); // the chosen one, else -1
    bool KeysAreTaken() const;
    void TakeShortcuts();
    void KeepKeysForCapture();
    PlayCheck Check() const { return config.play_check ? config.play_check() : PlayCheck(); }
    bool Play();
    std::vector<std::string> TrackedValues() const;

    Ui ui;
    float scale = 1;
    bool play_requested = false, quit_requested = false;
    std::string status;
    double status_until = 0;
    std::optional<int> navigation_before; // ImGui's, while a key is captured
    std::optional<LauncherPrompt> prompt;
    bool prompt_pending = false, skip_prompt = false;
    std::vector<std::string> values_at_start;
    int autoplay_frames = -1;
};

} // namespace cvf
