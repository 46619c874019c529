// Dear ImGui without a window; for as long as this stands, frames can be drawn.
#pragma once

#include <imgui.h>

struct UiContext {
    UiContext() {
        ImGui::CreateContext();
        ImGuiIO& io = ImGui::GetIO();
        io.DisplaySize = {1280, 720};
        io.IniFilename = nullptr;
        io.BackendFlags |= ImGuiBackendFlags_RendererHasTextures;
        io.Fonts->AddFontDefault();
    }
    ~UiContext() { ImGui::DestroyContext(); }
    UiContext(const UiContext&) = delete;
};
