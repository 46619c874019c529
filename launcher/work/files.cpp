#include "work/files.h"

#include <algorithm>
#include <fcntl.h>
#include <filesystem>
#include <memory>
#include <unistd.h>

namespace cvf {

static const size_t copy_block = 8 << 20;

FILE* OpenFile(const std::string& path, const char* mode) {
    return fopen(path.c_str(), (mode + std::string("e")).c_str());
}

long long FileSize(const std::string& path) {
    std::error_code error;
    const auto size = std::filesystem::file_size(path, error);
    return error ? -1 : (long long)size;
}

bool RemoveFile(const std::string& path) {
    std::error_code error;
    return std::filesystem::remove(path, error) && !error;
}

bool RenameFile(const std::string& from, const std::string& to) {
    return rename(from.c_str(), to.c_str()) == 0;
}

std::string AbsolutePath(const std::string& path) {
    std::error_code error;
    const auto absolute = std::filesystem::absolute(path, error);
    return error ? path : absolute.lexically_normal().string();
}

bool IsSafeRelativePath(std::string_view path) {
    if (path.empty() || path.size() > 1024) return false;
    for (const char c : path)
        if ((unsigned char)c < 0x20 || c == ':' || c == '\\') return false;
    for (size_t begin = 0; begin <= path.size();) {
        const size_t end = std::min(path.find('/', begin), path.size());
        const std::string_view part = path.substr(begin, end - begin);
        if (part.empty() || part == "." || part == "..") return false;
        begin = end + 1;
    }
    return true;
}

// Copies until the end, a failure or a cancel; the answer is CopyFileWithProgress's.
static std::string CopyBlocks(Task& task, const std::string& from, FILE* source, FILE* target) {
    const auto block = std::make_unique_for_overwrite<char[]>(copy_block);
    const long long size = FileSize(from);
    long long sum = 0;
    bool in_kernel = true; // without a detour through this program
    while (!task.cancel) {
        ssize_t count = 0;
        if (in_kernel)
            count = copy_file_range(fileno(source), nullptr, fileno(target), nullptr, copy_block, 0);
        if (count <= 0) { // the end, or these file systems can't
            in_kernel = false;
            count = (ssize_t)fread(block.get(), 1, copy_block, source);
            if (ferror(source)) return "Reading " + from + " failed";
            if (count == 0) {
                const bool flushed = fflush(target) == 0 && fsync(fileno(target)) == 0;
                return flushed ? "" : "Writing failed: is the disk full?";
            }
            if (fwrite(block.get(), 1, (size_t)count, target) != (size_t)count)
                return "Writing failed: is the disk full?";
        }
        sync_file_range(fileno(target), sum, count, SYNC_FILE_RANGE_WRITE); // the disk starts at once
        task.done = sum += count;
        task.total = size;
    }
    return "Cancelled.";
}

std::string CopyFileWithProgress(Task& task, const std::string& from, const std::string& to) {
    const std::string part = to + ".part";
    FILE* source = OpenFile(from, "rb");
    if (!source) return "Cannot read " + from;
    FILE* target = OpenFile(part, "wb");
    if (!target) {
        fclose(source);
        return "Cannot write to " + part;
    }
    std::string failure = CopyBlocks(task, from, source, target);
    fclose(source);
    if (fclose(target) != 0 && failure.empty()) failure = "Writing failed: is the disk full?";
    if (failure.empty() && !RenameFile(part, to)) failure = "Cannot move the copy into place at " + to;
    if (!failure.empty()) RemoveFile(part);
    return failure;
}

} // namespace cvf
