#include "other_launchers/ported_games/copy_stream.h"

#include <algorithm>
#include <fstream>
#include <memory>

namespace cvf {

static const uint64_t piece = 1 << 20;

CopyEnd CopyStream(Task& task, std::istream& from, uint64_t size, const std::filesystem::path& to) {
    std::ofstream target(to, std::ios::binary);
    if (!target) return CopyEnd::NotWritten;
    const auto buffer = std::make_unique_for_overwrite<char[]>(piece);
    for (uint64_t left = size; left;) {
        if (task.cancel) return CopyEnd::Cancelled;
        const auto length = (std::streamsize)std::min(piece, left);
        if (!from.read(buffer.get(), length)) return CopyEnd::SourceEnded;
        if (!target.write(buffer.get(), length)) return CopyEnd::NotWritten;
        left -= (uint64_t)length;
        task.done += length;
    }
    target.close();
    return target ? CopyEnd::Whole : CopyEnd::NotWritten;
}

} // namespace cvf
