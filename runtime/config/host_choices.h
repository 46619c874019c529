// What the player's mods choose for the host: start-up clears the requests, the mods' features make theirs,
// start-up applies them. Each operation says on a line what it took or why not, and answers whether it did.
#pragma once

#include "base/types.h"

#include <string>

bool host_select_cpu_overclock(u32 percent); // 100 to 800; takes effect at once
bool host_select_bezel_artwork(const char* path);
// Loading at `multiplier` times the speed (0 = as fast as it goes, 1 = as the console did), and for how many
// frames after the disc went idle. Later than start-up it takes effect at once.
bool host_select_load_acceleration(u32 multiplier, u32 release_frames);
// Every sector in 1 / `divisor` of its time, or with 0 at most `instant_budget` sectors a
// frame without delay.
bool host_select_disc_speed(u32 divisor, u32 instant_budget);

constexpr i32 NOT_CHOSEN = -1;
struct HostChoices {
    i32 load_accel_request_multiplier = NOT_CHOSEN, load_accel_request_release_frames = NOT_CHOSEN;
    i32 disc_speed_request_divisor = NOT_CHOSEN, disc_speed_request_instant_budget = NOT_CHOSEN;
    std::string bezel_artwork_path; // shown beside the picture by the OpenGL presenter
};
extern HostChoices host_choices;

// How the frame pump hurries while the game loads.
struct LoadAcceleration {
    bool active = false;
    u32 multiplier = 1;
    u32 release_frames = 6;
    bool audio_sink = false;  // nothing of an accelerated load is heard
    bool sink_opt_in = false; // the game's description wants silence there in any case
};
extern LoadAcceleration load_acceleration;

void host_choices_reset(bool sink_opt_in); // before the mods' features start
void host_choices_apply_loading();         // after it; from then on requests take effect at once
