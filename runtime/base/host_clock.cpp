#include "base/host_clock.h"

#include <chrono>

static u32 steady_milliseconds() {
    using namespace std::chrono;
    return (u32)duration_cast<milliseconds>(steady_clock::now().time_since_epoch()).count();
}

u32 (*host_ticks)() = steady_milliseconds;
