#include "dash/fonts.h"

#include "work/files.h"
#include "work/game_folders.h"

#include <vector>

namespace cvf {

static const float design_size = 18; // letters are drawn anew for each size that is used

static ImFont* LoadFirstFont(const std::vector<std::string>& folders, const std::string& name, float size) {
    for (const std::string& folder : folders) {
        if (FileSize(folder + name) <= 0) continue;
        if (ImFont* font = ImGui::GetIO().Fonts->AddFontFromFileTTF((folder + name).c_str(), size))
            return font;
    }
    return nullptr;
}

UiFonts LoadSystemFonts(float size) {
    const std::vector<std::string> folders = {"/usr/share/fonts/truetype/dejavu/", "/usr/share/fonts/TTF/",
                                              "/usr/share/fonts/dejavu-sans-fonts/"};
    UiFonts fonts;
    fonts.size = size;
    fonts.regular = LoadFirstFont(folders, "DejaVuSans.ttf", size);
    fonts.bold = LoadFirstFont(folders, "DejaVuSans-Bold.ttf", size);
    if (!fonts.regular) fonts.regular = ImGui::GetIO().Fonts->AddFontDefault();
    if (!fonts.bold) fonts.bold = fonts.regular;
    fonts.semibold = fonts.bold;
    ImGui::GetIO().FontDefault = fonts.regular;
    return fonts;
}

std::array<ImFont*, 3> hub::LoadFonts() {
    const std::vector<std::string> folders = {LauncherDir() + "/../share/fonts/",
                                              "/usr/share/fonts/google-noto/",
                                              "/usr/share/fonts/truetype/noto/"};
    ImFont* regular = LoadFirstFont(folders, "NotoSans-Regular.ttf", design_size);
    if (!regular) {
        const UiFonts found = LoadSystemFonts(design_size);
        return {found.regular, found.semibold, found.bold};
    }
    ImGui::GetIO().FontDefault = regular;
    ImFont* bold = LoadFirstFont(folders, "NotoSans-Bold.ttf", design_size);
    return {regular, bold, bold}; // Bold stands in for a semibold face, which few systems have
}

} // namespace cvf
