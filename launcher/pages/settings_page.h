// What every page of settings looks like: sections on the left, the rows of the chosen one beside them, and
// help for the selected row. The sections are built anew each frame.
#pragma once

#include "dash/rows.h"

#include <array>
#include <functional>
#include <string>
#include <vector>

namespace cvf::hub {

struct Section {
    const char* title;
    std::function<void(dash::Rows&)> draw;
};

struct PageState {
    int section = 0;
    bool in_rows = false;                  // else the list of sections has the focus
    std::array<dash::ListState, 12> lists; // by section
};

// True when the player leaves the page.
bool DrawSettingsPage(PageState& state, const std::vector<std::string>& crumbs,
                      const std::vector<Section>& sections, SettingsStore* store, const TextureRef& backdrop);

} // namespace cvf::hub
