// Text files as lists of lines without their ends, for what edits a file that people write in, too.
#pragma once

#include <optional>
#include <string>
#include <string_view>
#include <vector>

namespace cvf {

using Lines = std::vector<std::string>;

// No lines when there is no such file; nothing when there is one that can't be read. Line ends may be those
// of Windows, and a byte-order mark is skipped.
std::optional<Lines> ReadLines(const std::string& path);

Lines SplitLines(std::string_view text); // in the same way
std::string JoinLines(const Lines& lines);

std::string TrimText(std::string_view text); // without spaces, tabs and line ends around it

// Flushes a file to the disk soon, on a thread of its own; the launcher's end waits for it.
void FlushLater(const std::string& path);

} // namespace cvf
