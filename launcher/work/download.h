// Every download of the launcher: curl fetches one document into memory, the system's or the launcher's own.
#pragma once

#include "work/task.h"

#include <cstdint>
#include <string>

namespace cvf {

// A server that goes on sending fills no memory: what is larger than expected has failed.
inline constexpr uint64_t usual_download_size = 32 << 20;

inline constexpr char needs_curl[] = "curl is needed to download. Install it with your package manager.";

// Answers nothing when `body` holds the whole document, otherwise a sentence for the player. Bytes received
// are reported to the task, whose Cancel ends the download; a server that is silent for 30 seconds has
// failed. Any thread.
std::string Download(const std::string& url, std::string& body, Task* task,
                     uint64_t greatest_size = usual_download_size);

// The same for threads that are no task: `stop` ends the download.
std::string Download(const std::string& url, std::string& body, const std::atomic<bool>& stop);

} // namespace cvf
