// Requests are checked here and kept; who reads them stands with the subsystem that they are for.
#include "config/host_choices.h"

#include "board/clock.h"

#include <cstdio>

HostChoices host_choices;
LoadAcceleration load_acceleration;

// While this is false a loading request is only stored; once it is true a request also goes
// straight into load_acceleration.
static bool load_accel_live; // start-up has applied the requests

// Must run before any request, since it wipes them all and sets the clock back to 100 percent. The
// sink starts out equal to the opt-in, so silence that the game asks for holds even if no mod
// chooses a pace.
void host_choices_reset(bool sink_opt_in) {
    host_choices = {};
    load_acceleration = {};
    load_acceleration.sink_opt_in = load_acceleration.audio_sink = sink_opt_in;
    load_accel_live = false;
    clock_percent = 100;
}

// Writes the clock directly, with no stored request to apply later. A refused value leaves the
// earlier percentage in force.
bool host_select_cpu_overclock(u32 percent) {
    if (percent < 100 || percent > 800) return false;
    clock_percent = percent;
    printf("vantrel: mod selected CPU overclock %u%%\n", percent);
    return true;
}

bool host_select_bezel_artwork(const char* path) {
    if (!path || !*path) {
        fprintf(stderr, "vantrel: mod rejected empty bezel artwork path\n");
        return false;
    }
    // The text is copied into a std::string, so the caller's buffer may go away afterwards. A
    // later call replaces the path.
    host_choices.bezel_artwork_path = path;
    printf("vantrel: mod selected bezel artwork %s\n", path);
    return true;
}

// Needs a request to be present: NOT_CHOSEN is -1 and would turn into a huge unsigned multiplier.
// Both callers make sure of that. A multiplier of 0 counts as active like 2 or more; only 1 is the
// normal pace.
static void accelerate_loading() {
    const u32 multiplier = (u32)host_choices.load_accel_request_multiplier;
    load_acceleration.active = multiplier != 1;
    load_acceleration.multiplier = multiplier;
    load_acceleration.release_frames = (u32)host_choices.load_accel_request_release_frames;
    // At any other pace than its own the game's sound is noise.
    load_acceleration.audio_sink = load_acceleration.active || load_acceleration.sink_opt_in;
}

// The limits also keep both numbers well inside i32, so an accepted request can't be mistaken for
// NOT_CHOSEN. The last accepted request wins, and a refused one changes nothing.
bool host_select_load_acceleration(u32 multiplier, u32 release_frames) {
    if (multiplier > 1024 || release_frames > 60) {
        fprintf(stderr, "vantrel: mod rejected load acceleration (multiplier %u, release frames %u)\n",
                multiplier, release_frames);
        return false;
    }
    host_choices.load_accel_request_multiplier = (i32)multiplier;
    host_choices.load_accel_request_release_frames = (i32)release_frames;
    if (load_accel_live) accelerate_loading();
    return true;
}

void host_choices_apply_loading() {
    // Set before the early return below, so that a first request made after start-up still takes
    // effect at once.
    load_accel_live = true;
    const i32 multiplier = host_choices.load_accel_request_multiplier,
              frames = host_choices.load_accel_request_release_frames;
    if (multiplier == NOT_CHOSEN) return;
    accelerate_loading();
    if (multiplier == 0)
        printf("vantrel: mod selected uncapped load acceleration (%d release frames)\n", frames);
    else if (multiplier == 1)
        printf("vantrel: mod selected authentic load pacing\n");
    else
        printf("vantrel: mod selected %dx load acceleration (%d release frames)\n", multiplier, frames);
}

bool host_select_disc_speed(u32 divisor, u32 instant_budget) {
    // A divisor of 0 is valid only with a budget of 1..256: (0, 16) is instant, (0, 0) is refused.
    // With a divisor of 1..1024 the budget isn't checked, and it is stored as NOT_CHOSEN, so (4,
    // 16) keeps just the 4.
    const bool instant = divisor == 0 && instant_budget >= 1 && instant_budget <= 256;
    if (!instant && (divisor < 1 || divisor > 1024)) {
        fprintf(stderr, "vantrel: mod rejected disc speed (divisor %u, instant budget %u)\n", divisor,
                instant_budget);
        return false;
    }
    host_choices.disc_speed_request_divisor = (i32)divisor;
    host_choices.disc_speed_request_instant_budget = instant ? (i32)instant_budget : NOT_CHOSEN;
    return true;
}
