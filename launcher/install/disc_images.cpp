#include "install/disc_images.h"

#include "base/letter_case.h"
#include "work/files.h"
#include "work/game_folders.h"

#include "disc/boot_executable.h"
#include "disc/disc_image.h"
#include "disc/iso9660.h"

#include <algorithm>
#include <filesystem>
#include <fstream>
#include <sys/stat.h>
#include <unistd.h>
#include <vector>

namespace cvf::hub {

namespace fs = std::filesystem;

std::string LowerExtension(const std::string& path) {
    return ascii_lower(fs::path(path).extension().string());
}

bool IsDiscImageName(const std::string& path) {
    const std::string extension = LowerExtension(path);
    return extension == ".cue" || extension == ".bin" || extension == ".iso" || extension == ".img";
}

static std::vector<fs::path> FilesIn(const fs::path& folder, bool (*wanted)(const std::string& path)) {
    std::vector<fs::path> files;
    std::error_code error;
    for (fs::directory_iterator entry(folder.empty() ? "." : folder, error), end; !error && entry != end;
         entry.increment(error))
        if (wanted(entry->path().string())) files.push_back(entry->path());
    std::sort(files.begin(), files.end());
    return files;
}

static bool IsSheetName(const std::string& path) { return LowerExtension(path) == ".cue"; }
static bool IsDataFileName(const std::string& path) { return IsDiscImageName(path) && !IsSheetName(path); }

CueSheet ReadCueSheet(const std::string& path) {
    const CueSheet sheet = cue_parse(path);
    if (sheet.files.size() != 1 || sheet.files[0].exists || !sheet.files[0].binary) return sheet;
    const std::string name = ascii_lower(fs::path(path).stem().string());
    for (const fs::path& each : FilesIn(fs::path(path).parent_path(), IsDataFileName)) {
        if (ascii_lower(each.stem().string()) != name || FileSize(each.string()) < 0) continue;
        CueSheet renamed = sheet;
        renamed.files[0].path = each;
        renamed.files[0].exists = 1;
        if (cue_sheet_is_complete(renamed)) return renamed;
    }
    return sheet;
}

long long DiscImageSize(const std::string& path) {
    if (LowerExtension(path) != ".cue") return std::max(FileSize(path), 0LL);
    long long sum = 0;
    for (const CueFile& file : ReadCueSheet(path).files) sum += std::max(FileSize(file.path.string()), 0LL);
    return sum;
}

// The file with the disc's first track, empty when there is none.
static std::string DataFileOf(const std::string& path) {
    std::string data_file = path;
    if (IsSheetName(path)) {
        const CueSheet sheet = ReadCueSheet(path);
        if (sheet.files.empty()) return "";
        data_file = sheet.files[cue_sheet_first_data_file(sheet)].path.string();
    }
    return FileSize(data_file) < 0 || IsSheetName(data_file) ? "" : data_file;
}

std::string ReadDiscSerial(const std::string& path) {
    const std::string data_file = DataFileOf(path);
    return data_file.empty() ? "" : disc_serial(data_file);
}

bool EndsWithinASector(const std::string& path) {
    const std::string data_file = DataFileOf(path);
    const std::string_view sync_mark("\0\xFF\xFF\xFF\xFF\xFF\xFF\xFF\xFF\xFF\xFF\0", 12);
    char start[12] = "";
    return !data_file.empty() && FileSize(data_file) % SECTOR_BYTES &&
           std::ifstream(data_file, std::ios::binary).read(start, sizeof start) &&
           std::string_view(start, sizeof start) == sync_mark;
}

bool LacksParts(const std::string& path) {
    DiscImage image;
    if (!disc_image_open(&image, path)) return true;
    u8 sector[SECTOR_BYTES];
    return iso9660_is_cut(&image) ||
           std::any_of(image.files.begin(), image.files.end(),
                       [](const DiscTrackFile& track) { // music that ends within a sector
                           return track.raw && lseek(track.file, 0, SEEK_END) % SECTOR_BYTES;
                       }) ||
           std::any_of(image.tracks.begin(), image.tracks.end(), [&](const DiscTrack& track) {
               return track.audio && !disc_image_read_raw(&image, track.index1_lba, sector);
           });
}

std::string FindSheetOfDataFile(const std::string& path) {
    std::string incomplete;
    for (const fs::path& each : FilesIn(fs::path(path).parent_path(), IsSheetName)) {
        const CueSheet sheet = ReadCueSheet(each.string());
        const bool names_it = std::any_of(sheet.files.begin(), sheet.files.end(), [&](const CueFile& file) {
            std::error_code ignored;
            return fs::equivalent(file.path, path, ignored);
        });
        if (!names_it) continue;
        if (cue_sheet_is_complete(sheet)) return each.string();
        incomplete = each.string();
    }
    return incomplete;
}

bool NamedTracks::Contains(const fs::path& data_file) {
    const auto identify = [](const fs::path& path) {
        struct stat file = {};
        return stat(path.c_str(), &file) == 0 ? File(file.st_dev, file.st_ino) : File();
    };
    const auto [folder, is_new] = folders.try_emplace(data_file.parent_path());
    if (is_new)
        for (const fs::path& sheet : FilesIn(folder->first, IsSheetName))
            for (const CueFile& track : ReadCueSheet(sheet.string()).files)
                folder->second.insert(identify(track.path));
    return folder->second.contains(identify(data_file));
}

std::string DescribeDisc(const std::string& serial) {
    for (const GameInfo& game : Catalog())
        if (const DiscVariant* variant = game.FindDiscVariant(serial))
            return "the " + std::string(variant->region) + " disc of " + game.title;
    return "a PlayStation disc of another game (" + serial + ")";
}

} // namespace cvf::hub
