// Backdrops cover the whole page several times over: they are drawn once and kept as one picture.
#include "dash/drawing.h"

#include <backends/imgui_impl_opengl3.h>

namespace cvf::hub::dash {

static void Render(const std::function<void()>& draw) {
    const DashFrame& f = Current();
    ImDrawList list(ImGui::GetDrawListSharedData());
    list._ResetForNewFrame();
    list.PushTexture(ImGui::GetIO().Fonts->TexRef);
    list.PushClipRect(f.origin, f.corner);
    {
        const DrawingInto into(&list);
        draw();
    }
    ImDrawData data;
    data.Valid = true;
    data.DisplayPos = f.origin;
    data.DisplaySize = f.size;
    data.FramebufferScale = ImGui::GetIO().DisplayFramebufferScale;
    data.OwnerViewport = ImGui::GetMainViewport();
    data.AddDrawList(&list);
    ImGui_ImplOpenGL3_RenderDrawData(&data);
}

void DrawBackdrop(Backdrop& backdrop, uint64_t key, float alpha, const std::function<void()>& draw) {
    const DashFrame& f = Current();
    const ImVec2 density = ImGui::GetIO().DisplayFramebufferScale;
    const int width = (int)(f.size.x * density.x), height = (int)(f.size.y * density.y);
    TextureRef& picture = backdrop.picture;
    if (!picture.texture || backdrop.key != key || picture.width != width || picture.height != height) {
        if (ImGui::GetFrameCount() < 2) return draw(); // the first picture comes sooner this way
        DestroyTexture(picture);
        picture = DrawIntoTexture(width, height, [&] { Render(draw); });
        backdrop.key = key;
    }
    f.draw_list->AddImage(picture.texture, f.origin, f.corner, {0, 1}, {1, 0}, White((int)(alpha * 255)));
}

void DrawGameBackdrop(Backdrop& backdrop, const TextureRef& hero, float alpha) {
    DrawBackdrop(backdrop, hero.texture, alpha, [&] {
        Current().draw_list->AddRectFilled(Current().origin, Current().corner, IM_COL32(8, 8, 10, 255));
        DrawPageImage(hero, 1, 0.72f);
        DrawBackdropShade();
    });
}

} // namespace cvf::hub::dash
