#include "work/web_cache.h"

#include "work/download.h"
#include "work/json.h"

#include "base/file_content.h"
#include "base/replace_file.h"

#include <algorithm>
#include <chrono>
#include <cstdio>
#include <filesystem>

namespace cvf::hub {

// A cache that can't be written only costs another download.
static void SaveCacheFile(const std::filesystem::path& path, const std::string& bytes) {
    std::error_code ignored;
    std::filesystem::create_directories(path.parent_path(), ignored);
    replace_file(path, bytes);
}

static bool Decode(const std::string& bytes, Picture* out) {
    return DecodeImageRgba(bytes, &out->width, &out->height, &out->rgba);
}

bool ReadPicture(const std::string& path, Picture* out) { return Decode(file_content(path), out); }

// Addresses may end in anything, so the file is named after what it holds.
bool FetchPicture(const std::string& stem, const std::string& url, const WebAccess& web, Picture* out) {
    if (ReadPicture(stem + ".png", out) || ReadPicture(stem + ".jpg", out)) return true;
    std::string bytes;
    if (!web.online || url.empty() || !Download(url, bytes, web.stop).empty()) return false;
    if (!Decode(bytes, out)) return false;
    SaveCacheFile(stem + (bytes.starts_with("\x89PNG") ? ".png" : ".jpg"), bytes);
    return true;
}

static std::string Date(const std::string& time) {
    static const char* const months[] = {"Jan", "Feb", "Mar", "Apr", "May", "Jun",
                                         "Jul", "Aug", "Sep", "Oct", "Nov", "Dec"};
    int year, month, day;
    if (sscanf(time.c_str(), "%4d-%2d-%2d", &year, &month, &day) != 3 || month < 1 || month > 12) return "";
    return std::to_string(day) + " " + months[month - 1] + " " + std::to_string(year);
}

bool ParseProject(const std::string& document, ProjectFacts* out) {
    JsonValue root;
    if (!ParseJson(document, &root) || JsonMemberString(root.members, "full_name").empty()) return false;
    *out = {ProjectFacts::Known, JsonMemberString(root.members, "description"),
            Date(JsonMemberString(root.members, "pushed_at"))};
    for (char& letter : out->description)
        if ((unsigned char)letter < ' ') letter = ' ';
    const JsonValue* stars = FindJsonMember(root.members, "stargazers_count");
    if (stars && stars->kind == JsonKind::Number) out->stars = (int)std::clamp(stars->number, -1.0, 1e9);
    return true;
}

static bool IsFresh(const std::string& path) {
    std::error_code error;
    const auto written = std::filesystem::last_write_time(path, error);
    return !error && std::filesystem::file_time_type::clock::now() - written < std::chrono::hours(24);
}

ProjectFacts FetchProject(const std::string& path, const std::string& url, const WebAccess& web) {
    ProjectFacts facts;
    const bool known = ParseProject(file_content(path), &facts);
    if (known && IsFresh(path)) return facts;
    std::string document;
    if (web.online && Download(url, document, web.stop).empty() && ParseProject(document, &facts))
        SaveCacheFile(path, document);
    else if (!known)
        facts.state = ProjectFacts::Unreachable;
    return facts;
}

} // namespace cvf::hub
