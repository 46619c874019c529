#include "overlays/capture_store.h"

#include "base/checksums.h"
#include "base/file_content.h"
#include "base/replace_file.h"
#include "bus/memory_bus.h"
#include "overlays/known_code.h"
#include "processor/dispatch.h"
#include "processor/interpreter.h"
#include "processor/recompiled/code_guards.h"

#include <algorithm>
#include <atomic>
#include <cerrno>
#include <cstdio>
#include <cstring>
#include <ctime>
#include <fcntl.h>
#include <fmt/format.h>
#include <fstream>
#include <mutex>
#include <set>
#include <sys/stat.h>
#include <unistd.h>

namespace fs = std::filesystem;

namespace {

constexpr size_t PATH_MAX_BYTES = 767;
constexpr u64 HISTORY_BYTES_MAX = 512ull << 20;
constexpr u32 SEGMENTS[3] = {0, 0x80000000, 0xA0000000};
constexpr const char* SEGMENT_NAMES[3] = {"kuseg", "kseg0", "kseg1"};

std::atomic<u32> snapshot_sequence;
std::mutex store_lock; // all below, and the files

std::string store_path = "overlay_captures.json";
u64 latest_sequence;
bool history_on, history_full;
u64 history_bytes;
std::string immutable_folder, game_tag, session, addendum_path;
u32 history_sequence;
u64 last_appended;
KnownCode known;
u64 last_stored; // hash of the newest text that was kept
std::set<std::string> complaints;

// Text of a snapshot.

bool bit(const u32* words, u32 n) { return words[n / 32] >> (n % 32) & 1; }

std::string base64(const std::string& bytes) {
    static const char digits[] = "ABCDEFGHIJKLMNOPQRSTUVWXYZabcdefghijklmnopqrstuvwxyz0123456789+/";
    std::string text;
    text.reserve((bytes.size() + 2) / 3 * 4);
    for (size_t i = 0; i < bytes.size(); i += 3) {
        u32 group = 0;
        for (size_t n = 0; n < 3; n++) group = group << 8 | (i + n < bytes.size() ? (u8)bytes[i + n] : 0);
        for (size_t n = 0; n < 4; n++)
            text += i + n > bytes.size() ? '=' : digits[group >> (18 - 6 * n) & 63];
    }
    return text;
}

// A run of neighbouring pages with the word behind it.
class Record {
  public:
    Record(const CapturedPage* first, const CapturedPage* end) : first(first), end(end) {}

    bool empty() const {
        return !any([](const CapturedPage& p, u32 n) { return bit(p.executed, n) || bit(p.entries, n); },
                    guard_ran());
    }

    std::string text() const {
        std::string bytes;
        for (const CapturedPage* page = first; page != end; page++)
            bytes.append((const char*)page->bytes, 4096);
        if (guarded()) bytes.append((const char*)&last().next_word, 4);
        const std::string entries = list(
            0x80000000, [](const CapturedPage& p, u32 n) { return bit(p.entries, n); }, last().next_entry);
        std::string segments;
        for (u32 s = 0; s < 3; s++)
            segments += fmt::format(
                "{}\"{}\": {}", s ? ", " : "", SEGMENT_NAMES[s],
                list(
                    SEGMENTS[s],
                    [s](const CapturedPage& p, u32 n) { return bit(p.entries, n) && bit(p.segments[s], n); },
                    last().next_entry && last().next_segments >> s & 1));
        return fmt::format(
            "  {{\n    \"schema\": \"vantrel overlay capture v3\",\n    \"load_addr\": \"0x{:08X}\",\n    \"size\": {},\n"
            "    \"guard_bytes\": {},\n    \"bytes_b64\": \"{}\",\n    \"executed_pcs\": {},\n    \"dispatch_entry_pcs\": {},\n"
            "    \"dispatch_entry_segments\": {{{}}},\n    \"function_entry_pcs\": [],\n    \"seeds\": {}\n  }}",
            0x80000000 + (first->page << 12), bytes.size(), guarded() ? 4 : 0, base64(bytes),
            list(
                0x80000000, [](const CapturedPage& p, u32 n) { return bit(p.executed, n); },
                last().next_executed),
            entries, segments, entries);
    }

  private:
    const CapturedPage *first, *end;

    const CapturedPage& last() const { return end[-1]; }
    bool guarded() const { return (last().page + 1) << 12 < guest_ram_size; }
    bool guard_ran() const { return guarded() && (last().next_executed || last().next_entry); }

    template <typename Test> bool any(Test test, bool guard) const {
        for (const CapturedPage* page = first; page != end; page++)
            for (u32 n = 0; n < 1024; n++)
                if (test(*page, n)) return true;
        return guard;
    }
    template <typename Test> std::string list(u32 segment, Test test, bool guard) const {
        std::string text = "[";
        const auto add = [&](u32 physical) {
            text += fmt::format("{}\"0x{:08X}\"", text.size() > 1 ? ", " : "", segment + physical);
        };
        for (const CapturedPage* page = first; page != end; page++)
            for (u32 n = 0; n < 1024; n++)
                if (test(*page, n)) add((page->page << 12) + 4 * n);
        if (guard && guarded()) add((last().page + 1) << 12);
        return text + "]";
    }
};

// Files. Everything is written beside its place, synced and moved there.

// Once, not with every further try.
void complain(const char* text, const std::string& path) {
    if (complaints.insert(text).second) fprintf(stderr, "vantrel: %s %s\n", text, path.c_str());
}

// Never through a link, which may have come with something downloaded.
bool write_synced(const std::string& path, const std::string& text, int flags) {
    const int file = open(path.c_str(), O_WRONLY | O_CREAT | O_CLOEXEC | O_NOFOLLOW | flags, 0644);
    if (file < 0) return false;
    bool written = true;
    for (size_t done = 0; written && done < text.size();) {
        const ssize_t n = write(file, text.data() + done, text.size() - done);
        if (n > 0)
            done += (size_t)n;
        else
            written = n < 0 && errno == EINTR;
    }
    written = written && !fsync(file);
    return !close(file) && written;
}

bool put(const std::string& path, const std::string& temporary, const std::string& text) {
    if (write_synced(temporary, text, O_TRUNC) && !rename(temporary.c_str(), path.c_str())) return true;
    unlink(temporary.c_str());
    return false;
}

std::string temporary_of(const std::string& path, u64 sequence) {
    return fmt::format("{}.{}.{}.tmp", path, getpid(), sequence);
}

u64 folder_bytes(const fs::path& folder) {
    u64 bytes = 0;
    std::error_code error;
    for (const auto& entry : fs::directory_iterator(folder, error))
        if (const u64 size = entry.file_size(error); !error) bytes += size;
    return bytes;
}

// The folder keeps one file for each distinct text. 0 = failed; `name` stays empty when there is
// no more room.
bool keep_in_history(const std::string& text, u64 hash, u64 sequence, std::string* name) {
    const std::string folder = store_path + ".d";
    mkdir(folder.c_str(), 0755);
    if (!history_bytes) history_bytes = folder_bytes(folder);
    for (u32 n = 0;; n++) {
        const std::string path = n ? fmt::format("{}/{:016X}-{}.json", folder, hash, n)
                                   : fmt::format("{}/{:016X}.json", folder, hash);
        if (!access(path.c_str(), F_OK)) {
            if (file_content(path) != text) continue;
            *name = path;
            return true;
        }
        if (history_bytes + text.size() > HISTORY_BYTES_MAX) {
            if (!history_full)
                fprintf(stderr, "vantrel: overlay capture history %s has reached %llu MB; no more is added\n",
                        folder.c_str(), (unsigned long long)(HISTORY_BYTES_MAX >> 20));
            history_full = true;
            return true;
        }
        if (!put(path, temporary_of(path, sequence), text)) {
            complain("ERROR: additive capture history write failed:", path);
            return false;
        }
        history_bytes += text.size();
        *name = path;
        return true;
    }
}

std::string json_string(const std::string& text) {
    std::string out = "\"";
    for (const char c : text) {
        if (c == '"' || c == '\\') out += '\\';
        out += (u8)c < 0x20 ? fmt::format("\\u{:04x}", (u8)c) : std::string(1, c);
    }
    return out + '"';
}

// JSON without the blanks between its words.
std::string compact(const std::string& json) {
    std::string out;
    bool quoted = false;
    for (size_t i = 0; i < json.size(); i++) {
        const char c = json[i];
        if (quoted && c == '\\' && i + 1 < json.size()) {
            out += c;
            out += json[++i];
            continue;
        }
        if (c == '"') quoted = !quoted;
        if (quoted || !isspace((u8)c)) out += c;
    }
    return out;
}

bool append_line(const std::string& line) {
    std::ifstream old(addendum_path, std::ios::binary | std::ios::ate);
    const bool unfinished = old && old.tellg() > 0 && (old.seekg(-1, std::ios::end), old.get() != '\n');
    if (write_synced(addendum_path, (unfinished ? "\n" : "") + line + "\n", O_APPEND)) return true;
    complain("failed to append overlay capture history", addendum_path);
    return false;
}

void announce(const std::string& text, u64 hash, const char* reason) {
    if (!history_on || history_full || last_appended == hash) return;
    history_sequence++;
    const auto line = [&](int version, const std::string& last) {
        return fmt::format(
            "{{\"schema\":\"vantrel overlay capture addendum v{}\",\"game\":\"{}\",\"session\":\"{}\",\"sequence\":{},\"reason\":\"{}\",\"fnv64\":\"{:016X}\",{}}}",
            version, game_tag, session, history_sequence, reason ? reason : "snapshot", hash, last);
    };
    bool copy_failed = false;
    if (!immutable_folder.empty()) {
        const std::string path = fmt::format("{}/{}_{}_{:04}_{:016X}.json", immutable_folder, game_tag,
                                             session, history_sequence, hash);
        if (put(path, fmt::format("{}.tmp-p{}", path, getpid()), text)) {
            if (append_line(line(2, "\"snapshot\":" + json_string(path)))) last_appended = hash;
            return;
        }
        complain("failed to persist overlay capture snapshot", path);
        copy_failed = true;
    }
    if (append_line(line(1, "\"captures\":" + compact(text))) && !copy_failed) last_appended = hash;
}

void copy_page(CapturedPage* out, u32 page) {
    const u32 word = page * 1024 / 32, next = (page + 1) * 1024;
    out->page = page;
    memcpy(out->bytes, guest_ram + (page << 12), 4096);
    memcpy(out->executed, executed_word_bitmap + word, sizeof out->executed);
    memcpy(out->entries, dispatch_entry_bitmap + word, sizeof out->entries);
    for (u32 s = 0; s < 3; s++)
        memcpy(out->segments[s], dispatch_entry_segment_bitmaps[s] + word, sizeof out->segments[s]);
    out->next_word = out->next_executed = out->next_entry = out->next_segments = 0;
    if (next * 4 >= guest_ram_size) return;
    memcpy(&out->next_word, guest_ram + next * 4, 4);
    out->next_executed = bit(executed_word_bitmap, next);
    out->next_entry = bit(dispatch_entry_bitmap, next);
    for (u32 s = 0; s < 3; s++) out->next_segments |= bit(dispatch_entry_segment_bitmaps[s], next) << s;
}

bool page_has_run(u32 page) {
    const u32* const words = executed_word_bitmap + page * EVIDENCE_WORDS;
    return std::any_of(words, words + EVIDENCE_WORDS, [](u32 word) { return word != 0; });
}

} // namespace

OverlaySnapshot overlay_capture_take_snapshot(u32 start, u32 end, bool widen) {
    OverlaySnapshot snapshot;
    snapshot.sequence = ++snapshot_sequence;
    end = std::min(end, guest_ram_size);
    if (start >= end) return snapshot;
    const u32 pages = guest_ram_size >> 12;
    const u32 first = (start >> 12) - (widen && start >= 4096),
              last = std::min(((end - 1) >> 12) + widen, pages - 1);
    for (u32 page = first; page <= last; page++)
        if (page_has_run(page)) copy_page(&snapshot.pages.emplace_back(), page);
    return snapshot;
}

// No record spans the end of the kernel or of the game's own text.
std::string overlay_snapshot_text(const OverlaySnapshot& snapshot) {
    const auto part = [](u32 page) { return page < 16 ? 0 : page < overlay_region_floor >> 12 ? 1 : 2; };
    std::string text = "[\n";
    const CapturedPage* const end = snapshot.pages.data() + snapshot.pages.size();
    for (const CapturedPage *first = snapshot.pages.data(), *next; first != end; first = next) {
        next = first + 1;
        while (next != end && next->page == next[-1].page + 1 && part(next->page) == part(first->page))
            next++;
        const Record record(first, next);
        if (record.empty()) continue;
        if (text.size() > 2) text += ",\n";
        text += record.text();
    }
    return text + "\n]\n";
}

int overlay_capture_set_path(const std::string& path) {
    if (path.size() > PATH_MAX_BYTES) {
        fprintf(stderr, "vantrel: overlay capture path is too long (%zu bytes)\n", path.size());
        return 0;
    }
    const std::lock_guard lock(store_lock);
    store_path = path.empty() ? "overlay_captures.json" : path;
    history_bytes = latest_sequence = last_stored = 0;
    history_full = false;
    known.forget();
    complaints.clear();
    return 1;
}

void overlay_capture_history_init(bool on, const std::string& folder, const std::string& game) {
    const std::lock_guard lock(store_lock);
    history_on = on;
    history_sequence = 0;
    last_appended = 0;
    immutable_folder = folder.size() < 600 ? folder : "";
    game_tag = game.substr(0, 63);
    for (char& c : game_tag)
        if (!isalnum((u8)c) && c != '-') c = '_';
    if (game_tag.empty()) game_tag = "UNKNOWN";
    const size_t slash = store_path.rfind('/');
    addendum_path =
        (slash == std::string::npos ? "." : store_path.substr(0, slash)) + "/overlay_captures.addendum.jsonl";
    char time_text[32];
    const time_t now = time(nullptr);
    tm utc;
    strftime(time_text, sizeof time_text, "%Y%m%dT%H%M%SZ", gmtime_r(&now, &utc));
    session = fmt::format("{}-p{}", time_text, getpid());
    if (on)
        printf("vantrel: durable overlay capture history enabled (%s%s%s)\n", addendum_path.c_str(),
               immutable_folder.empty() ? "" : "; immutable dir=", immutable_folder.c_str());
}

u64 overlay_capture_write_snapshot(const OverlaySnapshot& snapshot, const char* reason) {
    const std::lock_guard lock(store_lock);
    if (last_stored && known.holds(snapshot)) return last_stored;
    const std::string text = overlay_snapshot_text(snapshot);
    const u64 hash = quick_hash(text.data(), text.size());
    std::string name;
    const bool kept = keep_in_history(text, hash, snapshot.sequence, &name);
    bool stored = kept && !name.empty();
    if (snapshot.sequence >= latest_sequence) { // an older one never replaces a newer one
        if (put(store_path, temporary_of(store_path, snapshot.sequence), text)) {
            latest_sequence = snapshot.sequence;
            stored |= kept;
        } else {
            complain("ERROR: latest capture write failed:", store_path);
        }
    }
    if (!stored) return 0;
    known.add(snapshot);
    last_stored = hash;
    announce(text, hash, reason);
    return hash;
}
