#include "install/disc_finder.h"

#include "install/disc_images.h"
#include "work/files.h"

#include <algorithm>

namespace cvf::hub {

static std::vector<SearchRoot> Roots() {
    return UsualRoots({"Downloads", "Desktop", "Documents", "Videos"}, 3, 2);
}

// Data files count only where no cue sheet names them.
static std::optional<FoundDisc> ExamineImage(const std::filesystem::path& file, NamedTracks& named) {
    const std::string path = file.string();
    if (!IsDiscImageName(path) || FileSize(path) < 0) return {}; // a pipe would wait for ever
    if (LowerExtension(path) != ".cue" && named.Contains(file)) return {};
    const std::string serial = ReadDiscSerial(path);
    const bool is_wanted =
        !serial.empty() && std::any_of(Catalog().begin(), Catalog().end(), [&](const GameInfo& game) {
            return game.FindDiscVariant(serial) != nullptr;
        });
    if (!is_wanted) return {};
    return FoundDisc{path, serial, DiscImageSize(path)};
}

static DiscFinder::Examine Examiner() {
    return [named = NamedTracks()](const std::filesystem::path& file) mutable {
        return ExamineImage(file, named);
    };
}

DiscFinder::DiscFinder() : FolderSearch(Roots, Examiner) {}

std::vector<FoundDisc> DiscFinder::Results(const GameInfo& game) {
    return ResultsWhere([&](const FoundDisc& disc) { return game.FindDiscVariant(disc.serial) != nullptr; });
}

} // namespace cvf::hub
