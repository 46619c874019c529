// Held while a launcher writes into a game's folder: two may run at once. The file lies beside
// the installed disc.
#pragma once

#include "base/file_lock.h"

#include <fcntl.h>
#include <unistd.h>

#include <string>

namespace cvf::hub {

inline const char* const another_launcher_installs =
    "Another launcher is installing this game. Please wait for it.";

class InstallLock {
  public:
    explicit InstallLock(const std::string& game_files)
        : file(open((game_files + ".lock").c_str(), O_RDWR | O_CREAT | O_CLOEXEC, 0644)),
          held_by_another(locked_by_another(file)) {}
    ~InstallLock() {
        if (file >= 0) close(file);
    }
    InstallLock(const InstallLock&) = delete;

    bool HeldByAnother() const { return held_by_another; }

  private:
    const int file; // -1 where there can't be one
    const bool held_by_another;
};

} // namespace cvf::hub
