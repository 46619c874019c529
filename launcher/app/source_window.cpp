#include "app/source_window.h"

#include <mutex>
#include <system_error>
#include <thread>

namespace cvf::hub {

struct SourceWindow::Slot {
    std::mutex mutex;
    bool open = false, answered = false;
    ChosenSource choice;
};

SourceWindow::SourceWindow() : slot(std::make_shared<Slot>()) {}

bool SourceWindow::Open(int game, const std::string& title, const FileFilter& files) {
    {
        const std::lock_guard lock(slot->mutex);
        if (slot->open) return true;
        slot->open = true;
        slot->choice = {game, {}};
    }
    const auto choose = [its = slot, title, files] {
        std::optional<std::string> path = OpenFileDialog(title, {files});
        const std::lock_guard lock(its->mutex);
        its->choice.path = std::move(path);
        its->answered = true;
    };
    try {
        std::thread(choose).detach();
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
    return slot->choice;
}

} // namespace cvf::hub
