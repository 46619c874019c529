#include "frontend/input/start_probes.h"

#include "base/host_clock.h"
#include "base/host_services.h"

#include <cstdio>
#include <cstdlib>
#include <cstring>

constexpr u16 START = 0x0008;

static bool switched_on(const char* name, const char* notice) {
    const char* text = getenv(name);
    const bool on = text && !strcmp(text, "1");
    if (on) fprintf(stderr, "vantrel: %s\n", notice);
    return on;
}

void start_bisect_log(bool host, bool captured, bool port) {
    static const bool on = switched_on(
        "PSX_START_BISECT",
        "start-bisect ON (PSX_START_BISECT=1 — every SDL/cap/stage/sio Start sample; hold Start 1s offline + online; compare streams)");
    static u32 lines;
    if (!on) return;
    fprintf(
        stderr,
        "vantrel: start-bisect n=%u mode=offline path=offline wall_ms=%u sim=%u sdl=%d cap=%d deb=%d sio=%d latch=1 tip_hold=0 resim=0\n",
        ++lines, host_ticks(), (u32)frame_number, host, captured, captured, port);
}

void start_consumer_log(u32 slot, u16 buttons) {
    static const bool on = switched_on(
        "PSX_START_CONSUMER",
        "start-consumer ON (PSX_START_CONSUMER=1 — per-sim Start bit at SIO apply; hold Start offline + online; compare game-visible timelines)");
    static u32 lines;
    static struct {
        bool logged, pressed;
        u32 frame;
    } slots[3];
    if (!on || slot > 2) return;
    auto& last = slots[slot];
    const bool pressed = !(buttons & START);
    const u32 frame = (u32)frame_number;
    if (last.logged && last.frame == frame && last.pressed == pressed) return;
    const char* edge = !last.logged || last.pressed == pressed ? "-" : pressed ? "↓" : "↑";
    last = {true, pressed, frame};
    fprintf(
        stderr,
        "vantrel: start-consumer n=%u mode=offline sim=%u slot=%u start=%d edge=%s buttons=%04x wall_ms=%u resim=0\n",
        ++lines, frame, slot, pressed, edge, buttons, host_ticks());
}
