#include "mods/mods_log.h"

#include "base/file_content.h"
#include "base/osd.h"
#include "base/replace_file.h"
#include "base/types.h"
#include "mods/packages/plan.h"

#include <cstdio>

#include <fmt/format.h>

namespace fs = std::filesystem;

enum : u32 { FIRST_FRAME = 200 }; // gamepads and the window have had their say
enum : i32 { SHOWN_MS = 8000 };

static struct {
    fs::path path;
    std::string lines;
    std::string news; // that needn't be shown again
    u32 mods, translations;
    bool all_off;
    bool shown = true;
    u32 frames;
} record;

static void save() {
    std::error_code error;
    if (record.path.empty()) return;
    if (record.lines.empty()) {
        fs::remove(record.path, error);
        return;
    }
    fs::create_directories(record.path.parent_path(), error);
    const std::string reason = replace_file(record.path, record.lines, false);
    if (!reason.empty())
        fprintf(stderr, "vantrel: %s not written: %s\n", record.path.c_str(), reason.c_str());
}

void begin_mods_log(const fs::path& mods) {
    record = {};
    record.path = mods / "log.txt";
    save();
}

void log_unused(const std::string& line) {
    record.lines += line + "\n";
    save();
}

void report_unusable(Unusable what, const std::string& line) {
    fprintf(stderr, "vantrel: %s\n", line.c_str());
    (what == Unusable::translation ? record.translations : record.mods)++;
    record.all_off |= what == Unusable::all_mods;
    record.shown = false;
    log_unused(line);
}

static fs::path told_path() { return record.path.parent_path() / "cache/left_out.txt"; }

void report_left_out(const std::string& game, const std::vector<std::string>& reasons) {
    const std::string told = "\n" + file_content(told_path());
    for (const std::string& reason : reasons) {
        const std::string line = "mod left out: " + reason, news = game + ": " + reason + "\n";
        if (told.find("\n" + news) == told.npos) {
            report_unusable(Unusable::mod, line);
            record.news += news;
        } else {
            printf("vantrel: %s\n", line.c_str());
            log_unused(line);
        }
    }
}

// Without this file the player is only told again.
static void remember_news() {
    if (record.news.empty()) return;
    std::error_code error;
    fs::create_directories(told_path().parent_path(), error);
    replace_file(told_path(), file_content(told_path()) + record.news, false);
}

void report_misfit(const ModPlanWrite& write, const std::string& place) {
    report_unusable(Unusable::all_mods,
                    fmt::format("all mods are off: {}/{} expects other bytes at {} than this game has",
                                write.package_id, write.feature_id, place));
}

static std::string counted(u32 count, const char* what) {
    return count ? fmt::format("{} {}{}", count, what, count > 1 ? "s" : "") : "";
}

void show_unusable() {
    if (record.frames < FIRST_FRAME) record.frames++;
    if (record.shown || record.frames < FIRST_FRAME) return;
    record.shown = true;
    const std::string mods = counted(record.mods, "mod"),
                      translations = counted(record.translations, "translation");
    const std::string both = mods + (mods.empty() || translations.empty() ? "" : " and ") + translations;
    const std::string text = record.all_off ? "All mods are off" : both + " couldn't be used";
    osd_show_toast((text + ": mods/log.txt").c_str(), SHOWN_MS);
    remember_news();
}
