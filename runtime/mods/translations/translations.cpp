// Chooses the language, loads its tables, and tells translators what was seen.
#include "mods/translations/translations.h"

#include "base/environment.h"
#include "base/json_text.h"
#include "base/replace_file.h"
#include "gpu/gpu.h"
#include "mods/translations/tables.h"
#include "processor/hooks.h"

#include <algorithm>
#include <cinttypes>

// Keeps the translation tables and the record of seen texts, and decides whether the hooks that
// use them are installed. xlate_init just notes the folder and the language; the files are read by
// the next xlate_set_language or by the "reload" command, which both go through load_tables.
// Loading swaps the tables as a whole, works out whether there is something to apply, and connects
// or disconnects the function-entry hook and the VRAM callback to match. The functions here work
// on the tables with xlate_mutex held; the two that produce output for translators merely try for
// it and give up when it is taken.
std::mutex xlate_mutex;
TranslationTables xlate_tables;
std::map<u64, CaptureRecord> xlate_captured;
std::atomic<bool> xlate_apply, xlate_capture;
std::atomic<u64> xlate_calls, xlate_hits;

static std::string current_language = "en";
static std::filesystem::path folder; // empty: no translation files
// Cleared by xlate_init, so that the next xlate_set_language reads the files even when the
// language is the same as before.
static bool is_loaded;

// The caller holds xlate_mutex. The old rows go together with their patched, done and applied
// marks, whereas xlate_captured stays, so texts seen before a reload can still be listed.
static void load_tables() {
    // A reference and not a copy, so the tests further down see the rows that are read in between.
    const TranslationTables& tables = xlate_tables;
    std::error_code ignored;
    is_loaded = true;
    const bool exists = !folder.empty() && std::filesystem::exists(folder, ignored);
    xlate_tables = exists ? read_translations(folder, current_language) : TranslationTables();
    // One row of one kind is enough: a folder that yields nothing but separators still turns
    // translation on.
    xlate_apply = !is_language_off(current_language) &&
                  !(tables.entries.empty() && tables.labels.empty() && tables.vram_patches.empty() &&
                    tables.messages.empty() && tables.separators.empty());
    // Capturing needs the hook too, even when the language is off or the tables are empty.
    const auto watch = xlate_apply || xlate_capture ? watch_function_entries : unwatch_function_entries;
    watch(xlate_function_entry_hook);
    vram_uploaded = xlate_apply && !tables.vram_patches.empty() ? xlate_on_vram_upload : nullptr;
    if (exists)
        fprintf(
            stderr,
            "[xlate] loaded %u entries + %zu glyph-labels + %zu vram-patches + %zu msg-inplace from %u file(s) in %s (lang=%s apply=%s)\n",
            tables.entry_rows, tables.labels.size(), tables.vram_patches.size(), tables.messages.size(),
            tables.files, folder.c_str(), current_language.c_str(), xlate_apply ? "on" : "off");
}

void xlate_init(const std::filesystem::path& base, const std::string& language) {
    const std::lock_guard lock(xlate_mutex);
    const char* const chosen = env_text("PSX_LANG");
    // Without PSX_LANG an empty argument keeps the language that was set before, at first "en".
    if (chosen || !language.empty()) current_language = chosen ? chosen : language;
    if (!base.empty()) folder = base / "translations";
    // The first character decides: "1" and "10" both turn capturing on, while "yes" leaves it as
    // it was.
    if (const char* capture = env_text("PSX_XLATE_CAPTURE"); capture && (*capture == '0' || *capture == '1'))
        xlate_capture = *capture == '1';
    is_loaded = false; // the player's settings may name another language
}

// While PSX_LANG is set it replaces the argument here as well, so later calls find the language
// unchanged and do not load again. Unlike in xlate_init, an empty argument is taken as the new
// language.
void xlate_set_language(const std::string& language) {
    const std::lock_guard lock(xlate_mutex);
    const char* const chosen = env_text("PSX_LANG");
    const std::string wanted = chosen ? chosen : language;
    if (is_loaded && wanted == current_language) return;
    current_language = wanted;
    load_tables();
}

// For translators.

static const char* yes(bool value) { return value ? "true" : "false"; }

template <class Rows> static size_t count_patched(const Rows& rows) {
    return (size_t)std::count_if(rows.begin(), rows.end(), [](const auto& row) { return row.patched; });
}

static int print_statistics(JsonText& out) {
    const TranslationTables& tables = xlate_tables;
    const size_t labels = count_patched(tables.labels), messages = count_patched(tables.messages);
    // Counts writes, not patches: one picture that was written over three times adds 3, so the sum
    // can exceed the number of patches.
    u64 pictures = 0;
    for (const VramPatch& patch : tables.vram_patches) pictures += patch.applied;
    out.add(
        "{\"lang\":\"%s\",\"apply\":%s,\"capture\":%s,\"table_entries\":%zu,\"distinct_captured\":%zu,\"calls\":%" PRIu64
        ",\"hits\":%" PRIu64
        ",\"glyph_labels\":%zu,\"glyph_patched\":%zu,\"glyph_pending\":%zu,\"vram_patches\":%zu,\"vram_applied\":%" PRIu64
        ",\"msg_inplace\":%zu,\"msg_inplace_patched\":%zu,\"msg_inplace_pending\":%zu}",
        json_escape(current_language).c_str(), yes(xlate_apply), yes(xlate_capture), tables.entries.size(),
        xlate_captured.size(), xlate_calls.load(), xlate_hits.load(), tables.labels.size(), labels,
        tables.labels.size() - labels, tables.vram_patches.size(), pictures, tables.messages.size(), messages,
        tables.messages.size() - messages);
    return out.end("");
}

static int print_labels(JsonText& out) {
    out.add("[");
    // Becomes a comma once a row has been accepted, so a row that add() turns down does not leave
    // a stray comma at the start.
    const char* between = "";
    for (const GlyphLabel& label : xlate_tables.labels)
        if (out.add("%s{\"addr\":\"%08x\",\"width\":%u,\"patched\":%s,\"en\":\"%s\"}", between, label.address,
                    label.width, yes(label.patched), json_escape(label.text).c_str()))
            between = ",";
    return out.end("]");
}

static int patch_pictures(JsonText& out) {
    // With the last argument true the rectangle is not looked at, hence the zeros. Writing comes
    // before listing, so the counts below include this pass.
    const int written = xlate_apply ? xlate_apply_vram_patches(0, 0, 0, 0, true) : 0;
    out.add("{\"applied_now\":%d,\"patches\":[", written);
    const char* between = "";
    for (const VramPatch& patch : xlate_tables.vram_patches)
        if (out.add("%s{\"x\":%d,\"y\":%d,\"w\":%d,\"h\":%d,\"applied\":%" PRIu64 "}", between, patch.x,
                    patch.y, patch.w, patch.h, patch.applied))
            between = ",";
    return out.end("]}");
}

static int print_captured(JsonText& out, bool all) {
    out.add("[");
    const char* between = "";
    for (const auto& [hash, record] : xlate_captured) {
        // Judged by the tables as they are now: a text captured without a translation counts as
        // translated once a reload has brought one.
        const bool translated = xlate_tables.entries.contains(hash);
        if (translated && !all) continue;
        std::string hex;
        // High half of the byte first, so 0x8A becomes "8a".
        for (u8 byte : record.bytes) hex += {"0123456789abcdef"[byte >> 4], "0123456789abcdef"[byte & 15]};
        if (out.add("%s{\"hash\":\"%016" PRIx64
                    "\",\"addr\":\"%08x\",\"pc\":\"%08x\",\"ra\":\"%08x\",\"len\":%zu,\"count\":%" PRIu64
                    ",\"term\":\"%s\",\"xl\":%s,\"hex\":\"%s\"}",
                    between, hash, record.address, record.function, record.return_address,
                    record.bytes.size(), record.count, record.end == TextEnd::ffff ? "ffff" : "nul",
                    yes(translated), hex.c_str()))
            between = ",";
    }
    return out.end("]");
}

int xlate_command(const char* command, char* buffer, int size) {
    if (!buffer || size <= 0) return 0;
    const std::unique_lock lock(xlate_mutex, std::try_to_lock); // a game that hangs may hold it for ever
    if (!lock) return 0;
    const std::string name = command ? command : "stats";
    JsonText out = {buffer, size, 2};
    buffer[0] = 0;
    if (name == "stats") return print_statistics(out);
    if (name == "glyph") return print_labels(out);
    if (name == "vpatch") return patch_pictures(out);
    if (name != "reload") return print_captured(out, name != "todo");
    // Reads the files again in the current language, without the shortcut that xlate_set_language
    // takes. The lock that load_tables needs is already held.
    load_tables();
    out.add("{\"reloaded\":true,\"entries\":%zu}", xlate_tables.entries.size());
    return out.end("");
}

void xlate_save_untranslated() {
    const std::unique_lock lock(xlate_mutex, std::try_to_lock); // as above
    if (!lock || !xlate_capture || folder.empty()) return;
    size_t size = 4;
    // Two hex digits a byte, plus 256 for the rest of a row, which takes fewer than 200 characters
    // even with the longest numbers. A text of 10 bytes reserves 276. Translated texts are counted
    // although they are not printed.
    for (const auto& [hash, record] : xlate_captured) size += 2 * record.bytes.size() + 256;
    std::string text(size, 0);
    JsonText out = {text.data(), (int)size, 2};
    text.resize((size_t)print_captured(out, false));
    const std::filesystem::path path = folder / "untranslated.json";
    // Not looked at afterwards: whether the file was written is judged by the reason that
    // replace_file returns.
    std::error_code error;
    std::filesystem::create_directories(folder, error);
    const std::string reason = replace_file(path, text + "\n");
    fprintf(stderr, "[xlate] %s %s%s\n", path.c_str(),
            reason.empty() ? "lists the texts that have no translation" : "not written: ", reason.c_str());
}
