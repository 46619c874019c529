// What the player does, in eleven actions that keys and gamepads raise alike. One record an action and frame
// answers every question: was it pressed in this frame, is it held, and has it been seen released since the
// launcher has the player's attention. Only then it counts: who comes back from the game still holds the
// buttons that ended it.
#pragma once

#include <imgui.h>

#include <functional>

union SDL_Event;

namespace cvf::hub::dash {

enum class NavAction : int { up, down, left, right, a, b, x, y, lb, rb, start };
const int nav_action_count = 11;

struct ActionRecord {
    bool pressed = false; // in this frame, or once more while a direction is held
    bool held = false;
    bool seen_released = false;
};

// While a modal is open, the page gets no presses and no mouse.
bool Pressed(NavAction action);
void ConsumePress(NavAction action); // nothing drawn later in this frame sees it
const ActionRecord& Record(NavAction action);
bool MouseMoved();
bool Hovered(ImVec2 min, ImVec2 max); // pixels
bool Clicked(ImVec2 min, ImVec2 max); // with its sound
bool MouseClicked(); // anywhere, also while a modal is open; not again on what the first click has brought

bool GamepadMode(); // the player uses a gamepad, not keyboard and mouse

void InjectPress(NavAction action); // for the next frame, as if a key had been pressed

// To another window that has the focus: gamepads are read all the same, and nothing comes of them but that B
// calls `on_b`. Called with nothing, they are the launcher's again.
void LendGamepads(std::function<void()> on_b);

// The window loop's part.
void StartInput();                             // opens the gamepads
void StopInput();                              // closes them
bool HandleInputEvent(const SDL_Event& event); // whether the player did something
void AttentionCameBack();                      // what is held from now on is held from before
void UpdateInput();                            // once a frame, before the page

} // namespace cvf::hub::dash
