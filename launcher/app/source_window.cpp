#include "app/source_window.h"

#include "dash/input.h"

#include <chrono>
#include <condition_variable>
#include <mutex>
#include <system_error>
#include <thread>

namespace cvf::hub {

static const auto patience = std::chrono::seconds(2); // a program that is asked to end gets half a second

struct SourceWindow::Slot {
    std::mutex mutex;
    std::condition_variable closed;
    bool open = false, answered = false, cancelled = false;
    ChosenSource choice;
};

SourceWindow::SourceWindow() : slot(std::make_shared<Slot>()) {}

SourceWindow::~SourceWindow() {
    std::unique_lock lock(slot->mutex);
    slot->cancelled = true;
    slot->closed.wait_for(lock, patience, [this] { return !slot->open || slot->answered; });
}

bool SourceWindow::Open(int game, const std::string& title, const FileFilter& files) {
    {
        const std::lock_guard lock(slot->mutex);
        if (slot->open) return true;
        slot->open = true;
        slot->cancelled = false;
        slot->choice = {game, {}};
    }
    const auto is_cancelled = [its = slot] {
        const std::lock_guard lock(its->mutex);
        return its->cancelled;
    };
    const auto choose = [its = slot, title, files, is_cancelled] {
        std::optional<std::string> path = OpenFileDialog(title, {files}, is_cancelled);
        const std::lock_guard lock(its->mutex);
        its->choice.path = std::move(path);
        its->answered = true;
        its->closed.notify_all();
    };
    try {
        std::thread(choose).detach();
        dash::LendGamepads([its = slot] {
            const std::lock_guard lock(its->mutex);
            its->cancelled = true;
        });
    } catch (const std::system_error&) {
        const std::lock_guard lock(slot->mutex);
        slot->open = false;
    }
    return IsOpen();
}

bool SourceWindow::IsOpen() const {
    const std::lock_guard lock(slot->mutex);
    return slot->open;
}

std::optional<ChosenSource> SourceWindow::TakeAnswer() {
    const std::lock_guard lock(slot->mutex);
    if (!slot->answered) return {};
    slot->open = slot->answered = false;
    dash::LendGamepads({});
    return slot->choice;
}

} // namespace cvf::hub
