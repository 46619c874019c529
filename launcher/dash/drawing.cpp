#include "dash/drawing.h"

#include "dash/input.h"
#include "dash/overlays.h"

#include <algorithm>
#include <cmath>

namespace cvf::hub::dash {

static int Alpha(float fraction) { return (int)(std::clamp(fraction, 0.0f, 1.0f) * 255); }

ImU32 ColorWithAlpha(const ImVec4& color, float factor) {
    return ImGui::ColorConvertFloat4ToU32({color.x, color.y, color.z, color.w * factor});
}

// Whole pixels are sharp.
static float FontPixels(float size) { return std::max(1.0f, std::round(Px(size))); }

void DrawText(ImFont* font, ImU32 color, std::string_view text, ImVec2 position, float size, float wrap) {
    Current().draw_list->AddText(font, FontPixels(size), {std::round(position.x), std::round(position.y)},
                                 color, text.data(), text.data() + text.size(), std::max(Px(wrap), 0.0f));
}

ImVec2 TextSize(ImFont* font, std::string_view text, float size, float wrap) {
    return font->CalcTextSizeA(FontPixels(size), FLT_MAX, std::max(Px(wrap), 0.0f), text.data(),
                               text.data() + text.size());
}

void DrawTextRight(ImFont* font, ImU32 color, std::string_view text, float size, ImVec2 right_top) {
    DrawText(font, color, text, {right_top.x - TextSize(font, text, size).x, right_top.y}, size);
}

struct Crop {
    ImVec2 from = {0, 0}, to = {1, 1}; // of the picture
};

static float Aspect(const TextureRef& picture) { return (float)picture.width / (float)picture.height; }

static Crop CoverCrop(const TextureRef& picture, ImVec2 size, float anchor) {
    Crop crop;
    const float image = Aspect(picture), rect = size.x / size.y;
    if (image > rect) {
        crop.from.x = anchor * (1 - rect / image);
        crop.to.x = crop.from.x + rect / image;
    } else {
        crop.from.y = (1 - image / rect) / 2;
        crop.to.y = 1 - crop.from.y;
    }
    return crop;
}

void DrawImageCover(const TextureRef& picture, ImVec2 min, ImVec2 max, float alpha, float anchor,
                    float radius) {
    if (!picture.texture || alpha <= 0) return;
    const Crop crop = CoverCrop(picture, {max.x - min.x, max.y - min.y}, anchor);
    Current().draw_list->AddImageRounded(picture.texture, min, max, crop.from, crop.to, White(Alpha(alpha)),
                                         Px(radius));
}

void DrawPageImage(const TextureRef& picture, float alpha, float anchor) {
    DrawImageCover(picture, Current().origin, Current().corner, alpha, anchor, 0);
}

ImVec2 DrawImageInside(const TextureRef& picture, ImVec2 position, float width, float height) {
    const float drawn_height = std::min(Px(height), Px(width) / Aspect(picture));
    const ImVec2 size = {drawn_height * Aspect(picture), drawn_height};
    Current().draw_list->AddImage(picture.texture, position, {position.x + size.x, position.y + size.y});
    return size;
}

void DrawImageFill(const TextureRef& picture, ImVec2 min, ImVec2 max, float radius) {
    if (!picture.texture) return;
    DrawImageCover(picture, min, max, 1, 0.5f, radius);
    const ImVec2 size = {max.x - min.x, max.y - min.y};
    if (std::abs(Aspect(picture) / (size.x / size.y) - 1) < 0.15f) return;
    Current().draw_list->AddRectFilled(min, max, Black(158), Px(radius));
    const float width = std::min(size.x, size.y * Aspect(picture)), height = width / Aspect(picture);
    const ImVec2 top = {min.x + (size.x - width) / 2, min.y + (size.y - height) / 2};
    Current().draw_list->AddImage(picture.texture, top, {top.x + width, top.y + height});
}

// Darkens the side and the bottom, where text stands, and the top bar.
void DrawBackdropShade() {
    const DashFrame& f = Current();
    const auto band = [&](float left, float top, float right, float bottom, std::array<int, 4> corners) {
        f.draw_list->AddRectFilledMultiColor({f.origin.x + left * f.size.x, f.origin.y + top * f.size.y},
                                             {f.origin.x + right * f.size.x, f.origin.y + bottom * f.size.y},
                                             Black(corners[0]), Black(corners[1]), Black(corners[2]),
                                             Black(corners[3]));
    };
    band(0, 0, 0.38f, 1, {234, 140, 140, 234});
    band(0.38f, 0, 0.7f, 1, {140, 0, 0, 140});
    band(0, 0.4f, 1, 0.66f, {0, 0, 153, 153});
    band(0, 0.66f, 1, 1, {153, 153, 255, 255});
    band(0, 0, 1, Px(110) / f.size.y, {178, 178, 0, 0});
}

void DrawSettingsBackdrop(const TextureRef& picture) {
    const DashFrame& f = Current();
    f.draw_list->AddRectFilled(f.origin, f.corner, IM_COL32(10, 10, 12, 255));
    if (picture.texture) {
        const Crop crop = CoverCrop(picture, f.size, 0.5f);
        f.draw_list->AddImage(picture.texture, f.origin, f.corner, crop.from, crop.to,
                              IM_COL32(95, 95, 100, 255));
    }
    f.draw_list->AddRectFilledMultiColor(f.origin, f.corner, Black(89), Black(25), Black(63), Black(140));
}

struct FocusRing {
    ImVec2 min, max;
    int last_frame;
    ImVec2 target;
    double chosen_at;
};
static const int ring_count = 16;
static FocusRing rings[ring_count];
static int next_ring;

void StartFocusRings() { next_ring = 0; }

int SetFocusRings(int next) {
    std::swap(next, next_ring);
    return next;
}

static void Glide(float& value, float target, float step) {
    value = step < 1 ? value + (target - value) * step : target;
}

// It breathes a few times after it came to its place, and then stands, so that a page comes to rest.
static float Pulse(double since) {
    const double breath = 2;
    return since > 3 * breath ? 1 : 0.91f + 0.09f * (float)std::cos(since / breath * 2 * M_PI);
}

void DrawFocusRing(ImVec2 min, ImVec2 max, float radius) {
    FocusRing& ring = rings[next_ring++ % ring_count];
    const bool jumps = ring.last_frame < ImGui::GetFrameCount() - 1 || Now() - Current().switched_at < 0.05;
    if (jumps || ring.target.x != min.x || ring.target.y != min.y) ring.chosen_at = Now();
    ring.target = min;
    const float step = jumps ? 1 : std::min(ImGui::GetIO().DeltaTime * 20, 1.0f);
    Glide(ring.min.x, min.x, step);
    Glide(ring.min.y, min.y, step);
    Glide(ring.max.x, max.x, step);
    Glide(ring.max.y, max.y, step);
    ring.last_frame = ImGui::GetFrameCount();
    const float pulse = Pulse(Now() - ring.chosen_at);
    const auto outline = [&](float distance, float alpha) {
        const float d = Px(distance);
        Current().draw_list->AddRect({ring.min.x - d, ring.min.y - d}, {ring.max.x + d, ring.max.y + d},
                                     White(Alpha(alpha)), Px(radius + distance), 0, Px(3));
    };
    outline(7, 0.12f * pulse);
    outline(4, pulse);
}

void DrawHighlight(ImVec2 min, ImVec2 max, float alpha) {
    Current().draw_list->AddRectFilled(min, max, White(Alpha(alpha)), Px(10));
}

static bool IsVisible(ImVec2 min, ImVec2 max) {
    const ImVec2 from = Current().draw_list->GetClipRectMin(), to = Current().draw_list->GetClipRectMax();
    return min.x < to.x && min.y < to.y && max.x > from.x && max.y > from.y;
}

void DrawProgressBar(ImU32 color, ImVec2 min, ImVec2 max, float fraction) {
    if (!IsVisible(min, max)) return;
    const float width = max.x - min.x, radius = (max.y - min.y) / 2;
    ImDrawList* list = Current().draw_list;
    list->AddRectFilled(min, max, White(35), radius);
    float from = min.x, to = min.x + std::min(fraction, 1.0f) * width;
    if (fraction < 0) {
        KeepMoving(0.1);
        const float segment = 0.3f * width,
                    x = (width + segment) * (float)std::fmod(Now() * 0.6, 1) + min.x - segment;
        from = std::max(x, min.x);
        to = std::min(x + segment, max.x);
    }
    if (to > from) list->AddRectFilled({from, min.y}, {to, max.y}, color, radius);
}

void DrawChevron(ImVec2 center, float size, ImU32 color) {
    const float c = Px(size);
    const ImVec2 points[] = {{center.x - 0.4f * c, center.y - c},
                             {center.x + 0.4f * c, center.y},
                             {center.x - 0.4f * c, center.y + c}};
    Current().draw_list->AddPolyline(points, 3, color, 0, Px(1.8f));
}

float PillWidth(const std::string& label, bool play_icon) {
    return TextSize(Current().Emphasis(), label, 16).x / Current().scale + 52 + (play_icon ? 22.0f : 0.0f);
}

Rect PillButton(const std::string& label, bool primary, bool focused, bool play_icon, ImVec2 position,
                float height) {
    const DashFrame& f = Current();
    const Rect pill = {position, {position.x + Px(PillWidth(label, play_icon)), position.y + Px(height)}};
    const bool hovered = Hovered(pill.min, pill.max);
    const ImU32 fill = primary ? White(hovered ? 234 : 255) : White(hovered ? 51 : 33);
    const ImU32 ink = primary ? IM_COL32(17, 17, 20, 255) : white;
    f.draw_list->AddRectFilled(pill.min, pill.max, fill, Px(height) / 2);
    if (focused) DrawFocusRing(pill.min, pill.max, height / 2);
    float x = position.x + Px(26);
    const float middle = (pill.min.y + pill.max.y) / 2;
    if (play_icon) {
        f.draw_list->AddTriangleFilled({x, middle - Px(7)}, {x + Px(12), middle}, {x, middle + Px(7)}, ink);
        x += Px(22);
    }
    DrawText(f.Emphasis(), ink, label, {x, middle - TextSize(f.Emphasis(), label, 16).y / 2}, 16);
    return pill;
}

} // namespace cvf::hub::dash
