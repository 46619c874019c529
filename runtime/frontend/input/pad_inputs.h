// The 24 inputs of a pad by the names that input.ini and keybinds.ini use, with the keys that drive them at
// first.
#pragma once

#include "base/types.h"

#include <SDL3/SDL_scancode.h>

enum { PAD_INPUTS = 24, FIRST_LEFT_STICK = 16, FIRST_RIGHT_STICK = 20 };

inline constexpr struct {
    const char* name;
    u16 pad_bits;     // of the pad's button word; the sticks have none
    u16 digital_bits; // what a stick presses on a pad without sticks
    int key;
} pad_inputs[PAD_INPUTS] = {
    {"up", 0x0010, 0, SDL_SCANCODE_UP},
    {"down", 0x0040, 0, SDL_SCANCODE_DOWN},
    {"left", 0x0080, 0, SDL_SCANCODE_LEFT},
    {"right", 0x0020, 0, SDL_SCANCODE_RIGHT},
    {"cross", 0x4000, 0, SDL_SCANCODE_X},
    {"circle", 0x2000, 0, SDL_SCANCODE_S},
    {"square", 0x8000, 0, SDL_SCANCODE_Z},
    {"triangle", 0x1000, 0, SDL_SCANCODE_A},
    {"l1", 0x0400, 0, SDL_SCANCODE_Q},
    {"r1", 0x0800, 0, SDL_SCANCODE_W},
    {"l2", 0x0100, 0, SDL_SCANCODE_E},
    {"r2", 0x0200, 0, SDL_SCANCODE_R},
    {"l3", 0x0002, 0, SDL_SCANCODE_T},
    {"r3", 0x0004, 0, SDL_SCANCODE_Y},
    {"start", 0x0008, 0, SDL_SCANCODE_RETURN},
    {"select", 0x0001, 0, SDL_SCANCODE_RSHIFT},
    {"ls_up", 0, 0x0010, SDL_SCANCODE_UP},
    {"ls_down", 0, 0x0040, SDL_SCANCODE_DOWN},
    {"ls_left", 0, 0x0080, SDL_SCANCODE_LEFT},
    {"ls_right", 0, 0x0020, SDL_SCANCODE_RIGHT},
    {"rs_up", 0, 0, 0},
    {"rs_down", 0, 0, 0},
    {"rs_left", 0, 0, 0},
    {"rs_right", 0, 0, 0},
};
