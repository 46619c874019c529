// The bars of every page: above, where the player is and what time it is; below, what the buttons do here.
#pragma once

#include "dash/input.h"

#include <string>
#include <vector>

namespace cvf::hub::dash {

bool TopBar(const std::vector<std::string>& crumbs, bool settings_gear); // true when the gear was clicked
std::string ClockText();

// A shoulder button without a label stands as a pair with the hint after it. Clicking a hint
// presses its button.
struct Hint {
    NavAction action;
    std::string label;
};
void HintBar(const std::vector<Hint>& hints);

float GlyphWidth(NavAction action, float size);
void DrawGlyph(NavAction action, ImVec2 position, float size); // a key, or the gamepad's button

} // namespace cvf::hub::dash
