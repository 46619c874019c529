// The launcher's pages are drawn anew each frame, in units of a screen of 1280 x 720, into one window that
// covers all. A frame is BeginFrame, the page, EndFrame, which puts messages and questions on top.
#pragma once

#include <imgui.h>

#include <array>

namespace cvf::hub::dash {

struct DashFrame {
    ImVec2 origin = {}; // pixels; a page that was just opened slides into place
    ImVec2 size = {};
    ImVec2 corner = {};
    float scale = 1; // pixels a unit
    ImDrawList* draw_list = nullptr;
    std::array<ImFont*, 3> fonts = {}; // body, emphasis, heavy
    double switched_at = 0;

    ImFont* Body() const { return fonts[0]; }
    ImFont* Emphasis() const { return fonts[1]; }
    ImFont* Heavy() const { return fonts[2]; }
    ImVec2 At(float x, float y) const { return {origin.x + x * scale, origin.y + y * scale}; }
};

const DashFrame& Current();
inline float Px(float units) { return units * Current().scale; }

void BeginFrame(const std::array<ImFont*, 3>& fonts); // a missing font is the one before it
void EndFrame();
void RestartSlideIn(); // another page comes

// Counts the pages and questions that come and go: what is under the mouse may be another thing now.
int Views();
void CountView();

// Seconds of drawing: time in which nothing was drawn doesn't pass.
double Now();
float Passed(double start, double duration); // 0 to 1
float EaseOutCubic(double start, double duration);

// Frames at the display's own rate for so long, because something moves.
void KeepMoving(double seconds);
bool IsMoving();

// Draws into another list for a while.
struct DrawingInto {
    explicit DrawingInto(ImDrawList* list);
    ~DrawingInto();
    DrawingInto(const DrawingInto&) = delete;

  private:
    ImDrawList* before;
};

} // namespace cvf::hub::dash
