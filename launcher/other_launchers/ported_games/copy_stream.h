// Writes a part of a stream into a new file while a job reports it, in pieces small enough to be cancelled.
#pragma once

#include "work/task.h"

#include <cstdint>
#include <filesystem>
#include <istream>

namespace cvf {

enum class CopyEnd { Whole, Cancelled, SourceEnded, NotWritten };

CopyEnd CopyStream(Task& task, std::istream& from, uint64_t size, const std::filesystem::path& to);

} // namespace cvf
