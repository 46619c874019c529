// The desktop's file window, in which the player looks for a copy of a game while the launcher goes on. It
// waits on a thread that nobody waits for, as the launcher may be closed meanwhile. It has the focus and
// knows no gamepad, so B closes it from here.
#pragma once

#include "work/desktop.h"

#include <memory>
#include <optional>
#include <string>

namespace cvf::hub {

struct ChosenSource {
    int game = -1;                   // for which he was asked
    std::optional<std::string> path; // nothing: there is no file window; empty: nothing was chosen
};

class SourceWindow {
  public:
    SourceWindow();
    ~SourceWindow(); // closes it: nobody would take its answer
    bool Open(int game, const std::string& title,
              const FileFilter& files); // false when it can't; one at a time
    bool IsOpen() const;                // until its answer was taken
    std::optional<ChosenSource> TakeAnswer();

  private:
    struct Slot;
    const std::shared_ptr<Slot> slot;
};

} // namespace cvf::hub
