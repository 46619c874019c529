// Every download of the launcher: the system's curl fetches one document into memory.
#pragma once

#include "work/task.h"

#include <string>

namespace cvf {

// Answers nothing when `body` holds the whole document, otherwise a sentence for the player. Bytes received
// are reported to the task, whose Cancel ends the download; a server that is silent for 30 seconds has
// failed. Any thread.
std::string Download(const std::string& url, std::string& body, Task* task);

// The same for threads that are no task: `stop` ends the download.
std::string Download(const std::string& url, std::string& body, const std::atomic<bool>& stop);

} // namespace cvf
