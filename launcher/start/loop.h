// The frame loop. It draws as often as there is something to see: at the display's rate while something
// moves, less often at rest, hardly ever behind a game, and not at all while the window is minimised.
#pragma once

#include "dash/input.h"

#include <string>
#include <vector>

struct SDL_Window;

namespace cvf::hub {

// What the window shows. Both answer false to end the launcher.
class Screen {
  public:
    virtual ~Screen() = default;
    virtual bool Frame() = 0;                     // between ImGui's NewFrame and Render
    virtual bool Poll() = 0;                      // in place of a frame while nothing is drawn
    virtual bool IsAway() const { return false; } // a game runs: who looks at it leaves it pads and sound
    virtual void DropFile(const std::string&) {}
    virtual bool Close() { return true; } // the player closes the window; false: he is asked first
};

struct ScreenshotChoice {
    std::string path; // empty: a launcher for the player
    int frames = 45;
    std::vector<dash::NavAction> presses;
};

void StartDrawing(SDL_Window* window); // ImGui, before the screen is made
void StopDrawing();
int RunLoop(SDL_Window* window, Screen& screen,
            const ScreenshotChoice& screenshot); // the program's exit status

} // namespace cvf::hub
