#include "other_launchers/ported_games/package_finder.h"

#include "install/disc_images.h"
#include "other_launchers/ported_games/game_source.h"
#include "other_launchers/ported_games/xbox360_disc.h"
#include "other_launchers/ported_games/xex.h"
#include "work/files.h"
#include "work/game_folders.h"

#include <algorithm>
#include <strings.h>

namespace cvf::hub {

namespace fs = std::filesystem;

static std::vector<SearchRoot> DiscRoots() {
    return UsualRoots({"Downloads", "Desktop", "Documents", "Videos"}, 3, 2);
}

static std::vector<SearchRoot> PackageRoots() {
    return UsualRoots({"Downloads", "Desktop", "Documents"}, 5, 4);
}

static std::optional<FoundPackage> OfCatalogue(const FoundPackage& found, GameKind kind) {
    const bool wanted =
        found.title_id && std::any_of(Catalog().begin(), Catalog().end(), [&](const GameInfo& game) {
            return game.kind == kind && game.title_id == found.title_id;
        });
    return wanted ? std::optional(found) : std::nullopt;
}

static std::optional<FoundPackage> ExamineImage(const fs::path& file) {
    const std::string path = file.generic_string();
    const long long size = FileSize(path);
    if (LowerExtension(path) != ".iso" || size < 0) return {}; // a pipe would wait for ever
    return OfCatalogue({path, Xbox360DiscTitleId(path), size, false}, Xbox360Disc);
}

// Packages lie in a folder that is named after their kind of content.
static std::optional<FoundPackage> ExaminePackage(const fs::path& file) {
    const bool is_folder = IsDefaultXex(file.filename().string());
    const bool may_be_package =
        !file.has_extension() && strcasecmp(file.parent_path().filename().c_str(), "000d0000") == 0;
    const long long size = FileSize(file.string());
    if ((!is_folder && !may_be_package) || size < 0) return {};
    const std::string path = (is_folder ? file.parent_path() : file).generic_string();
    if (path.starts_with(DataRoot() + "/games/")) return {}; // installed
    return OfCatalogue({path, is_folder ? XexTitleId(file) : PackageTitleId(file), size, is_folder},
                       Xbox360Package);
}

PackageFinder::PackageFinder(GameKind kind)
    : FolderSearch(kind == Xbox360Disc ? DiscRoots : PackageRoots,
                   [kind] { return kind == Xbox360Disc ? ExamineImage : ExaminePackage; }) {}

std::vector<FoundPackage> PackageFinder::Results(uint32_t title_id) {
    return ResultsWhere([&](const FoundPackage& found) { return found.title_id == title_id; });
}

} // namespace cvf::hub
