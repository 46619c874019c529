#include "dash/frame.h"

#include "dash/drawing.h"
#include "dash/input.h"
#include "dash/overlays.h"

#include <algorithm>
#include <cmath>

namespace cvf::hub::dash {

static const ImGuiWindowFlags window_flags =
    ImGuiWindowFlags_NoDecoration | ImGuiWindowFlags_NoMove | ImGuiWindowFlags_NoScrollWithMouse |
    ImGuiWindowFlags_NoBackground | ImGuiWindowFlags_NoSavedSettings |
    ImGuiWindowFlags_NoBringToFrontOnFocus | ImGuiWindowFlags_NoNav;
static const double slide_time = 0.28, veil_time = 0.22;
static const double longest_step = 0.1;

static DashFrame frame;
static double now, moving_until;
static int views;

const DashFrame& Current() { return frame; }
double Now() { return now; }

float Passed(double start, double duration) { return (float)std::clamp((now - start) / duration, 0.0, 1.0); }

float EaseOutCubic(double start, double duration) {
    const float left = 1 - Passed(start, duration);
    return 1 - left * left * left;
}

void KeepMoving(double seconds) { moving_until = std::max(moving_until, now + seconds); }
bool IsMoving() { return now < moving_until; }

int Views() { return views; }
void CountView() { views++; }

void RestartSlideIn() {
    CountView();
    frame.switched_at = now;
    KeepMoving(slide_time);
}

static void PlaceFrame(const ImGuiViewport& viewport) {
    frame.size = viewport.Size;
    frame.scale = std::min(viewport.Size.x / 1280, viewport.Size.y / 720);
    const float offset = std::round((1 - EaseOutCubic(frame.switched_at, slide_time)) * 36 * frame.scale);
    frame.origin = {viewport.Pos.x + offset, viewport.Pos.y};
    frame.corner = {frame.origin.x + frame.size.x, frame.origin.y + frame.size.y};
}

void BeginFrame(const std::array<ImFont*, 3>& fonts) {
    now += std::min((double)ImGui::GetIO().DeltaTime, longest_step);
    const ImGuiViewport& viewport = *ImGui::GetMainViewport();
    ImGui::SetNextWindowPos(viewport.Pos);
    ImGui::SetNextWindowSize(viewport.Size);
    ImGui::PushStyleVar(ImGuiStyleVar_WindowPadding, ImVec2(0, 0));
    ImGui::PushStyleVar(ImGuiStyleVar_WindowBorderSize, 0.0f);
    ImGui::Begin("##dash", nullptr, window_flags);
    ImGui::PopStyleVar(2);
    PlaceFrame(viewport);
    frame.draw_list = ImGui::GetWindowDrawList();
    frame.fonts[0] = fonts[0] ? fonts[0] : ImGui::GetFont();
    for (size_t i = 1; i < fonts.size(); i++) frame.fonts[i] = fonts[i] ? fonts[i] : frame.fonts[i - 1];
    StartFocusRings();
    UpdateInput();
}

void EndFrame() {
    const float left = 1 - EaseOutCubic(frame.switched_at, veil_time);
    const ImGuiViewport& viewport = *ImGui::GetMainViewport();
    if (left > 0)
        frame.draw_list->AddRectFilled(viewport.Pos,
                                       {viewport.Pos.x + viewport.Size.x, viewport.Pos.y + viewport.Size.y},
                                       IM_COL32(0, 0, 0, (int)(left * 255)));
    DrawOverlays();
    ImGui::End();
}

DrawingInto::DrawingInto(ImDrawList* list) : before(frame.draw_list) { frame.draw_list = list; }
DrawingInto::~DrawingInto() { frame.draw_list = before; }

} // namespace cvf::hub::dash
