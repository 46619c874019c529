// A player's choice in settings.toml; `set` only when the file held a usable value.
#pragma once

#include "base/types.h"

#include <utility>

template <typename Value> struct Setting {
    bool set = false;
    Value value{};

    Setting() = default;
    Setting(Value initial) : value(std::move(initial)) {}
    void take(Value given) {
        value = std::move(given);
        set = true;
    }
};
