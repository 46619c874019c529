// The launcher's letters: Noto Sans from its own package or the system, else DejaVu Sans, else
// ImGui's built-in font.
#pragma once

#include <imgui.h>

#include <array>
#include <string>

namespace cvf {

struct UiFonts {
    ImFont* regular = nullptr;
    ImFont* semibold = nullptr;
    ImFont* bold = nullptr;
    float size = 18;
};

UiFonts LoadSystemFonts(float size); // DejaVu Sans; its regular face becomes ImGui's default

namespace hub {
std::array<ImFont*, 3> LoadFonts(); // what the pages take: body, emphasis, heavy
}

} // namespace cvf
