#include "base/screenshots.h"

#include "base/host_services.h"
#include "base/png.h"

#include <atomic>
#include <cstdio>
#include <mutex>
#include <string>
#include <thread>

static std::mutex screenshot_mutex; // guards the path and the flag
static char screenshot_path[512];
static bool pending;
static std::atomic<u32> result, completed;

bool screenshot_request(const char* path) {
    if (!path || !*path || headless_mode) return false;
    const std::lock_guard lock(screenshot_mutex);
    snprintf(screenshot_path, sizeof screenshot_path, "%s", path);
    return pending = true;
}

bool screenshot_pending() {
    const std::lock_guard lock(screenshot_mutex);
    return pending;
}

bool screenshot_take_request(char* path, i32 size) {
    if (!path || size <= 0) return false;
    const std::lock_guard lock(screenshot_mutex);
    if (!pending) return false;
    snprintf(path, (size_t)size, "%s", screenshot_path);
    pending = false;
    return true;
}

bool screenshot_report_result(int ok) {
    result = ok != 0;
    completed++;
    return ok != 0;
}

void screenshot_write(const char* path, std::vector<u32> pixels, u32 width, u32 height) {
    static std::jthread writer; // waits for its end before the next one, and before the program's
    writer = std::jthread([=, path = std::string(path), pixels = std::move(pixels)] {
        screenshot_report_result(write_png(path, pixels.data(), width, height));
    });
}

u32 screenshot_completed_count() { return completed; }
u32 screenshot_last_result() { return result; }
