// A list of rows in a rectangle, built anew each frame by one call a row. It moves the selection, scrolls,
// and lets the selected row use what the player presses. Its end finishes the list.
#pragma once

#include "dash/drawing.h"
#include "settings/settings_store.h"

#include <string>
#include <vector>

namespace cvf::hub::dash {

// Kept by the page from frame to frame. Pixels.
struct ListState {
    int selected = 0; // of the rows that can be selected
    float scroll = 0;
    int count = 0;
    float content_height = 0;
    float highlight_y = -1; // from the top of the content; negative: not placed yet
};

struct ChoiceItem {
    std::string value; // as it is stored
    std::string label;
};

struct AchievementEntry {
    std::string name, description, locked_description;
    int points = 0;
    bool unlocked = false;
};

void SaveSettings(SettingsStore& store); // tells the player when that fails

class Rows {
  public:
    // An active list has the player's presses. The store, which may be missing, is for the rows of settings.
    Rows(ListState& state, bool active, SettingsStore* store, ImVec2 min, ImVec2 max);
    ~Rows();
    Rows(const Rows&) = delete;

    void Header(const std::string& text);
    void Note(const std::string& text, bool dim);
    void Failure(const std::string& text);
    void Info(const std::string& label, const std::string& value);
    void Progress(const std::string& label, float fraction); // negative: amount unknown

    // These can be selected; true when they were activated.
    bool Link(const std::string& label, const std::string& help, const std::string& value);
    bool KeyRow(const std::string& label, const std::string& key_name);
    void Achievement(const TextureRef& icon, const AchievementEntry& entry);

    // True when the player changed the value. The setting forms store and save it. X brings the default back.
    bool Toggle(const std::string& label, const std::string& help, bool* value, bool fallback);
    bool ToggleSetting(const std::string& label, const std::string& help, std::string_view key,
                       bool fallback);
    bool Choice(const std::string& label, const std::string& help, int* index,
                const std::vector<std::string>& labels, int fallback);
    bool ChoiceSetting(const std::string& label, const std::string& help, std::string_view key,
                       const std::string& fallback, const std::vector<ChoiceItem>& items);
    bool SliderFloatSetting(const std::string& label, const std::string& help, std::string_view key,
                            const char* format, float fallback, float minimum, float maximum, float step);
    bool SliderIntSetting(const std::string& label, const std::string& help, std::string_view key,
                          int fallback, int minimum, int maximum, int step, const char* format);

    ListState& state;
    // For the page, after the last row.
    std::string selected_label, selected_help;
    bool mouse_selected = false; // the mouse chose a row
    bool left_pending = false;   // left was pressed, and no row had a use for it

  private:
    bool Row(const std::string& label, const std::string& help,
             float height); // true: the presses are for this row
    void Paragraph(const std::string& text, ImU32 color);
    void DrawSelection();
    void TakeMouse(int index);
    void Finish(float height) { cursor_y += height; }
    void KeepSelectionInView(float view);
    void DrawScrollBar(float view);
    float Middle() const { return row_top + row_height / 2; }
    float Right(float units) const { return max.x - units * scale; }
    float Slider(const std::string& label, const std::string& help, float value, float fallback,
                 float minimum, float maximum, float step);
    void SliderValue(const std::string& text, float fraction);
    bool Store(bool changed);

    SettingsStore* store;
    ImVec2 min, max;
    float scale;
    bool active;
    float cursor_y, row_top = 0, row_height = 0;
    int row_index = 0;
    bool row_selected = false, row_clicked = false, at_end = false, wanted_in_view = false;
    bool press_up = false, press_down = false, press_left = false, press_right = false, press_a = false,
         press_x = false;
    float selected_top = -1, selected_bottom = -1; // from the top of the content
};

} // namespace cvf::hub::dash
