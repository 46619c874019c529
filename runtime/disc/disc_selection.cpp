// Looks at the files beside the one the player named: a cue sheet knows more tracks than its data file.
#include "disc/disc_selection.h"

#include "base/host_services.h"
#include "disc/cue_sheet.h"

#include <strings.h>

#include <functional>

namespace fs = std::filesystem;

char savestate_disc_token[16];
std::string savestate_disc_serial;

static const char* const DATA_FILE_EXTENSIONS[] = {".bin", ".img", ".iso", ".car"};

int path_has_extension(const fs::path& path, const char* extension) {
    return !strcasecmp(path.extension().c_str(), extension);
}

static int has_data_file_extension(const fs::path& path) {
    for (const char* extension : DATA_FILE_EXTENSIONS)
        if (path_has_extension(path, extension)) return 1;
    return 0;
}

// On an error the path goes on as it was given, so the selection still names something to mount.
static fs::path path_absolute_or_same(const fs::path& path) {
    std::error_code error;
    fs::path absolute = absolute_path(path, error);
    return error ? path : absolute;
}

static int paths_same_file(const fs::path& a, const fs::path& b) {
    std::error_code error;
    // equivalent() sees through links but answers false when a file is missing; then the plain
    // text decides, with parts such as "./" removed.
    return fs::equivalent(a, b, error) || a.lexically_normal() == b.lexically_normal();
}

static int is_file(const fs::path& path) {
    std::error_code error;
    return fs::exists(path, error) && !fs::is_directory(path, error);
}

static std::string quoted_name(const fs::path& path) { return '"' + path.filename().string() + '"'; }

// The first entry beside `path`, in the folder's order, that satisfies the test; empty when none does.
static fs::path find_neighbour(const fs::path& path, const std::function<bool(const fs::path&)>& wanted) {
    std::error_code error;
    for (fs::directory_iterator entry(path.parent_path(), error), end; !error && entry != end;
         entry.increment(error))
        if (wanted(entry->path())) return entry->path();
    return {};
}

// An incomplete sheet is turned down even if it names the file, so resolve_data_file keeps the
// requested file rather than switch to it.
static int cue_sheet_covers_file(const fs::path& data_file, const fs::path& cue) {
    const CueSheet sheet = cue_parse(cue);
    if (!cue_sheet_is_complete(sheet)) return 0;
    for (const CueFile& file : sheet.files)
        if (paths_same_file(file.path, data_file)) return 1;
    return 0;
}

// When no sheet covers the file, the selection stays as disc_resolve_image_path filled it and the
// file is mounted by itself.
static void resolve_data_file(DiscImageSelection* selection) {
    const fs::path& requested = selection->requested_path;
    fs::path cue = requested;
    cue.replace_extension(".cue");
    // The sheet of the same name goes first because a folder's order is arbitrary. For "game
    // (Track 2).bin" there may be no "game (Track 2).cue"; the search then finds a "game.cue" that
    // lists the file.
    if (!cue_sheet_covers_file(requested, cue))
        cue = find_neighbour(requested, [&](const fs::path& entry) {
            return path_has_extension(entry, ".cue") && cue_sheet_covers_file(requested, entry);
        });
    if (cue.empty()) return;

    const CueSheet sheet = cue_parse(cue);
    selection->mount_path = path_absolute_or_same(cue);
    // The match above means that the sheet has a file to index. This path can differ from the
    // request: naming a music track's file still yields the file of the data track.
    selection->data_path = sheet.files[cue_sheet_first_data_file(sheet)].path;
    selection->full_cue = selection->switched_to_cue = 1;
    if (sheet.tracks.size() > 1)
        selection->notice = "Mounting " + quoted_name(selection->mount_path) + " instead of " +
                            quoted_name(requested) + " so the disc's " + std::to_string(sheet.tracks.size()) +
                            " tracks (including CD audio) are available.";
}

// Goes from the surest choice to the loosest: the sheet's own data file, another binary file it
// names, a file that shares the sheet's name. Empty when nothing fits.
static fs::path find_fallback(const CueSheet& sheet, const fs::path& cue) {
    if (!sheet.files.empty()) {
        const CueFile& data_file = sheet.files[cue_sheet_first_data_file(sheet)];
        if (data_file.binary && data_file.exists) return data_file.path;
    }
    for (const CueFile& file : sheet.files)
        if (file.binary && file.exists) return file.path;
    for (const char* extension : DATA_FILE_EXTENSIONS) {
        fs::path sibling = cue;
        sibling.replace_extension(extension);
        if (is_file(sibling)) return sibling;
    }
    // Catches what the loop misses where file names are case-sensitive, such as "Game.BIN" beside
    // "Game.cue"; the stem must still match exactly.
    return find_neighbour(cue, [&](const fs::path& entry) {
        return entry.stem() == cue.stem() && has_data_file_extension(entry) && is_file(entry);
    });
}

// Each text continues the sentence that resolve_cue begins with the sheet's name, hence the
// leading space. Missing files are listed only after the other reasons are ruled out.
static std::string explain_unusable_cue(const CueSheet& sheet) {
    if (!sheet.read) return " could not be read.";
    if (sheet.files.empty()) return " names no FILE.";
    if (cue_sheet_has_non_binary_file(sheet))
        return " references a non-BINARY track payload (WAVE/MP3), which has no fixed sector geometry and cannot be mounted.";
    std::string missing;
    for (const CueFile& file : sheet.files)
        if (!file.exists) missing += (missing.empty() ? "\"" : ", \"") + file.name + '"';
    return " references files that are not next to it: " + missing + ".";
}

static void resolve_cue(DiscImageSelection* selection) {
    const fs::path& requested = selection->requested_path;
    const CueSheet sheet = cue_parse(requested);
    if (cue_sheet_is_complete(sheet)) {
        selection->full_cue = 1;
        selection->data_path = sheet.files[cue_sheet_first_data_file(sheet)].path;
        return;
    }
    const fs::path fallback = find_fallback(sheet, requested);
    // The paths go on naming the cue sheet and the flags stay 0, so only the notice tells that it
    // is unusable.
    if (fallback.empty()) {
        selection->notice = "The cue sheet " + quoted_name(requested) + explain_unusable_cue(sheet);
        return;
    }
    selection->mount_path = selection->data_path = path_absolute_or_same(fallback);
    selection->cue_fallback = 1;
    selection->notice = "The cue sheet " + quoted_name(requested) +
                        " does not resolve to a usable BINARY payload; falling back to " +
                        quoted_name(selection->mount_path) +
                        ". CD audio tracks described by the cue will not be available.";
}

DiscImageSelection disc_resolve_image_path(const fs::path& path) {
    // Flags start at 0 and the three paths at the requested file; the resolvers overwrite them
    // only when they find something. Other extensions, such as .chd, pass through unchanged.
    DiscImageSelection selection{};
    selection.requested_path = selection.mount_path = selection.data_path = path_absolute_or_same(path);
    if (path_has_extension(path, ".cue"))
        resolve_cue(&selection);
    else if (has_data_file_extension(path))
        resolve_data_file(&selection);
    return selection;
}
