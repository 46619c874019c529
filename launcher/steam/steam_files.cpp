/*
 * Reads files whole, copies them, and replaces them by way of a second file. New content goes
 * completely into a neighbour that carries the launcher's id in its name, and only then takes the
 * old file's place, so a failure on the way leaves the old content standing. Making a backup is a
 * separate call, which has to come before the write.
 */
#include "steam/steam_files.h"

#include "work/files.h"
#include "work/hub.h"

#include <unistd.h>

namespace cvf::hub {

namespace fs = std::filesystem;

static fs::path Beside(const fs::path& path, const char* ending) {
    return path.string() + "." + Hub().id + ending;
}

// Only a name that isn't there is missing: whatever else can't be read may hold the player's games.
SteamFile ReadSteamFile(const fs::path& path, std::string& content) {
    std::error_code error;
    content.clear();
    // The link itself is asked, not its target, so a link that leads nowhere counts as unreadable
    // and not as missing.
    if (fs::symlink_status(path, error).type() == fs::file_type::not_found) return SteamFile::Missing;
    if (!fs::is_regular_file(path, error)) return SteamFile::Unreadable;
    FILE* file = OpenFile(path, "rb");
    if (!file) return SteamFile::Unreadable;
    char block[65536];
    while (const size_t count = fread(block, 1, sizeof block, file)) content.append(block, count);
    const bool failed = ferror(file);
    fclose(file);
    return failed ? SteamFile::Unreadable : SteamFile::Read;
}

void BackUpSteamFile(const fs::path& path) {
    std::error_code ignored;
    fs::copy_file(path, Beside(path, "-backup"), fs::copy_options::overwrite_existing, ignored);
}

bool WriteSteamFile(const fs::path& path, std::string_view content) {
    const fs::path fresh = Beside(path, "-new");
    FILE* file = OpenFile(fresh, "wb");
    if (!file) return false;
    bool written = fwrite(content.data(), 1, content.size(), file) == content.size();
    written = fflush(file) == 0 && fsync(fileno(file)) == 0 && written;
    // Closing stands before `written` in the condition, so the file is closed even when an earlier
    // step failed.
    written = fclose(file) == 0 && written;
    std::error_code error;
    const fs::file_status old = fs::status(path, error);
    // The replacement is a new file, so it is given the permissions of the one it replaces.
    if (fs::exists(old)) fs::permissions(fresh, old.permissions(), error);
    if (written && RenameFile(fresh, path)) return true;
    RemoveFile(fresh);
    return false;
}

} // namespace cvf::hub
