#include "frontend/input/short_presses.h"

#include <SDL3/SDL_events.h>
#include <SDL3/SDL_gamepad.h>

#include <algorithm>
#include <utility>
#include <vector>

constexpr u32 SHORTEST_PRESS = 3; // frames
constexpr i32 TRIGGER_PRESSED = 16384;

struct Press {
    SDL_JoystickID gamepad; // 0 = the keyboard
    i32 input; // SDL's number of the key or button; of a trigger, BUTTON_COUNT more than its axis
    u32 frames_left = SHORTEST_PRESS;
};
static std::vector<Press> presses; // the last ones

static bool is_there(SDL_JoystickID gamepad, i32 input) {
    return std::any_of(presses.begin(), presses.end(),
                       [=](const Press& press) { return press.gamepad == gamepad && press.input == input; });
}

// A trigger tells of every step on its way, and only the first one from above half is a press: those on the
// way back would hold it for longer than the player does.
static bool begins_press(const SDL_GamepadAxisEvent& moved) {
    static std::vector<std::pair<SDL_JoystickID, u8>> held;
    const std::pair trigger(moved.which, moved.axis);
    const bool before = std::erase(held, trigger) > 0, pressed = moved.value >= TRIGGER_PRESSED;
    if (pressed) held.push_back(trigger);
    return pressed && !before;
}

// SDL calls this for each event as it comes.
static bool watch(void*, SDL_Event* event) {
    if (event->type == SDL_EVENT_KEY_DOWN && !event->key.repeat) presses.push_back({0, event->key.scancode});
    if (event->type == SDL_EVENT_GAMEPAD_BUTTON_DOWN)
        presses.push_back({event->gbutton.which, event->gbutton.button});
    const SDL_GamepadAxisEvent& moved = event->gaxis;
    if (event->type == SDL_EVENT_GAMEPAD_AXIS_MOTION && moved.axis >= SDL_GAMEPAD_AXIS_LEFT_TRIGGER &&
        begins_press(moved))
        presses.push_back({moved.which, SDL_GAMEPAD_BUTTON_COUNT + moved.axis});
    return true;
}

void watch_short_presses() { SDL_AddEventWatch(watch, nullptr); }

void short_presses_step() {
    std::erase_if(presses, [](Press& press) { return --press.frames_left == 0; });
}

void forget_short_presses() { presses.clear(); }

void add_short_key_presses(bool* keys) {
    for (const Press& press : presses)
        if (!press.gamepad && press.input < SDL_SCANCODE_COUNT) keys[press.input] = true;
}

bool gamepad_button_pressed(SDL_Gamepad* gamepad, i32 button) {
    return SDL_GetGamepadButton(gamepad, (SDL_GamepadButton)button) ||
           is_there(SDL_GetGamepadID(gamepad), button);
}

bool gamepad_trigger_pressed_shortly(SDL_Gamepad* gamepad, i32 axis) {
    return is_there(SDL_GetGamepadID(gamepad), SDL_GAMEPAD_BUTTON_COUNT + axis);
}
