#include "base/screenshots.h"

#include "base/host_services.h"

#include <atomic>
#include <cstdio>
#include <mutex>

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

u32 screenshot_completed_count() { return completed; }
u32 screenshot_last_result() { return result; }
