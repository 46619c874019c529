/*
 * Finds the game's volume inside a disc image, walks its directories, and from there either reads
 * the title ID of the program in the root or copies out all the files it lists. OpenXdvdfsVolume
 * has to succeed first, because it sets the base from which sectors are counted and the place of
 * the root directory. All reads share the volume's one stream, so each is preceded by a seek to
 * its own sector. Extraction runs in two passes: List collects folders, files and their total
 * size, then Copy writes them.
 */
#include "other_launchers/ported_games/xbox360_disc.h"

#include "other_launchers/ported_games/console_numbers.h"
#include "other_launchers/ported_games/copy_stream.h"
#include "other_launchers/ported_games/xex.h"
#include "work/files.h"

#include <algorithm>
#include <cstring>
#include <filesystem>
#include <unordered_set>

namespace cvf {

namespace fs = std::filesystem;

static const uint64_t sector_size = 2048, descriptor_sector = 32;
// A plain volume, or the game's partition of a whole disc, which lies differently on each of its generations.
static const uint64_t bases[] = {0, 0x0FD90000, 0x02080000, 0x18300000};
static const char magic[] = "MICROSOFT*XBOX*MEDIA";
// 64 MiB. The size of a directory comes from the image itself, so this bounds the buffer that is
// allocated for it.
static const uint32_t directory_limit = 64 << 20;
static const int depth_limit = 32;

// A read past the end leaves the stream failed, and a failed stream ignores seeks, hence the
// clear. With base 0x02080000, sector 32 lies at 0x02080000 + 0x10000 = 0x02090000.
static std::istream& SeekSector(XdvdfsVolume& volume, uint64_t sector) {
    volume.image.clear();
    return volume.image.seekg((std::streamoff)(volume.base + sector * sector_size));
}

bool OpenXdvdfsVolume(XdvdfsVolume& volume, const std::string& path) {
    volume.image.open(path, std::ios::binary);
    uint8_t descriptor[32];
    for (const uint64_t base : bases) {
        volume.base = base;
        // An image too short for this base fails the read, and the next base is tried; the
        // comparison runs only on a descriptor that was read whole.
        if (!SeekSector(volume, descriptor_sector).read((char*)descriptor, sizeof descriptor) ||
            memcmp(descriptor, magic, 20) != 0)
            continue;
        volume.root_sector = LittleEndian(descriptor + 20, 4);
        volume.root_size = LittleEndian(descriptor + 24, 4);
        return true;
    }
    return false;
}

// The entries of a directory are a tree whose links count in units of four bytes.
bool ReadXdvdfsDirectory(std::vector<XdvdfsEntry>& entries, XdvdfsVolume& volume, uint32_t sector,
                         uint32_t size) {
    entries.clear();
    if (size == 0) return true;
    if (size > directory_limit) return false;
    std::vector<uint8_t> content(size);
    if (!SeekSector(volume, sector).read((char*)content.data(), size)) return false;
    // Offsets already taken. Without them a link back to an earlier entry would keep the loop
    // going forever.
    std::unordered_set<size_t> visited;
    std::vector<size_t> open = {0};
    while (!open.empty()) {
        const size_t at = open.back();
        open.pop_back();
        // Fourteen bytes come before the name: two links of 2, sector and size of 4 each,
        // attributes and name length of 1 each. They must fit before any of them is read.
        if (at + 14 > size || !visited.insert(at).second) continue;
        const uint8_t* entry = &content[at];
        const uint32_t left = LittleEndian(entry, 2), right = LittleEndian(entry + 2, 2);
        // Two links of 0xFFFF mark unused space. The name must also end inside the directory: at
        // 2030 of 2048 bytes, a name of 10 would end at 2054, so that entry is skipped.
        if ((left == 0xFFFF && right == 0xFFFF) || at + 14 + entry[13] > size) continue;
        entries.push_back({std::string(entry + 14, entry + 14 + entry[13]), LittleEndian(entry + 4, 4),
                           LittleEndian(entry + 8, 4), (entry[12] & 0x10) != 0});
        // Both 0 and 0xFFFF mean no child, as offset 0 is the tree's own root. A link of 9 leads
        // to byte 36.
        if (left && left != 0xFFFF) open.push_back(left * 4);
        if (right && right != 0xFFFF) open.push_back(right * 4);
    }
    return true;
}

uint32_t Xbox360DiscTitleId(const std::string& path) {
    XdvdfsVolume volume;
    std::vector<XdvdfsEntry> root;
    if (!OpenXdvdfsVolume(volume, path) ||
        !ReadXdvdfsDirectory(root, volume, volume.root_sector, volume.root_size))
        return 0;
    for (const XdvdfsEntry& entry : root) {
        if (entry.is_directory || !IsDefaultXex(entry.name)) continue;
        // The program's header is read from the stream's current place, so the seek has to come
        // first.
        return ReadXexTitleId(SeekSector(volume, entry.sector), entry.size);
    }
    return 0;
}

// First lists everything that is to be written, then copies it, so that nothing is written of an image that
// can't be read whole.
class DiscExtraction {
  public:
    DiscExtraction(Task& task, XdvdfsVolume& volume, uint64_t image_size)
        : task(task), volume(volume), image_size(image_size) {}

    std::string List(const fs::path& folder, uint32_t sector, uint32_t size, int depth) {
        if (task.cancel) return "Cancelled.";
        // Empty directories aren't remembered by sector, since they hold nothing that could lead
        // back. A directory met again or nested too deep is left out without failing the whole
        // listing.
        if (depth > depth_limit || (size && !listed.insert(sector).second)) return "";
        std::vector<XdvdfsEntry> entries;
        if (!ReadXdvdfsDirectory(entries, volume, sector, size))
            return EndedEarly(folder.empty() ? "its list of files" : folder.filename().string());
        folders.push_back(folder);
        for (const XdvdfsEntry& entry : entries) {
            if (!IsPlainName(entry.name)) continue;
            const fs::path target = folder / entry.name;
            std::string failure;
            if (entry.is_directory)
                failure = List(target, entry.sector, entry.size, depth + 1);
            else {
                files.push_back({target, entry.sector, entry.size});
                total += entry.size;
                // Ten entries that all claim the same 1 GB of an 8 GB image are stopped at the
                // ninth.
                if (total > image_size) failure = EndedEarly(entry.name); // or files that share sectors
            }
            if (!failure.empty()) return failure;
        }
        return "";
    }

    std::string Copy(const fs::path& destination) {
        std::error_code error; // the files in it tell the player
        for (const fs::path& folder : folders) fs::create_directories(destination / folder, error);
        task.done = 0;
        task.total = (long long)total;
        for (const File& file : files) {
            const std::string failure = CopyFile(file, destination / file.path);
            if (!failure.empty()) return failure;
        }
        return "";
    }

  private:
    struct File {
        fs::path path;
        uint32_t sector, size;
    };

    static std::string EndedEarly(const std::string& name) {
        return "The disc image ended early while reading " + name + ".";
    }

    // Keeps a name to a single path component: with "/" in it, joining it to the folder could lead
    // elsewhere. The cast keeps bytes from 0x80 up from counting as negative and being refused as
    // control characters.
    static bool IsPlainName(const std::string& name) {
        return !name.empty() && name != "." && name != ".." &&
               std::none_of(name.begin(), name.end(),
                            [](char c) { return (unsigned char)c < 0x20 || strchr("/:\\", c); });
    }

    std::string CopyFile(const File& file, const fs::path& target) {
        const std::string name = target.filename().string();
        SeekSector(volume, file.sector);
        switch (CopyStream(task, volume.image, file.size, target)) {
        case CopyEnd::Whole: return "";
        case CopyEnd::Cancelled: return "Cancelled.";
        case CopyEnd::SourceEnded: return EndedEarly(name);
        case CopyEnd::NotWritten: break;
        }
        return "Cannot write " + name + ". Is the disk full or the folder read-only?";
    }

    Task& task;
    XdvdfsVolume& volume;
    const uint64_t image_size;
    std::unordered_set<uint32_t> listed; // directories by their sector: one may contain itself
    std::vector<fs::path> folders;
    std::vector<File> files;
    uint64_t total = 0;
};

std::string ExtractXbox360Disc(Task& task, const std::string& path, const std::string& destination) {
    XdvdfsVolume volume;
    if (!OpenXdvdfsVolume(volume, path)) return "That file is not an Xbox 360 disc image.";
    DiscExtraction extraction(task, volume, (uint64_t)FileSize(path));
    const std::string failure = extraction.List("", volume.root_sector, volume.root_size, 0);
    return failure.empty() ? extraction.Copy(destination) : failure;
}

} // namespace cvf
