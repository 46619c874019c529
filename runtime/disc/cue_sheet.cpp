// Reads a cue sheet line by line, as forgiving as the programs that write them are different.
#include "disc/cue_sheet.h"

#include "base/letter_case.h"
#include "disc/disc_image.h"

#include <strings.h>
#include <unistd.h>

#include <algorithm>
#include <cstring>
#include <fstream>
#include <iterator>

namespace fs = std::filesystem;

enum { SHEET_BYTES_MAX = 1 << 20, TRACKS_MAX = 99 };

struct CueParser {
    CueSheet sheet;
    fs::path folder;
    CueTrack track;    // being described; number -1 = none
    i32 stored_number; // of the last track in the sheet, while it may still get a POSTGAP
    u32 line;          // being read
};

static void expect_new_track(CueParser* parser) {
    parser->track = {};
    parser->track.number = parser->stored_number = -1;
}

static bool is_blank(char c) { return c == ' ' || (c >= '\t' && c <= '\r'); }

// The next blank-separated word from `at` on, which moves behind it.
static std::string next_word(const std::string& line, size_t* at) {
    while (*at < line.size() && is_blank(line[*at])) ++*at;
    const size_t start = *at;
    while (*at < line.size() && !is_blank(line[*at])) ++*at;
    return line.substr(start, *at - start);
}

// Sheets from other systems name their files in another letter case, or with backslashes.
static fs::path resolve_file(const fs::path& folder, std::string name) {
    std::replace(name.begin(), name.end(), '\\', '/');
    const fs::path path = folder / name; // an absolute name replaces the folder
    std::error_code error;
    if (fs::exists(path, error)) return path;
    for (fs::directory_iterator entry(path.parent_path().empty() ? "." : path.parent_path(), error), end;
         !error && entry != end; entry.increment(error))
        if (!strcasecmp(entry->path().filename().c_str(), path.filename().c_str())) return entry->path();
    return path;
}

static void read_file_line(CueParser* parser, const std::string& line, size_t at) {
    expect_new_track(parser);
    std::string name;
    const size_t quote = line.find('"', at);
    if (quote != std::string::npos) {
        const size_t closing = line.find('"', quote + 1);
        if (closing == std::string::npos) return;
        name = line.substr(quote + 1, closing - quote - 1);
        at = closing + 1;
    } else {
        name = next_word(line, &at);
    }
    if (name.empty()) return;
    CueFile file{name, resolve_file(parser->folder, name), 0, 0, parser->line};
    file.binary = !strcasecmp(next_word(line, &at).c_str(), "BINARY");
    std::error_code error;
    file.exists = fs::exists(file.path, error) && !fs::is_directory(file.path, error);
    parser->sheet.files.push_back(std::move(file));
}

static int read_time(CueParser* parser, long minutes, long seconds, long frames, u32* sectors) {
    if (minutes < 0 || minutes > 99 || seconds < 0 || seconds > 59 || frames < 0 || frames > 74) {
        parser->sheet.bad_position = 1;
        return 0;
    }
    *sectors = (u32)((minutes * 60 + seconds) * 75 + frames);
    return 1;
}

static void read_index(CueParser* parser, long index, u32 position) {
    CueTrack* track = &parser->track;
    if (index == 0) {
        track->has_index0 = 1;
        track->index0 = position;
    } else {
        track->index1 = position;
        track->file_index = parser->sheet.files.size() - 1;
        parser->sheet.tracks.push_back(*track);
        parser->stored_number = track->number;
        track->number = -1;
    }
}

static void read_line(CueParser* parser, const std::string& line) {
    size_t at = 0;
    while (at < line.size() && is_blank(line[at])) at++;
    if (!strncasecmp(line.c_str() + at, "FILE", 4) &&
        (!line[at + 4] || is_blank(line[at + 4]) || line[at + 4] == '"'))
        return read_file_line(parser, line, at + 4);

    const std::string upper = ascii_upper(line);
    const char* text = upper.c_str();
    char type[32];
    long number, minutes, seconds, frames;
    u32 sectors;
    if (sscanf(text, " TRACK %ld %31s", &number, type) == 2) {
        expect_new_track(parser);
        parser->track.number = number > 0 && number <= TRACKS_MAX ? (i32)number : -1;
        parser->track.audio = strstr(type, "AUDIO") != nullptr;
    } else if (sscanf(text, " PREGAP %ld:%ld:%ld", &minutes, &seconds, &frames) == 3) {
        if (parser->track.number > 0 && read_time(parser, minutes, seconds, frames, &sectors))
            parser->track.pregap = sectors;
    } else if (sscanf(text, " POSTGAP %ld:%ld:%ld", &minutes, &seconds, &frames) == 3) {
        if (parser->stored_number > 0 && read_time(parser, minutes, seconds, frames, &sectors))
            parser->sheet.tracks.back().postgap = sectors;
    } else if (sscanf(text, " INDEX %ld %ld:%ld:%ld", &number, &minutes, &seconds, &frames) == 4) {
        const bool counts =
            parser->track.number > 0 && !parser->sheet.files.empty() && (number == 0 || number == 1);
        if (counts && read_time(parser, minutes, seconds, frames, &sectors))
            read_index(parser, number, sectors);
    }
}

int cue_file_is_only_audio(const std::vector<CueTrack>& tracks, u64 file_index) {
    int audio = 0;
    for (const CueTrack& track : tracks) {
        if (track.file_index != file_index) continue;
        if (!track.audio) return 0;
        audio = 1;
    }
    return audio;
}

// A track that starts past its file's end would be silence, or another track's sectors.
static int tracks_lie_in_files(const CueSheet& sheet) {
    for (size_t i = 0; i < sheet.files.size(); i++) {
        DiscTrackFile file;
        const int only_audio = cue_file_is_only_audio(sheet.tracks, i);
        if (!sheet.files[i].binary || !disc_track_file_open(&file, sheet.files[i].path, only_audio)) continue;
        close(file.file);
        for (const CueTrack& track : sheet.tracks)
            if (track.file_index == i && std::max(track.index1, track.index0) >= file.sector_count) return 0;
    }
    return 1;
}

CueSheet cue_parse(const fs::path& path) {
    CueParser parser{};
    std::error_code error;
    if (fs::file_size(path, error) > SHEET_BYTES_MAX || error) return {};
    std::ifstream stream(path, std::ios::binary);
    if (!stream) return {};
    parser.sheet.read = 1;
    parser.folder = path.parent_path();
    expect_new_track(&parser);

    const std::string byte_order_mark = "\xEF\xBB\xBF";
    std::string line;
    for (; std::getline(stream, line); parser.line++) {
        if (!parser.line && line.starts_with(byte_order_mark)) line.erase(0, byte_order_mark.size());
        if (line.ends_with('\r')) line.pop_back();
        read_line(&parser, line);
        if (parser.sheet.files.size() > TRACKS_MAX || parser.sheet.tracks.size() > TRACKS_MAX) {
            parser.sheet.bad_position = 1;
            return parser.sheet;
        }
    }
    return parser.sheet;
}

int cue_sheet_is_complete(const CueSheet& sheet) {
    return sheet.read && !sheet.bad_position && !sheet.files.empty() &&
           std::all_of(sheet.files.begin(), sheet.files.end(),
                       [](const CueFile& file) { return file.binary && file.exists; }) &&
           tracks_lie_in_files(sheet);
}

int cue_sheet_has_non_binary_file(const CueSheet& sheet) {
    return std::any_of(sheet.files.begin(), sheet.files.end(),
                       [](const CueFile& file) { return !file.binary; });
}

u64 cue_sheet_first_data_file(const CueSheet& sheet) {
    for (const CueTrack& track : sheet.tracks)
        if (!track.audio && track.file_index < sheet.files.size()) return track.file_index;
    return 0;
}
