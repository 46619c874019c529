// What all pages are drawn with: text, pictures, shades, the focus ring and buttons. Sizes and radii are
// units, points are pixels.
#pragma once

#include "dash/frame.h"
#include "dash/textures.h"

#include <functional>
#include <string>
#include <string_view>

namespace cvf::hub::dash {

struct Rect {
    ImVec2 min, max;
};

const ImU32 white = IM_COL32_WHITE;
constexpr ImU32 White(int alpha) { return IM_COL32(255, 255, 255, alpha); }
constexpr ImU32 Black(int alpha) { return IM_COL32(0, 0, 0, alpha); }
const ImU32 failure_red = IM_COL32(255, 130, 120, 255); // of words on the page
ImU32 ColorWithAlpha(const ImVec4& color, float factor);

// A wrap width of 0 doesn't wrap.
void DrawText(ImFont* font, ImU32 color, std::string_view text, ImVec2 position, float size, float wrap = 0);
ImVec2 TextSize(ImFont* font, std::string_view text, float size, float wrap = 0); // pixels
void DrawTextRight(ImFont* font, ImU32 color, std::string_view text, float size, ImVec2 right_top);

// Pictures are cropped to cover what they are drawn on; the anchor, 0 left to 1 right, says what of a
// wide one stays.
void DrawImageCover(const TextureRef& picture, ImVec2 min, ImVec2 max, float alpha, float anchor,
                    float radius);
void DrawPageImage(const TextureRef& picture, float alpha, float anchor);
void DrawImageFill(const TextureRef& picture, ImVec2 min, ImVec2 max,
                   float radius); // another shape shows whole
ImVec2 DrawImageInside(const TextureRef& picture, ImVec2 position, float width,
                       float height); // its size in pixels

void DrawBackdropShade();
void DrawSettingsBackdrop(const TextureRef& picture);

// A backdrop fills the page and rarely changes: `draw` draws it once into a picture, which is drawn from then
// on. It is made anew when `key` or the page's size changes.
struct Backdrop {
    TextureRef picture = {};
    uint64_t key = 0;
};
void DrawBackdrop(Backdrop& backdrop, uint64_t key, float alpha, const std::function<void()>& draw);
void DrawGameBackdrop(Backdrop& backdrop, const TextureRef& hero,
                      float alpha); // a wide picture, shaded for text

// The ring glides from where it was in the last frame, so pages draw their rings in the same order.
void StartFocusRings(); // of a new frame
void DrawFocusRing(ImVec2 min, ImVec2 max, float radius);
void DrawHighlight(ImVec2 min, ImVec2 max, float alpha);
int SetFocusRings(int next); // the question's rings have places of their own; answers what was next before

void DrawProgressBar(ImU32 color, ImVec2 min, ImVec2 max, float fraction); // negative: amount unknown
void DrawChevron(ImVec2 center, float size, ImU32 color);                  // points to the right

Rect PillButton(const std::string& label, bool primary, bool focused, bool play_icon, ImVec2 position,
                float height);
float PillWidth(const std::string& label, bool play_icon); // units

} // namespace cvf::hub::dash
