// A gamepad that the test holds in its hands, and the keyboard beside it.
#pragma once

#include "base/types.h"

#include <SDL3/SDL.h>
#include <gtest/gtest.h>

struct VirtualPad {
    SDL_JoystickID id = 0;
    SDL_Joystick* joystick = nullptr;
    u16 low = 0, high = 0; // the motors
    int rumbles = 0;

    explicit VirtualPad(u16 model) {
        SDL_VirtualJoystickDesc pad;
        SDL_INIT_INTERFACE(&pad);
        pad.type = SDL_JOYSTICK_TYPE_GAMEPAD;
        pad.naxes = SDL_GAMEPAD_AXIS_COUNT;
        pad.nbuttons = SDL_GAMEPAD_BUTTON_COUNT;
        pad.vendor_id = 1; // without one all models look alike
        pad.product_id = model;
        pad.name = "Test gamepad";
        pad.userdata = this;
        pad.Rumble = [](void* self, Uint16 low, Uint16 high) {
            VirtualPad& it = *(VirtualPad*)self;
            it.low = low, it.high = high, it.rumbles++;
            return true;
        };
        id = SDL_AttachVirtualJoystick(&pad);
        joystick = SDL_OpenJoystick(id);
        EXPECT_NE(joystick, nullptr) << SDL_GetError();
    }
    ~VirtualPad() { unplug(); }
    VirtualPad(const VirtualPad&) = delete;

    void unplug() {
        if (!joystick) return;
        SDL_CloseJoystick(joystick);
        SDL_DetachVirtualJoystick(id);
        joystick = nullptr;
        SDL_UpdateJoysticks();
    }
    void press(SDL_GamepadButton button, bool down = true) {
        SDL_SetJoystickVirtualButton(joystick, button, down);
        SDL_UpdateJoysticks();
    }
    void move(SDL_GamepadAxis axis, i16 value) {
        SDL_SetJoystickVirtualAxis(joystick, axis, value);
        SDL_UpdateJoysticks();
    }
};

// SDL's own table of held keys.
inline void hold_key(SDL_Scancode key, bool down = true) {
    const_cast<bool*>(SDL_GetKeyboardState(nullptr))[key] = down;
}
