// A list of rows that is drawn without a window, a frame at a time.
#pragma once

#include "dash/input.h"
#include "dash/rows.h"
#include "support/ui_context.h"

#include <functional>

struct DrawnList {
    const UiContext context;
    cvf::hub::dash::ListState state;
    bool left_pending = false;
    std::string selected_label;

    // One frame with one press, or none; the list is 400 pixels high.
    void Frame(cvf::SettingsStore& store, const std::function<void(cvf::hub::dash::Rows&)>& add_rows,
               int press = -1) {
        using namespace cvf::hub::dash;
        if (press >= 0) InjectPress((NavAction)press);
        ImGui::GetIO().DeltaTime = 0.016f;
        ImGui::NewFrame();
        BeginFrame({});
        {
            Rows rows(state, true, &store, {100, 100}, {700, 500});
            add_rows(rows);
            left_pending = rows.left_pending;
            selected_label = rows.selected_label;
        }
        EndFrame();
        ImGui::EndFrame();
    }
};
