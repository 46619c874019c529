// Switches in the environment. Their readers keep the answer in a static, so each is read once.
#pragma once

#include "base/types.h"
#include <stdlib.h>

// Null when the variable is unset or empty.
static inline const char* env_text(const char* name) {
    const char* text = getenv(name);
    return text && *text ? text : 0;
}

// On unless the text begins with '0'; an unset or empty variable means `standard`.
static inline int env_flag(const char* name, int standard) {
    const char* text = env_text(name);
    return text ? *text != '0' : standard;
}

static inline i32 env_decimal(const char* name, i32 standard) {
    const char* text = env_text(name);
    return text ? (i32)strtol(text, 0, 10) : standard;
}

// With C's prefixes: 0x hexadecimal, 0 octal.
static inline u32 env_number(const char* name, u32 standard) {
    const char* text = env_text(name);
    return text ? (u32)strtoul(text, 0, 0) : standard;
}
