#include "work/task.h"

#include <system_error>

namespace cvf {

Task::~Task() {
    cancel = true;
    if (thread.joinable()) thread.join();
}

bool Task::Start(std::string text, Body body) {
    if (state == Running) return false;
    if (thread.joinable()) thread.join();
    {
        std::lock_guard lock(mutex);
        status = std::move(text);
        result.clear();
    }
    cancel = false;
    done = 0;
    total = 0;
    state = Running;
    try {
        thread = std::thread([this, body = std::move(body)] { Run(body); });
    } catch (const std::system_error&) {
        state = Idle;
        return false;
    }
    return true;
}

void Task::Run(const Body& body) {
    std::string outcome;
    try {
        outcome = body(*this);
    } catch (const std::exception& error) {
        outcome = *error.what() ? error.what() : "Unexpected error";
    } catch (...) {
        outcome = "Unexpected error";
    }
    const int ended = outcome.empty() ? Done : cancel ? Cancelled : Failed;
    {
        std::lock_guard lock(mutex);
        result = std::move(outcome);
    }
    state = ended; // last: who sees it finds the result
}

int Task::TakeResult(std::string* out) {
    const int ended = state;
    if (ended < Done) return 0;
    if (thread.joinable()) thread.join();
    if (out) {
        std::lock_guard lock(mutex);
        *out = result;
    }
    state = Idle;
    return ended;
}

void Task::SetStatus(std::string text) {
    std::lock_guard lock(mutex);
    status = std::move(text);
}

std::string Task::Status() const {
    std::lock_guard lock(mutex);
    return status;
}

float Task::Progress() const {
    const long long all = total;
    return all < 1 ? -1.0f : (float)((double)done / (double)all);
}

} // namespace cvf
