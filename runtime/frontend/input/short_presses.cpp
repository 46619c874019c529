#include "frontend/input/short_presses.h"

#include <SDL3/SDL_events.h>
#include <SDL3/SDL_gamepad.h>

#include <algorithm>
#include <utility>
#include <vector>

constexpr u32 SHORTEST_PRESS = 2, QUICK_REPEAT = 3; // frames
constexpr i32 TRIGGER_PRESSED = 16384;

struct Press {
    SDL_JoystickID gamepad; // 0 = the keyboard
    i32 input; // SDL's number of the key or button; of a trigger, BUTTON_COUNT more than its axis
    u32 held = SHORTEST_PRESS;     // frames left in which it counts as held
    u32 remembered = QUICK_REPEAT; // frames left in which another press isn't made longer
};
static std::vector<Press> presses; // the last ones

static Press* find(SDL_JoystickID gamepad, i32 input) {
    const auto found = std::ranges::find_if(
        presses, [=](const Press& press) { return press.gamepad == gamepad && press.input == input; });
    return found == presses.end() ? nullptr : &*found;
}

static bool is_there(SDL_JoystickID gamepad, i32 input) {
    const Press* const press = find(gamepad, input);
    return press && press->held;
}

// A turbo button may press in every second frame: made longer, its presses would become a single one.
static void add(SDL_JoystickID gamepad, i32 input) {
    if (Press* const before = find(gamepad, input))
        before->remembered = QUICK_REPEAT;
    else
        presses.push_back({gamepad, input});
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
    if (event->type == SDL_EVENT_KEY_DOWN && !event->key.repeat) add(0, event->key.scancode);
    if (event->type == SDL_EVENT_GAMEPAD_BUTTON_DOWN) add(event->gbutton.which, event->gbutton.button);
    const SDL_GamepadAxisEvent& moved = event->gaxis;
    if (event->type == SDL_EVENT_GAMEPAD_AXIS_MOTION && moved.axis >= SDL_GAMEPAD_AXIS_LEFT_TRIGGER &&
        begins_press(moved))
        add(moved.which, SDL_GAMEPAD_BUTTON_COUNT + moved.axis);
    return true;
}

void watch_short_presses() { SDL_AddEventWatch(watch, nullptr); }

void short_presses_step() {
    for (Press& press : presses) press.held -= press.held > 0;
    std::erase_if(presses, [](Press& press) { return --press.remembered == 0; });
}

void forget_short_presses() { presses.clear(); }

void add_short_key_presses(bool* keys) {
    for (const Press& press : presses)
        if (!press.gamepad && press.held && press.input < SDL_SCANCODE_COUNT) keys[press.input] = true;
}

bool gamepad_button_pressed(SDL_Gamepad* gamepad, i32 button) {
    return SDL_GetGamepadButton(gamepad, (SDL_GamepadButton)button) ||
           is_there(SDL_GetGamepadID(gamepad), button);
}

bool gamepad_trigger_pressed_shortly(SDL_Gamepad* gamepad, i32 axis) {
    return is_there(SDL_GetGamepadID(gamepad), SDL_GAMEPAD_BUTTON_COUNT + axis);
}
