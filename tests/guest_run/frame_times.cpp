/*
 * Paces the run to 59.94 frames a second and records, for each frame, the host time spent before
 * the wait and the growth of the card command counter. The rows gather in memory until
 * write_frame_times puts them into a file.
 */
#include "frame_times.h"

#include "ports/port_diagnostics.h"

#include <chrono>
#include <fstream>
#include <thread>
#include <vector>

using Clock = std::chrono::steady_clock;
using Milliseconds = std::chrono::duration<double, std::milli>;

static constexpr Milliseconds FRAME{1000 / 59.94};

static struct {
    Clock::time_point start = Clock::now();
    u64 card_commands;
} frame;

struct FrameTime {
    double milliseconds;
    u64 card_commands;
};
static std::vector<FrameTime> times;

void pace_frame() {
    const u64 card_commands = port_diagnostics().card_commands;
    times.push_back({Milliseconds(Clock::now() - frame.start).count(), card_commands - frame.card_commands});
    std::this_thread::sleep_until(frame.start + std::chrono::duration_cast<Clock::duration>(FRAME));
    // The next frame starts after the sleep, so waiting doesn't count as work, and a late frame
    // isn't made up for by shortening later ones.
    frame = {Clock::now(), card_commands};
}

void write_frame_times(const std::string& folder) {
    std::ofstream file(folder + "/frame_times.txt");
    for (const FrameTime& time : times) file << time.milliseconds << " " << time.card_commands << "\n";
}
