// The achievement pop-up: a badge appears, a banner opens out of it with the name, and both go again.
#include "dash/drawing.h"
#include "dash/overlays.h"
#include "dash/sounds.h"

#include <algorithm>

namespace cvf::hub::dash {

static const double toast_time = 5.9;

static struct {
    TextureRef icon;
    std::string name;
    int points;
    double started_at = -1;
} toast;

void ShowAchievementToast(const TextureRef& icon, std::string name, int points, bool chime,
                          int volume_percent) {
    toast = {icon, std::move(name), points, Now()};
    KeepMoving(toast_time);
    if (chime) PlayUiSound(UiSound::Achievement, (float)std::clamp(volume_percent, 0, 100) / 100);
}

static float EaseInOut(float p) {
    p = std::clamp(p, 0.0f, 1.0f);
    return p < 0.5f ? 4 * p * p * p : 1 - (2 - 2 * p) * (2 - 2 * p) * (2 - 2 * p) / 2;
}

// Past its full size and back.
static float PopOut(float u) { return 1 + 2.70158f * u * u * u + 1.70158f * u * u; }

static float BadgeSize(float time) {
    return time < 0.3f ? PopOut(time / 0.3f - 1) : 1 - EaseInOut((time - 5.65f) * 4);
}

static float BannerWidth(float time) {
    return time < 5.3f ? EaseInOut((time - 0.3f) / 0.4f) : 1 - EaseInOut((time - 5.3f) / 0.35f);
}

static void DrawBanner(ImVec2 min, float width, float open) {
    const DashFrame& f = Current();
    const float height = Px(70), radius = height / 2;
    const ImVec2 max = {min.x + width, min.y + height};
    ImDrawList* list = f.draw_list;
    list->AddRectFilled({min.x + Px(3), min.y + Px(5)}, {max.x + Px(3), max.y + Px(5)}, Black(89), radius);
    list->AddRectFilled(min, max, IM_COL32(30, 30, 34, 245), radius);
    list->AddRectFilled({min.x + Px(2), min.y + Px(2)}, {max.x - Px(2), min.y + radius}, White(15),
                        radius - Px(2), ImDrawFlags_RoundCornersTop);
    list->AddRect(min, max, White(40), radius, 0, Px(1.2f));
    const int alpha = (int)(std::clamp((open - 0.6f) / 0.4f, 0.0f, 1.0f) * 255);
    if (alpha == 0) return;
    list->PushClipRect(min, {max.x - Px(14), max.y}, true);
    const float x = min.x + height + Px(18);
    const std::string name = toast.points ? std::to_string(toast.points) + "G   " + toast.name : toast.name;
    DrawText(f.Body(), IM_COL32(200, 205, 210, alpha), "Achievement unlocked", {x, min.y + Px(12)}, 16);
    DrawText(f.Emphasis(), White(alpha), name, {x, min.y + Px(33)}, 20);
    list->PopClipRect();
}

static void DrawBadge(ImVec2 center, float size) {
    ImDrawList* list = Current().draw_list;
    const float radius = size * Px(39);
    list->AddCircleFilled(center, radius + Px(2), Black(79));
    list->AddCircleFilled(center, radius, IM_COL32(124, 194, 66, 255));
    list->AddCircleFilled(center, 0.86f * radius, IM_COL32(18, 22, 18, 255));
    const float r = 0.8f * radius;
    if (toast.icon.texture)
        list->AddImageRounded(toast.icon.texture, {center.x - r, center.y - r}, {center.x + r, center.y + r},
                              {0, 0}, {1, 1}, white, r);
    list->AddCircle(center, radius, IM_COL32(190, 240, 140, 180), 48, Px(1.5f));
}

void DrawAchievementToast() {
    const float time = (float)(Now() - toast.started_at);
    if (toast.started_at < 0 || time > (float)toast_time) return;
    const DashFrame& f = Current();
    const float badge = Px(70), open = BannerWidth(time), shown = BadgeSize(time);
    const std::string name = toast.points ? std::to_string(toast.points) + "G   " + toast.name : toast.name;
    const float text =
        std::max(TextSize(f.Body(), "Achievement unlocked", 16).x, TextSize(f.Emphasis(), name, 20).x);
    const float width = badge + Px(56) + text;
    const ImGuiViewport& view = *ImGui::GetMainViewport();
    const ImVec2 min = {view.Pos.x + (view.Size.x - width) / 2, view.Pos.y + 0.86f * view.Size.y - badge / 2};
    if (open > 0) DrawBanner(min, (width - badge) * open + badge, open);
    if (shown > 0) DrawBadge({min.x + badge / 2, min.y + badge / 2}, shown);
}

} // namespace cvf::hub::dash
