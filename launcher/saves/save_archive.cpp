#include "saves/save_archive.h"

#include "work/files.h"

#include <algorithm>
#include <archive.h>
#include <archive_entry.h>
#include <clocale>
#include <cstdlib>
#include <fcntl.h>
#include <memory>
#include <sys/stat.h>
#include <unistd.h>

namespace cvf {

namespace fs = std::filesystem;

// libarchive translates names from and to the thread's locale.
class Names {
  public:
    explicit Names(const char* locale = "C.UTF-8")
        : used(newlocale(LC_CTYPE_MASK, locale, nullptr)), before(uselocale(used)) {}
    ~Names() {
        uselocale(before);
        if (used) freelocale(used);
    }
    Names(const Names&) = delete;

  private:
    locale_t used, before;
};

// A name from an old system may be no UTF-8. In the plain locale its bytes go into the zip as they are, and
// nothing there says that they mean UTF-8.
static const char* LocaleOf(const fs::path& name) {
    const Names utf8;
    return mbstowcs(nullptr, name.c_str(), 0) == (size_t)-1 ? "C" : "C.UTF-8";
}

// A linked folder holds saves like any other, unless it is one of those that it lies in.
static bool LeadsBack(const fs::path& folder) {
    std::error_code ignored;
    for (fs::path above = folder; above.has_relative_path();) {
        above = above.parent_path();
        if (fs::equivalent(folder, above, ignored)) return true;
    }
    return false;
}

std::optional<std::vector<fs::path>> FilesBelow(const fs::path& folder, const PathFilter& filter) {
    std::vector<fs::path> paths;
    std::error_code error, ignored;
    const auto links = fs::directory_options::follow_directory_symlink;
    for (fs::recursive_directory_iterator each(folder, links, error), end; !error && each != end;
         each.increment(error)) {
        const fs::path path = each->path().lexically_relative(folder);
        if (!filter(path) || (each->is_symlink(ignored) && LeadsBack(each->path())))
            each.disable_recursion_pending();
        else if (each->is_regular_file(ignored))
            paths.push_back(path);
    }
    if (error) return std::nullopt;
    std::ranges::sort(paths);
    return paths;
}

static bool ReadWhole(const std::string& path, std::string& content) {
    FILE* file = OpenFile(path, "rb");
    if (!file) return false;
    char block[1 << 14];
    while (const size_t count = fread(block, 1, sizeof(block), file)) content.append(block, count);
    const bool whole = !ferror(file);
    fclose(file);
    return whole;
}

// The size stands before the content, so a file that a game changes meanwhile is read first.
static bool AddFile(archive* zip, const fs::path& folder, const fs::path& path) {
    std::string content;
    struct stat status;
    const std::string from = folder / path;
    if (stat(from.c_str(), &status) != 0) return errno == ENOENT; // a game's temporary file
    if (!ReadWhole(from, content)) return false;
    const std::unique_ptr<archive_entry, decltype(&archive_entry_free)> entry(archive_entry_new(),
                                                                              archive_entry_free);
    archive_entry_set_pathname(entry.get(), path.c_str());
    archive_entry_set_filetype(entry.get(), AE_IFREG);
    archive_entry_set_perm(entry.get(), 0644);
    archive_entry_set_mtime(entry.get(), status.st_mtime, 0);
    archive_entry_set_size(entry.get(), (la_int64_t)content.size());
    const Names names(LocaleOf(path));
    if (archive_write_header(zip, entry.get()) < ARCHIVE_WARN) return false;
    return content.empty() ||
           archive_write_data(zip, content.data(), content.size()) == (la_ssize_t)content.size();
}

bool WriteZip(int file, const fs::path& folder, const std::vector<fs::path>& paths) {
    const std::unique_ptr<archive, decltype(&archive_write_free)> zip(archive_write_new(),
                                                                      archive_write_free);
    if (archive_write_set_format_zip(zip.get()) != ARCHIVE_OK ||
        archive_write_open_fd(zip.get(), file) != ARCHIVE_OK)
        return false;
    for (const fs::path& path : paths)
        if (!AddFile(zip.get(), folder, path)) return false;
    return archive_write_close(zip.get()) == ARCHIVE_OK;
}

// With its time, by which the game's menu of save states tells them apart.
static bool UnpackFile(archive* reader, archive_entry* entry, const fs::path& to) {
    std::error_code ignored;
    fs::create_directories(to.parent_path(), ignored);
    const int file = open(to.c_str(), O_WRONLY | O_CREAT | O_EXCL | O_CLOEXEC, 0644);
    if (file < 0) return false;
    const bool written = archive_read_data_into_fd(reader, file) == ARCHIVE_OK;
    const timespec times[] = {{0, UTIME_OMIT}, {archive_entry_mtime(entry), 0}};
    if (archive_entry_mtime_is_set(entry)) futimens(file, times);
    const bool safe = written && fsync(file) == 0;
    return close(file) == 0 && safe;
}

static bool UnpackEntry(archive* reader, archive_entry* entry, const fs::path& folder,
                        const PathFilter& filter) {
    const char* name = archive_entry_pathname(entry);
    if (name && !*name) return false;
    fs::path path = fs::path(name ? name : "save with an unreadable name").lexically_normal();
    for (int number = 2; !name && fs::exists(folder / path); number++) // earlier versions wrote such names
        path = "save with an unreadable name " + std::to_string(number);
    if (path.is_absolute() || *path.begin() == "..") return false;
    if (archive_entry_filetype(entry) == AE_IFDIR) return true;
    if (archive_entry_filetype(entry) != AE_IFREG || archive_entry_hardlink(entry)) return false;
    return !filter(path) || UnpackFile(reader, entry, folder / path);
}

// Two empty blocks end a tar. Without them it was cut off, perhaps just between two files.
static bool HasTarEnd(const std::string& path) {
    char end[1024];
    FILE* file = OpenFile(path, "rb");
    if (!file) return false;
    const bool read = fseek(file, -(long)sizeof(end), SEEK_END) == 0 && fread(end, sizeof(end), 1, file) == 1;
    fclose(file);
    return read && std::ranges::all_of(end, [](char byte) { return byte == 0; });
}

// The backup of a folder in which nothing but the cache was; libarchive knows no such archives.
static bool IsEmptyZip(const std::string& path) {
    std::string content;
    return FileSize(path) == 22 && ReadWhole(path, content) && content == "PK\5\6" + std::string(18, '\0');
}

bool UnpackArchive(const std::string& path, const fs::path& folder, const PathFilter& filter) {
    if (IsEmptyZip(path)) return true;
    const Names names;
    const std::unique_ptr<archive, decltype(&archive_read_free)> reader(archive_read_new(),
                                                                        archive_read_free);
    archive_read_support_format_zip_seekable(reader.get()); // needs the list at the end, so a whole file
    archive_read_support_format_tar(reader.get());
    if (archive_read_open_filename(reader.get(), path.c_str(), 1 << 16) != ARCHIVE_OK) return false;
    archive_entry* entry = nullptr;
    int result, count = 0;
    while ((result = archive_read_next_header(reader.get(), &entry)) == ARCHIVE_OK ||
           result == ARCHIVE_WARN) {
        if (!UnpackEntry(reader.get(), entry, folder, filter)) return false;
        count++;
    }
    const bool is_zip = (archive_format(reader.get()) & ARCHIVE_FORMAT_BASE_MASK) == ARCHIVE_FORMAT_ZIP;
    return result == ARCHIVE_EOF && (is_zip || (count > 0 && HasTarEnd(path)));
}

} // namespace cvf
