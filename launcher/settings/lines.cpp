#include "settings/lines.h"

#include "work/files.h"

#include <algorithm>
#include <condition_variable>
#include <filesystem>
#include <mutex>
#include <set>
#include <system_error>
#include <thread>

#include <fcntl.h>
#include <unistd.h>

namespace cvf {

static const long long max_file_size = 8 << 20; // the game reads no larger ones either

static std::optional<std::string> ReadText(const std::string& path) {
    std::error_code error;
    const auto type = std::filesystem::status(path, error).type();
    if (type == std::filesystem::file_type::not_found) return "";
    FILE* file = type == std::filesystem::file_type::regular ? OpenFile(path, "rb") : nullptr;
    if (!file) return {};
    std::string text;
    char block[8192];
    while (const size_t count = fread(block, 1, sizeof block, file)) {
        text.append(block, count);
        if ((long long)text.size() > max_file_size) break;
    }
    const bool whole = feof(file) && !ferror(file);
    fclose(file);
    return whole ? std::optional(text) : std::nullopt;
}

std::optional<Lines> ReadLines(const std::string& path) {
    const std::optional<std::string> text = ReadText(path);
    return text ? std::optional(SplitLines(*text)) : std::nullopt;
}

Lines SplitLines(std::string_view text) {
    Lines lines;
    for (size_t at = text.starts_with("\xEF\xBB\xBF") ? 3 : 0; at < text.size();) {
        const size_t end = std::min(text.find('\n', at), text.size());
        lines.emplace_back(text.substr(at, end - at));
        if (lines.back().ends_with('\r')) lines.back().pop_back();
        at = end + 1;
    }
    return lines;
}

std::string JoinLines(const Lines& lines) {
    std::string text;
    for (const std::string& line : lines) text += line + "\n";
    return text;
}

std::string TrimText(std::string_view text) {
    const char* blanks = " \t\r\n";
    const size_t first = text.find_first_not_of(blanks);
    if (first == text.npos) return "";
    return std::string(text.substr(first, text.find_last_not_of(blanks) + 1 - first));
}

namespace {

class Flusher {
  public:
    void Add(const std::string& path) {
        const std::lock_guard lock(mutex);
        waiting.insert(path);
        wake.notify_one();
    }

  private:
    void Work(const std::stop_token& stop) {
        std::unique_lock lock(mutex);
        while (wake.wait(lock, stop, [this] { return !waiting.empty(); })) {
            const std::string path = waiting.extract(waiting.begin()).value();
            lock.unlock();
            const int file = open(path.c_str(), O_RDONLY | O_CLOEXEC);
            if (file >= 0) {
                fsync(file);
                close(file);
            }
            lock.lock();
        }
    }

    std::mutex mutex;
    std::condition_variable_any wake;
    std::set<std::string> waiting;
    std::jthread thread{[this](const std::stop_token& stop) { Work(stop); }}; // ends before the rest
};

} // namespace

void FlushLater(const std::string& path) {
    try {
        static Flusher flusher;
        flusher.Add(path);
    } catch (const std::system_error&) {
        // No thread to be had: the system brings the file to the disk at its own pace.
    }
}

} // namespace cvf
