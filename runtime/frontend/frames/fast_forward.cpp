#include "frontend/frames/fast_forward.h"

#include "base/environment.h"
#include "base/osd.h"

#include <cstdio>
#include <cstdlib>
#include <cstring>

constexpr i32 MESSAGE_MS = 900;

bool fast_forward_on;

i32 fast_forward_speed() {
    static const i32 speed = [] {
        const char* text = env_text("PSX_FAST_FORWARD_SPEED");
        if (!text) return 4;
        if (!strcasecmp(text, "max") || !strcmp(text, "0")) return -1;
        const i32 given = env_decimal("PSX_FAST_FORWARD_SPEED", 4);
        return given >= 2 && given <= 16 ? given : 4;
    }();
    return speed;
}

static void show_speed(const char* locked) {
    char text[48];
    if (fast_forward_speed() < 0)
        snprintf(text, sizeof text, "Fast forward: max%s", locked);
    else
        snprintf(text, sizeof text, "Fast forward: %dx%s", fast_forward_speed(), locked);
    osd_show_toast(text, MESSAGE_MS);
}

void show_fast_forward() {
    if (fast_forward_on)
        show_speed(" (locked)");
    else
        osd_show_toast("Fast forward: off", MESSAGE_MS);
}

FastForward fast_forward_step() {
    static bool noticed;
    static u32 phase;
    if (!fast_forward_on && !fast_forward_held()) {
        noticed = false;
        phase = 0;
        return FAST_FORWARD_OFF;
    }
    if (!noticed && !fast_forward_on) show_speed("");
    noticed = true;
    const i32 speed = fast_forward_speed();
    phase = (phase + 1) & (speed < 0 || speed >= 5 ? 3 : 1);
    return phase ? FAST_FORWARD_SKIP : FAST_FORWARD_SHOW;
}
