// Whether a program that was just downloaded starts on this system. One that was made for newer ones would
// never do that, and take the place of one that does.
#pragma once

#include "work/task.h"

#include <filesystem>

namespace cvf {

enum class Trial { Starts, LacksLibraries, Fails };

// Part of a task's body. The dynamic linker tells what the program lacks, without running it.
Trial TryProgram(Task& task, const std::filesystem::path& program);

} // namespace cvf
